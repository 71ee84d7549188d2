-- Trees, bushes, rocks and grass. Each kind of tree, bush or rock is built once; its instances share its meshes.

local Fence = require "Level.Fence"
local Land = require "Level.Land"
local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Shapes = require "Art.Shapes"

local Between = Noise.Between

local UP = Vec3(0, 1, 0)
local LIT, SHADED, MOSSY = Vec4(1), Vec4(0.25, 0.35, 0.55, 1), Vec4(0.35, 0.55, 0.2, 1)
local TREE_HEIGHT, TREE_SHADOWS, SMALL_SHADOWS = 4, 37, 20 -- shadows are cast only so near to the middle

local Plants = {}

local function CreateTrunk(bark, radius, height)
    local tree = CreateModel(nil)
    local outline = { { radius * 1.7, -0.5 }, { radius, 0.5 }, { radius * 0.6, height } }
    Shapes.AddTurned(Shapes.AddMesh(tree, bark), Vec3(0), outline, 5, 0.1)
    tree:SetCollider(CreateCylinderCollider(radius * 1.4, 3, 0, 1, 0))
    return tree
end

-- Dark near the trunk, where each tier shades the one below.
local function CreatePine()
    local tree = CreateTrunk(Materials.bark, 0.2, 3)
    local mesh = Shapes.AddMesh(tree, Materials.needles)
    for tier = 0, 4 do
        local radius = 1.9 - tier * 0.33
        local outline = { { 0, 0.3 }, { radius, 0 }, { 0, 2.3 - tier * 0.12 } }
        Shapes.AddTurned(mesh, Vec3(0, 2.3 + tier * 1.1, 0), outline, 8, 0.13)
    end
    Shapes.Shade(mesh, SHADED, LIT, function(at) return at.xz:Length() * 0.5 + math.max(at.y - 6, 0) * 0.3 end)
    return Shapes.Finish(tree)
end

-- Lumps of leaves on the skin of an ellipsoid, each on a branch if there is wood. Darker towards the ground.
local function AddCrown(plant, leaves, wood, middle, radius, height, lumps)
    local mesh = Shapes.AddMesh(plant, leaves)
    Shapes.AddLump(mesh, middle, radius * 0.85, height * 0.9)
    for i = 1, lumps do
        local up, angle, size = 1 - 1.6 * (i - 0.5) / lumps, i * 137.5, radius * Between(0.42, 0.6)
        local out = math.sqrt(1 - up * up) * radius * 0.85
        local place = middle + Vec3(Cos(angle) * out, up * height * 0.8, Sin(angle) * out)
        Shapes.AddLump(mesh, place, size, size * 0.8)
        if wood and up < 0 then Shapes.AddRod(wood, middle - UP * height * 1.5, place, 0.05, 3) end
    end
    Shapes.Shade(mesh, Vec4(0.55, 0.4, 0.6, 1), LIT, function(at) return 0.5 + (at.y - middle.y) / height * 0.6 end)
    return Shapes.Finish(plant)
end

local function CreateMaple(leaves)
    local tree = CreateTrunk(Materials.bark, 0.2, 3.6)
    return AddCrown(tree, leaves, tree:GetMesh(1), UP * 4.2, 1.8, 1.5, 10)
end

local function CreateBirch()
    local tree = CreateTrunk(Materials.birchbark, 0.12, 4)
    return AddCrown(tree, Materials.limeleaf, tree:GetMesh(1), UP * 4.5, 1.1, 1.8, 7)
end

local function CreateBush(leaves)
    return AddCrown(Shapes.Unfelt(CreateModel(nil)), leaves, nil, UP * 0.25, 0.6, 0.45, 4)
end

local function CreateRock()
    local rock = CreateModel(nil)
    local mesh = Shapes.AddMesh(rock, Materials.rock)
    Shapes.AddLump(mesh, UP * 0.1, 0.7, 0.5)
    Shapes.Shade(mesh, MOSSY, LIT, function(at) return at.y * 2.2 end)
    rock:SetCollider(CreateConvexHullCollider(mesh))
    return Shapes.Finish(rock)
end

local function Plant(world, kind, x, z, scale, brightness)
    local plant = kind:Instantiate(world)
    plant:SetPosition(x, Land.GetHeight(x, z), z)
    plant:SetRotation(0, Between(0, 360), 0)
    plant:SetScale(scale)
    plant:SetColor(brightness * Between(0.9, 1.1), brightness, brightness)
    plant:SetCollisionType(COLLISION_SCENE)
    plant:SetShadows(Vec2(x, z):Length() < (plant.bounds.size.y > TREE_HEIGHT and TREE_SHADOWS or SMALL_SHADOWS))
    return plant
end

