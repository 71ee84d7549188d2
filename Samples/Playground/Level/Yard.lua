-- What lies about in front of the hut.

local Effects = require "Level.Effects"
local Floater = require "Components.Floater"
local Land = require "Level.Land"
local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Prop = require "Components.Prop"
local Shapes = require "Art.Shapes"

local Between = Noise.Between

local CAMP = Vec3(-2, 0, -3.5)
local STACK, CRATE_SIZE = Vec3(7.2, 0, -3.2), 0.75
local FENCE = { Vec3(8, 0, 1.2), Vec3(10, 0, 0), Vec3(11, 0, -2), Vec3(11, 0, -4.2), Vec3(10, 0, -6.2) }

local Yard = {}

local function Place(model, material, position)
    model:SetMaterial(material)
    model:SetPosition(position)
    return model
end

local function Fix(model, material, position)
    model:SetCollisionType(COLLISION_SCENE)
    return Place(model, material, position)
end

local function Loosen(model, mass)
    model:SetMass(mass)
    model:SetCollisionType(COLLISION_PROP)
    model:AddComponent(Prop)
    return model
end

function Yard.LetSwim(model)
    local floater = model:AddComponent(Floater)
    floater.waterlevel, floater.height = Land.POND.y, model:GetBounds(BOUNDS_LOCAL).size.y
    return model
end

local function CreateLog(world, radius, from, to)
    local log = Fix(CreateCylinder(world, radius, from:DistanceToPoint(to), 9), Materials.timber, (from + to) / 2)
    log:AlignToVector((to - from):Normalize(), 1)
    return log
end

local function CreateHearth(world)
    local hearth = CreateModel(world)
    local stones = Shapes.AddMesh(hearth, Materials.rock)
    for angle = 0, 359, 33 do
        Shapes.AddLump(stones, Vec3(Cos(angle) * 0.65, 0.05, Sin(angle) * 0.65), Between(0.15, 0.2), 0.14)
    end
    Shapes.AddLump(Shapes.AddMesh(hearth, Materials.iron), Vec3(0), 0.58, 0.05)
    local embers = Shapes.AddMesh(hearth, Materials.ember)
    for angle = 0, 1500, 137.5 do
        Shapes.AddLump(embers, Vec3(Cos(angle), 0, Sin(angle)) * (angle / 4000) + Vec3(0, 0.05, 0), 0.06, 0.035)
    end
    hearth:SetPosition(CAMP)
    hearth:SetCollider(CreateConeCollider(0.85, 2, 0, 1, 0)) -- too steep to stand on
    hearth:SetCollisionType(COLLISION_SCENE)
    return Shapes.Finish(hearth)
end

local function AddCamp(world, parts)
    table.insert(parts, CreateHearth(world))
    table.insert(parts, Effects.CreateFire(world, CAMP + Vec3(0, 0.25, 0)))
    for angle = 10, 359, 72 do
        local out = Vec3(Cos(angle), 0, Sin(angle))
        table.insert(parts, CreateLog(world, 0.05, CAMP + out * 0.45, CAMP + out * 0.04 + Vec3(0, 0.45, 0)))
    end
    table.insert(parts, CreateLog(world, 0.22, CAMP + Vec3(-2, 0.19, 0.4), CAMP + Vec3(-0.7, 0.19, 1.9)))
end

local function AddFence(world, parts)
    for i, foot in ipairs(FENCE) do
        table.insert(parts, Fix(CreateBox(world, 0.13, 1.5, 0.13), Materials.timber, foot + Vec3(0, 0.4, 0)))
        for _, height in ipairs(FENCE[i + 1] and { 0.45, 0.92 } or {}) do
            local from, to = foot + Vec3(0, height, 0), FENCE[i + 1] + Vec3(0, height + Between(-0.06, 0.06), 0)
            table.insert(parts, CreateLog(world, 0.045, from, to))
        end
    end
end

-- Gives what stands still.
function Yard.Build(world)
    local parts = {}
    AddCamp(world, parts)
    AddFence(world, parts)
    return parts
end

-- A pyramid, from its lowest row up.
function Yard.CreateCrates(world)
    local crates, rows = {}, 3
    local model = CreateBox(nil, CRATE_SIZE)
    model:SetMaterial(Materials.crate)
    for row = 0, rows - 1 do
        for column = 0, rows - 1 - row do
            local crate = model:Instantiate(world)
            crate:SetPosition(STACK + Vec3((column + row / 2 - 1) * 1.12, row + 0.5, 0) * CRATE_SIZE)
            crate:SetRotation(0, Between(-9, 9), 0)
            table.insert(crates, Yard.LetSwim(Loosen(crate, 5)))
        end
    end
    return crates
end

function Yard.CreateBall(world, material, radius, mass, x, z)
    local ball = Loosen(Place(CreateSphere(world, radius, 12), material, Vec3(x, radius, z)), mass)
    ball:SetDamping(0.3, 1.5)
    ball:SetElasticity(0.5)
    ball:SetSweptCollision(true)
    ball:SetNavObstacle(false)
    return ball
end

return Yard
