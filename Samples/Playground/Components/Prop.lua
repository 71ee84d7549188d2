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

-- A file names a motion only where there is one, so what rested when it was saved is stopped here.
function Prop:Save(properties)
    properties.resting = self.entity:GetVelocity():Length() == 0
end

function Prop:Load()
    if not self.resting then return end
    self.entity:SetVelocity(0, 0, 0)
    self.entity:SetAngularVelocity(0, 0, 0)
end

return Prop
