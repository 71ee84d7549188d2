-- Lets its entity swim. Needs `waterlevel`, and the entity's `height`.

local Floater = { name = "Floater" }

local LIFT = 2.5 -- times its weight, when it is all under water
local DRAG = 6   -- per second

function Floater:Update()
    local body = self.entity
    local sunk = math.min((self.waterlevel - body.position.y) / self.height + 0.5, 1)
    if sunk <= 0 then return end
    body:AddForce((body.world:GetGravity() * -LIFT - body:GetVelocity() * DRAG) * (sunk * body:GetMass()))
end

return Floater
