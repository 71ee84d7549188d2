-- Trees, rocks and grass. Each kind of tree or rock is built once; its instances share its meshes.

local Land = require "Level.Land"
local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Shapes = require "Art.Shapes"

local Between = Noise.Between

local Plants = {}

local function Tint(r, g, b)
    local material = CreateMaterial()
    material:SetColor(r, g, b)
    return material
end

local function CreateTrunk(height)
    local tree = CreateModel(nil)
    local outline = { { 0.34, -0.5 }, { 0.2, 0.5 }, { 0.12, height } }
    Shapes.AddTurned(Shapes.AddMesh(tree, Materials.bark), Vec3(0), outline, 5, 0.1)
    tree:SetCollider(CreateCylinderCollider(0.28, 3, 0, 1, 0))
    return tree
end

local function CreatePine(needles)
    local tree = CreateTrunk(3)
    local mesh = Shapes.AddMesh(tree, needles)
    for tier = 0, 4 do
        local radius = 1.9 - tier * 0.33
        local outline = { { 0, 0.3 }, { radius, 0 }, { 0, 2.3 - tier * 0.12 } }
        Shapes.AddTurned(mesh, Vec3(0, 2.3 + tier * 1.1, 0), outline, 8, 0.13)
    end
    return Shapes.Finish(tree)
end

local function CreateMaple(leaves)
    local tree = CreateTrunk(3.6)
    local mesh = Shapes.AddMesh(tree, leaves)
    Shapes.AddLump(mesh, Vec3(0, 4.7, 0), 1.5, 1.3)
    for angle = 0, 359, 72 do
        local radius = Between(0.9, 1.25)
        Shapes.AddLump(mesh, Vec3(Cos(angle) * 1.25, Between(3, 4), Sin(angle) * 1.25), radius, radius * 0.8)
    end
    return Shapes.Finish(tree)
end

local function CreateRock()
    local rock = CreateModel(nil)
    Shapes.AddLump(Shapes.AddMesh(rock, Materials.rock), Vec3(0, 0.1, 0), 0.7, 0.5)
    rock:SetCollider(CreateConvexHullCollider(rock:GetMesh(1)))
    return Shapes.Finish(rock)
end

local function Plant(world, kind, x, z, scale)
    local plant, brightness = kind:Instantiate(world), Between(0.75, 1.2)
    plant:SetPosition(x, Land.GetHeight(x, z), z)
    plant:SetRotation(0, Between(0, 360), 0)
    plant:SetScale(scale)
    plant:SetColor(brightness * Between(0.9, 1.1), brightness, brightness)
    plant:SetCollisionType(COLLISION_SCENE)
    plant:SetShadows(true)
    return plant
end

-- Tries so many places in a ring around the yard, and visits those where something can grow.
local function Scatter(tries, inner, outer, visit)
    for _ = 1, tries do
        local angle, distance = Between(0, 360), Between(inner, outer)
        local x, z = Cos(angle) * distance, Sin(angle) * distance
        if Land.GetBareness(x, z) < 0.15 then visit(x, z) end
    end
end

local UP = Vec3(0, 1, 0)

-- From both sides, and lit like the ground that it stands on.
local function AddBlade(mesh, a, b, c)
    Shapes.AddFacet(mesh, a, b, c, UP)
    Shapes.AddFacet(mesh, a, c, b, UP)
end

local function AddTuft(mesh, foot, height)
    for _ = 1, 4 do
        local angle = Between(0, 360)
        local out, side = Vec3(Cos(angle), 0, Sin(angle)), Vec3(-Sin(angle), 0, Cos(angle)) * 0.022
        local root = foot + out * 0.04
        AddBlade(mesh, root - side, root + side, root + (out * Between(0.15, 0.6) + UP) * height * Between(0.6, 1))
    end
end

local function CreateMeadow(world)
    local meadow = CreateModel(world)
    local green, dry = Shapes.AddMesh(meadow, Tint(0.17, 0.27, 0.03)), Shapes.AddMesh(meadow, Tint(0.42, 0.36, 0.07))
    local petals = { Shapes.AddMesh(meadow, Tint(0.85, 0.8, 0.7)), Shapes.AddMesh(meadow, Tint(0.35, 0.2, 0.75)) }
    Scatter(420, 1, 20, function(x, z)
        local blossoms = petals[math.random(#petals * 3)]
        for _ = 1, 4 do
            local footx, footz = x + Between(-0.35, 0.35), z + Between(-0.35, 0.35)
            local foot, height = Vec3(footx, Land.GetHeight(footx, footz) - 0.02, footz), Between(0.18, 0.38)
            AddTuft(math.random() < Land.GetDryness(x, z) + 0.1 and dry or green, foot, height)
            if blossoms then
                Shapes.AddTurned(blossoms, foot + UP * height * 0.8, { { 0, -0.03 }, { 0.035, 0 }, { 0, 0.015 } }, 4, 0)
            end
        end
    end)
    meadow:SetShadows(false)
    meadow:SetPickMode(PICK_NONE)
    meadow:SetNavObstacle(false)
    return Shapes.Finish(meadow)
end

function Plants.Build(world)
    local needles = Tint(0.035, 0.11, 0.05)
    local pines, rocks = { CreatePine(needles), CreatePine(needles) }, { CreateRock(), CreateRock() }
    local red, gold = CreateMaple(Tint(0.4, 0.085, 0.025)), CreateMaple(Tint(0.42, 0.26, 0.03))
    local trees = { pines[1], pines[2], pines[1], pines[2], pines[1], pines[2], gold }

    local plants = { CreateMeadow(world) }
    local function Add(kind, x, z, scale) plants[#plants + 1] = Plant(world, kind, x, z, scale) end

    Add(red, -3, 8, 1.2)
    Add(gold, 11.5, 3.5, 1.15)
    Add(pines[1], 8.5, 10, 1.35)
    Add(pines[2], 2, 13, 1.2)
    Add(gold, -13, 8, 1)
    Add(red, 13, -12, 1)
    Add(rocks[1], -7.2, 0.6, 1.1)
    Add(rocks[2], -6.8, -0.7, 0.6)
    Scatter(190, 20, 56, function(x, z)
        local hidessun = x < 0 and x > -42 and math.abs(z - x * 0.35) < 13
        if not hidessun then Add(trees[math.random(#trees)], x, z, Between(0.85, 1.4)) end
    end)
    Scatter(40, 12, 40, function(x, z) Add(rocks[math.random(#rocks)], x, z, Between(0.4, 1.7)) end)
    return plants
end

return Plants