-- Tries so many places in a ring around the yard, and visits those where something can grow.
local function Scatter(tries, inner, outer, visit)
    for _ = 1, tries do
        local angle, distance = Between(0, 360), Between(inner, outer)
        local x, z = Cos(angle) * distance, Sin(angle) * distance
        if Land.GetBareness(x, z) < 0.15 and math.abs(distance - Fence.RADIUS) > 1.5 then visit(x, z) end
    end
end

-- With room between all that is solid, there is no corner to be caught in.
local function IsCrowded(plants, x, z, room)
    local place = Vec3(x, Land.GetHeight(x, z), z)
    for _, plant in ipairs(plants) do
        if plant:GetDistance(place) < room then return true end
    end
    return false
end

-- One lets the sun in from the west, one shows the mountains in the north-east.
local function IsClearing(x, z)
    return x < 0 and x > -42 and math.abs(z - x * 0.35) < 13 or x > 0 and math.abs(z + 7 - x * 0.62) < 3 + x * 0.1
end

local function CreateMeadow(world)
    local meadow = CreateModel(world)
    local green, dry = Shapes.AddMesh(meadow, Materials.blade), Shapes.AddMesh(meadow, Materials.straw)
    local petals = { Shapes.AddMesh(meadow, Materials.linen), Shapes.AddMesh(meadow, Materials.violet) }
    Scatter(250, 1, 16, function(x, z)
        local blossoms = petals[math.random(#petals * 3)]
        for _ = 1, 4 do
            local footx, footz = x + Between(-0.3, 0.3), z + Between(-0.3, 0.3)
            local foot, height = Vec3(footx, Land.GetHeight(footx, footz) - 0.02, footz), Between(0.2, 0.4)
            Shapes.AddTuft(math.random() < Land.GetDryness(x, z) + 0.1 and dry or green, foot, height, 0.035, 0.6)
            if blossoms then
                Shapes.AddTurned(blossoms, foot + UP * height * 0.8, { { 0, -0.03 }, { 0.045, 0 }, { 0, 0.02 } }, 4, 0)
            end
        end
    end)
    meadow:SetShadows(false)
    return Shapes.Finish(Shapes.Unfelt(meadow))
end

-- Those that frame the hut and the pond: kind, x, z, scale.
local PLACED = {
    { "red", -3, 8, 1.2 }, { "gold", 11.5, 3.5, 1.15 }, { "pine", 8.5, 10, 1.35 }, { "fir", 2, 13, 1.2 },
    { "gold", -13, 8, 1 }, { "red", 13, -12, 1 }, { "birch", -8.5, 9.5, 1 }, { "birch", -21, 4.5, 1.1 },
    { "birch", -23.5, 2.5, 0.85 }, { "birch", 3, -16, 1 }, { "birch", 5, -17.5, 0.85 },
    { "rock", -7.2, 0.6, 1.1 }, { "boulder", -6.8, -0.7, 0.6 }, { "boulder", -20.5, -7.5, 1.4 },
    { "bush", 0.3, 4.9, 1.2 }, { "bush", 7.9, 2.6, 1.1 }, { "bush", -5.2, 5, 1 }, { "heather", -4.2, 5.6, 0.7 },
    { "bush", 12, -5, 1.2 }, { "heather", 11.6, -6.4, 0.8 }, { "bush", -9.5, -11, 1 }, { "bush", -21.8, -6, 1.1 },
}
local WOODS = { "pine", "fir", "pine", "fir", "pine", "fir", "pine", "gold", "birch" }
local UNDERGROWTH = { "rock", "boulder", "bush", "bush", "bush", "heather" }

function Plants.Build(world)
    local kinds = {
        pine = CreatePine(), fir = CreatePine(), birch = CreateBirch(),
        red = CreateMaple(Materials.redleaf), gold = CreateMaple(Materials.goldleaf),
        bush = CreateBush(Materials.leaf), heather = CreateBush(Materials.redleaf),
        rock = CreateRock(), boulder = CreateRock(),
    }
    local plants = {}
    local function Add(kind, x, z, scale, brightness)
        table.insert(plants, Plant(world, kinds[kind], x, z, scale, brightness or Between(0.75, 1.2)))
    end

    for _, placed in ipairs(PLACED) do Add(placed[1], placed[2], placed[3], placed[4], 1.1) end
    Scatter(250, 20, 58, function(x, z)
        if IsClearing(x, z) or IsCrowded(plants, x, z, 3.2) then return end
        Add(WOODS[math.random(#WOODS)], x, z, Between(0.9, 1.4))
    end)
    Scatter(100, 14, 40, function(x, z)
        if not IsCrowded(plants, x, z, 2) then Add(UNDERGROWTH[math.random(#UNDERGROWTH)], x, z, Between(0.6, 1.6)) end
    end)
    table.insert(plants, CreateMeadow(world))
    return plants
end

return Plants
