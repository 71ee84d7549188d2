-- Leads its entity round and round. Needs `middle`, `radius` and `speed`. Kids with a `wingside` of -1 or 1 flap.

local Circler = { name = "Circler", bearing = 0 }

local STEPS_PER_SECOND = 60
local BEATS, SWEEP = 28, 30 -- of the wings in one round, and their degrees up and down

function Circler:Update()
    self.bearing = (self.bearing + math.deg(self.speed / self.radius) / STEPS_PER_SECOND) % 360
    self.entity:SetPosition(self.middle + Vec3(Cos(self.bearing), 0, Sin(self.bearing)) * self.radius)
    self.entity:SetRotation(0, -self.bearing, 0)
    for _, kid in ipairs(self.entity.kids) do
        if kid.wingside then kid:SetRotation(0, 0, kid.wingside * SWEEP * Sin(self.bearing * BEATS)) end
    end
end

return Circler
