-- The water, and what grows, stands and swims in it.

local Animals = require "Level.Animals"
local Land = require "Level.Land"
local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Shapes = require "Art.Shapes"

local Between = Noise.Between

local MIDDLE, RADIUS = Land.POND, Land.POND_RADIUS
local UP = Vec3(0, 1, 0)
local SHALLOW, DEEP = Vec4(1), Vec4(0.35, 0.5, 1, 1)
local JETTY = { bearing = -18, length = 4.4, width = 1.3, height = 0.3 } -- over the water

local Pond = {}

-- The point of the water's edge that lies in this direction from the middle, or so many metres further out.
local function FindShore(bearing, further)
    local out, distance = Vec3(Cos(bearing), 0, Sin(bearing)), 0
    repeat
        distance = distance + 0.1
        local point = MIDDLE + out * distance
    until Land.GetHeight(point.x, point.z) >= MIDDLE.y
    return MIDDLE + out * (distance + further)
end

local function CreateWater(world)
    local water = Shapes.Unfelt(CreatePlane(world, RADIUS * 3, RADIUS * 3, 16, 16))
    Shapes.Shade(water:GetMesh(1), SHALLOW, DEEP,
        function(at) return (MIDDLE.y - Land.GetHeight(MIDDLE.x + at.x, MIDDLE.z + at.z)) / 0.6 end)
    water:SetMaterial(Materials.water)
    water:SetTextureScale(7, 7)
    water:SetPosition(MIDDLE)
    water:SetShadows(false)
    return water
end

-- Only the navigation mesh knows of it, and leads around the water.
local function CreateBarrier(world)
    local barrier, corners = CreatePivot(world), {}
    for bearing = 0, 359, 15 do
        local shore = FindShore(bearing, 0.1)
        table.insert(corners, shore - UP)
        table.insert(corners, shore + UP * 1.2)
    end
    barrier:SetCollider(CreateConvexHullCollider(corners))
    barrier:SetCollisionType(COLLISION_NONE)
    barrier:SetPickMode(PICK_NONE)
    barrier:SetNavObstacle(true)
    return barrier
end

-- It runs along its own z, from the bank.
local function CreateJetty(world)
    local jetty, length, side = CreateModel(world), JETTY.length, JETTY.width / 2
    local board = CreateBox(nil, JETTY.width + 0.1, 0.05, 0.27)
    for z = 0.15, length, 0.3 do
        local plank = board:Instantiate(world)
        Shapes.Attach(plank, jetty, Materials.driftwood, Between(-0.06, 0.06), -0.025, z)
        plank:SetColor(Between(0.7, 1))
    end
    local piles = Shapes.AddMesh(jetty, Materials.bark)
    for x = -side, side, JETTY.width do
        for z = 0.6, length, 1.8 do Shapes.AddRod(piles, Vec3(x, -1.1, z), Vec3(x, Between(0.3, 0.45), z), 0.07, 6) end
    end
    jetty:SetCollider(CreateBoxCollider(JETTY.width, 1, length, 0, -0.5, length / 2))
    jetty:SetCollisionType(COLLISION_SCENE)
    jetty:SetPosition(FindShore(JETTY.bearing, 1.1) + UP * JETTY.height)
    jetty:SetRotation(0, 270 - JETTY.bearing, 0)
    return Shapes.Finish(jetty)
end

local function CreateReeds(world)
    local reeds = CreateModel(world)
    local blades, heads = Shapes.AddMesh(reeds, Materials.reed), Shapes.AddMesh(reeds, Materials.bark)
    for _, bearing in ipairs({ 8, 38, 52, 95, 140, 152, 205, 250, 262, 305 }) do
        for _ = 1, 7 do
            local foot, height = FindShore(bearing + Between(-6, 6), Between(-0.7, 0.1)), Between(0.7, 1.2)
            Shapes.AddTuft(blades, foot, height, 0.025, 0.3)
            if math.random() < 0.4 then
                local top = foot + Vec3(Between(-0.12, 0.12), height, Between(-0.12, 0.12))
                Shapes.AddRod(blades, foot, top, 0.009, 3)
                Shapes.AddRod(heads, top, top + (top - foot) * 0.16, 0.026, 4)
            end
        end
    end
    reeds:SetShadows(false)
    return Shapes.Finish(Shapes.Unfelt(reeds))
end

local function CreateLilies(world)
    local lilies = CreateModel(world)
    local pads, blossoms = Shapes.AddMesh(lilies, Materials.leaf), Shapes.AddMesh(lilies, Materials.blossom)
    for _, bearing in ipairs({ 22, 120, 190, 285 }) do
        for pad = 1, 9 do
            local middle = FindShore(bearing + Between(-14, 14), Between(-2.4, -0.9)) + UP * (0.01 + pad * 0.002)
            Shapes.AddTurned(pads, middle, { { Between(0.14, 0.26), 0 }, { 0, 0 } }, 8, 0)
            if pad % 4 == 0 then
                Shapes.AddTurned(blossoms, middle, { { 0.03, 0 }, { 0.1, 0.09 }, { 0, 0.04 } }, 7, 0.25)
            end
        end
    end
    lilies:SetShadows(false)
    return Shapes.Finish(Shapes.Unfelt(lilies))
end

function Pond.Build(world)
    return { CreateWater(world), CreateBarrier(world), CreateJetty(world), CreateReeds(world), CreateLilies(world),
        Animals.CreateDucks(world, MIDDLE - Vec3(0.8, 0, 0), 2.4) }
end

return Pond
