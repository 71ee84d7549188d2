-- Walks by the keys, looks where the mouse drags, and carries the camera. Needs `window`, `camera` and `ball`.

local Player = { name = "Player", yaw = 26, pitch = -4 }

local WALK, RUN, JUMP, THROW = 3.2, 6, 6.5, 16 -- metres a second
local EYE_HEIGHT, REACH = 1.65, 2.6
local DEGREES_PER_PIXEL, DEGREES_PER_STEP = 0.2, 2
local ARM, BALL_RADIUS = 0.65, 0.2 -- how far ahead the ball is let go, and the room that it needs

function Player:Start()
    self.eyelevel = self.entity.position.y + EYE_HEIGHT
end

-- 1, -1 or 0.
function Player:GetAxis(more, less)
    return (self.window:KeyDown(more) and 1 or 0) - (self.window:KeyDown(less) and 1 or 0)
end

function Player:Turn(yaw, pitch)
    self.yaw, self.pitch = (self.yaw + yaw) % 360, Clamp(self.pitch + pitch, -85, 85)
end

function Player:HandleMouse(event)
    if event.id == EVENT_MOUSEDOWN then
        self.grip = iVec2(event.position.x, event.position.y)
    elseif event.id == EVENT_MOUSEUP then
        self.grip = nil
    elseif event.id == EVENT_MOUSEMOVE and self.grip then
        local way = event.position - self.grip
        self:Turn(way.x * DEGREES_PER_PIXEL, way.y * DEGREES_PER_PIXEL)
        self.grip = self.grip + way
    end
end

function Player:Walk()
    local ahead = Clamp(self:GetAxis(KEY_W, KEY_S) + self:GetAxis(KEY_UP, KEY_DOWN), -1, 1)
    local aside = self:GetAxis(KEY_D, KEY_A)
    local speed = (self.window:KeyDown(KEY_SHIFT) and RUN or WALK) / math.max(Vec2(ahead, aside):Length(), 1)
    local jumps = self.window:KeyHit(KEY_SPACE) and not self.entity:GetAirborne()
    self.entity:SetInput(self.yaw, ahead * speed, aside * speed, jumps and JUMP or 0)
end

-- The eyes follow the feet softly, or every step up would be a jolt.
function Player:CarryCamera()
    local feet = self.entity:GetPosition()
    self.eyelevel = Mix(self.eyelevel, feet.y + EYE_HEIGHT, 0.35)
    self.camera:SetPosition(feet.x, self.eyelevel, feet.z)
    self.camera:SetRotation(self.pitch, self.yaw, 0)
end

-- Not with the nose to a wall: the ball would start behind it.
function Player:Throw()
    local chest = self.camera.position - Vec3(0, 0.25, 0)
    local hand = chest + Vec3(Sin(self.yaw), 0, Cos(self.yaw)) * ARM
    if self.entity.world:Pick(chest, hand, BALL_RADIUS).success then return end
    self.ball:SetPosition(hand)
    self.ball:SetVelocity(TransformNormal(Vec3(0, 0.1, 1), self.camera, nil) * THROW)
    self.ball:Sync()
end

-- The door within reach, if there is one.
function Player:FindDoor()
    for _, entity in ipairs(self.entity.world:GetTaggedEntities("door")) do
        if entity:GetDistance(self.camera) < REACH then return entity.door end
    end
end

function Player:GetHint()
    local door = self:FindDoor()
    return door and (door.open and "E  close the door" or "E  open the door")
end

function Player:Update()
    self:Turn(self:GetAxis(KEY_RIGHT, KEY_LEFT) * DEGREES_PER_STEP, 0)
    self:Walk()
    self:CarryCamera()
    if self.window:KeyHit(KEY_F) then self:Throw() end
    local door = self.window:KeyHit(KEY_E) and self:FindDoor()
    if door then door:Toggle() end
end

function Player:Save(properties)
    properties.yaw, properties.pitch = self.yaw, self.pitch
end

function Player:Load()
    self.entity:SetVelocity(0, 0, 0)
    self:Start()
end

return Player
