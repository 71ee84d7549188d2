-- A loose thing: it knocks when it hits something.

local Sounds = require "Art.Sounds"

local Prop = { name = "Prop", quietuntil = 0 }

local SOFTEST, LOUDEST = 1.2, 6 -- metres a second
local PAUSE = 150               -- milliseconds between two knocks

function Prop:Collide(_, _, _, speed)
    local time = self.entity.world:GetTime()
    if speed < SOFTEST or time < self.quietuntil then return end
    self.quietuntil = time + PAUSE
    self.entity:EmitSound(Sounds.knock, 25, math.min(speed / LOUDEST, 1), Random(0.85, 1.2))
end

return Prop
