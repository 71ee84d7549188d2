-- Walks the robot after somebody, over a navigation mesh. Needs `navmesh` and `leader`.

local Follower = { name = "Follower", stride = 0, nextplan = 0 }

local NEAR, FAR = 3, 6.5 -- it stops within the one, and sets out beyond the other
local SPEED = 3.4
local PLAN_INTERVAL = 300 -- milliseconds
local SWINGS = { leftleg = 40, rightleg = -40, leftarm = -35, rightarm = 35 } -- degrees

function Follower:Start()
    self.agent = CreateNavAgent(self.navmesh, 0.3, 1.3)
    self.agent:SetMaxSpeed(SPEED)
    self.agent:SetMaxAcceleration(12)
    self.agent:SetPosition(self.entity.position)
end

function Follower:Plan()
    local distance = self.entity:GetDistance(self.leader)
    self.following = distance > (self.following and NEAR or FAR)
    if self.following then self.agent:Navigate(self.leader.position, 256, 0) else self.agent:Stop() end
end

-- A navigation mesh follows the ground only roughly.
function Follower:FindFooting()
    local position, leeway = self.agent:GetPosition(), Vec3(0, 0.3, 0)
    local ground = self.entity.world:Pick(position + leeway, position - leeway, 0, true)
    return ground.success and ground.position or position
end

-- It faces where it goes, and at rest its leader.
function Follower:Move(speed)
    local position = self:FindFooting()
    local ahead = speed > 0.5 and self.agent.velocity or self.leader.position - position
    local yaw = self.entity.rotation.y
    self.entity:SetPosition(position)
    self.entity:SetRotation(0, yaw + DeltaAngle(yaw, math.deg(math.atan(ahead.x, ahead.z))) * 0.12, 0)
end

function Follower:Animate(speed, time)
    self.stride = (self.stride + speed * 4.5) % 360
    local swing = Sin(self.stride) * math.min(speed / 2, 1)
    for limb, angle in pairs(SWINGS) do self.entity:FindChild(limb):SetRotation(swing * angle, 0, 0) end
    self.entity:FindChild("body"):SetRotation(speed * 2.5, 0, swing * 4)
    self.entity:FindChild("head"):SetRotation(-10, 0, math.sin(time / 900) * 8)
end

function Follower:Update()
    local time, speed = self.entity.world:GetTime(), self.agent.velocity:Length()
    if time >= self.nextplan then
        self.nextplan = time + PLAN_INTERVAL
        self:Plan()
    end
    self:Move(speed)
    self:Animate(speed, time)
end

function Follower:Load()
    self.following = false
    self.agent:SetPosition(self.entity.position)
end

return Follower
