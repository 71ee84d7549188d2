-- Hangs its entity on a hinge with a motor. Needs `pivot`, a point of the hinge's axis.

local Sounds = require "Art.Sounds"

local Door = { name = "Door", open = false }

local OPEN_ANGLE = 100

function Door:Start()
    self.entity:AddTag("door")
    self.hinge = CreateHingeJoint(self.pivot, Vec3(0, -1, 0), nil, self.entity)
    self.hinge:SetLimits(0, OPEN_ANGLE)
    self.hinge:SetMaxTorque(400)
    self.hinge:SetMotorSpeed(130)
    self:Swing()
end

function Door:Swing()
    self.hinge:SetPose(self.open and OPEN_ANGLE or 0)
end

function Door:Toggle()
    self.open = not self.open
    self.entity:EmitSound(Sounds.creak, 15, 1, self.open and 1 or 0.85)
    self:Swing()
end

function Door:Save(properties)
    properties.open = self.open
end

function Door:Load()
    self:Swing()
end

return Door
