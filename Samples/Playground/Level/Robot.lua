-- The little copper figure that keeps the player company. It looks along +z.

local Materials = require "Art.Materials"
local Attach = require("Art.Shapes").Attach

local Robot = {}

local function AddHead(world, body)
    local head = Attach(CreateSphere(world, 0.21, 10), body, Materials.steel, 0, 0.42, 0)
    head.name = "head"
    Attach(CreateSphere(world, 0.15, 8), head, Materials.iron, 0, 0.01, 0.085):SetScale(1.15, 0.8, 1)
    for side = -1, 1, 2 do
        Attach(CreateSphere(world, 0.034, 4), head, Materials.eyelight, side * 0.07, 0.02, 0.205)
    end
    Attach(CreateCylinder(world, 0.008, 0.2, 4), head, Materials.iron, 0, 0.29, 0)
    Attach(CreateSphere(world, 0.03, 3), head, Materials.lamplight, 0, 0.4, 0)
end

-- A limb swings about its joint.
local function AddLimb(world, body, name, x, y, length, tip)
    local joint = Attach(CreateSphere(world, 0.06, 4), body, Materials.iron, x, y, 0)
    joint.name = name
    Attach(CreateCylinder(world, 0.028, length, 6), joint, Materials.iron, 0, -length / 2, 0)
    Attach(tip, joint, Materials.copper, 0, -length, 0.02)
end

function Robot.Create(world)
    local robot = CreateModel(world)
    robot:SetShadows(true)
    robot:SetNavObstacle(false)
    local body = Attach(CreateSphere(world, 0.27, 10), robot, Materials.copper, 0, 0.58, 0)
    body.name = "body"
    AddHead(world, body)
    for side, name in pairs({ [-1] = "left", [1] = "right" }) do
        AddLimb(world, body, name .. "arm", side * 0.29, 0.1, 0.28, CreateSphere(world, 0.06, 4))
        AddLimb(world, body, name .. "leg", side * 0.12, -0.22, 0.32, CreateBox(world, 0.13, 0.08, 0.22))
    end
    return robot
end

return Robot
