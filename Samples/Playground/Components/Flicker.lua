-- Lets a light waver about the colour that it starts with.

local Noise = require "Art.Noise"

local Flicker = { name = "Flicker" }

function Flicker:Start()
    self.color, self.phase = self.entity:GetColor(), math.random()
end

function Flicker:Update()
    local strength = 0.75 + 0.5 * Noise.Fractal(self.entity.world:GetTime() / 10000, self.phase, 60, 2)
    self.entity:SetColor(self.color.x * strength, self.color.y * strength, self.color.z * strength)
end

return Flicker
