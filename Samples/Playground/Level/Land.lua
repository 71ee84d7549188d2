-- The valley: a level yard with a pond, hills around it, and mountains in the haze. x runs east and z north.

local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Shapes = require "Art.Shapes"

local Fractal, Mix, Ramp = Noise.Fractal, Noise.Mix, Noise.Ramp

local SIZE = 128
local POND, POND_RADIUS = Vec3(-14, -0.25, -3), 7.5 -- the middle of its surface
local STONE, SNOW, SNOW_LINE = Vec4(0.05, 0.1, 0.26, 1), Vec4(0.85, 0.88, 1, 1), 38

-- Bare ground, as strokes from one point to another: x, z, x, z, half the width.
local TRACKS = {
    { 2, -50, -3, -30, 0.7 }, { -3, -30, -5, -16, 0.7 }, { -5, -16, -2, -9, 0.7 },
    { -2, -9, 3.4, -4.5, 0.7 }, { 3.4, -4.5, 4, 0, 0.9 }, { 4, 2, 4, 3, 3 },
    { -2, -3.5, -2, -3.4, 1.6 }, { 7.5, -3, 8, -2, 1.5 },
}

local Land = { POND = POND, POND_RADIUS = POND_RADIUS }

local function GetDistance(x, z, tox, toz)
    return math.sqrt((x - tox) ^ 2 + (z - toz) ^ 2)
end

local function GetDistanceToTrack(x, z, track)
    local x0, z0, x1, z1, width = table.unpack(track)
    local along = ((x - x0) * (x1 - x0) + (z - z0) * (z1 - z0)) / GetDistance(x0, z0, x1, z1) ^ 2
    along = math.max(0, math.min(along, 1))
    return GetDistance(x, z, Mix(x0, x1, along), Mix(z0, z1, along)) - width
end

-- 1 in the middle of the pond, 0 beyond its shore.
local function GetDepth(x, z)
    local distance = GetDistance(x, z, POND.x, POND.z) + 4 * (Fractal(x / SIZE, z / SIZE, 16, 1) - 0.5)
    return Ramp(POND_RADIUS + 1, POND_RADIUS - 3.5, distance)
end

function Land.GetHeight(x, z)
    local distance, noise = GetDistance(x, z, 0, 0), Fractal(x / SIZE, z / SIZE, 6, 3)
    local open = Ramp(-45, 10, x) * 0.65 + 0.35 -- lower in the west, to let the sun in
    local hills = Ramp(20, 58, distance) * (3 + 15 * noise) * open
    return hills + Ramp(11, 24, distance) * noise * 1.2 * Ramp(-16, 0, x) - GetDepth(x, z) * 0.9
end

-- 1 on tracks and under water, 0 where things grow.
function Land.GetBareness(x, z)
    local nearest = math.huge
    for _, track in ipairs(TRACKS) do nearest = math.min(nearest, GetDistanceToTrack(x, z, track)) end
    return math.max(Ramp(0.7, -0.3, nearest), Ramp(0.02, 0.25, GetDepth(x, z)))
end

-- 1 where the grass has dried.
function Land.GetDryness(x, z)
    return Ramp(0.55, 0.6, Fractal(x / SIZE + 0.4, z / SIZE, 14, 2))
end

local function CreateGround(world)
    local terrain = CreateTerrain(world, SIZE)
    local function AddLayer(material, texelspermetre)
        local layer = terrain:AddLayer(material)
        terrain:SetLayerScale(layer, texelspermetre)
        return layer
    end
    AddLayer(Materials.grass, 56)
    local hay, gravel = AddLayer(Materials.hay, 48), AddLayer(Materials.gravel, 100)

    for row = 0, SIZE - 1 do
        for column = 0, SIZE - 1 do
            local x, z = column - SIZE / 2, row - SIZE / 2
            local dryness, bareness = Land.GetDryness(x, z), Land.GetBareness(x, z)
            terrain:SetHeight(column, row, Land.GetHeight(x, z))
            if dryness > 0 then terrain:SetLayerWeight(hay, column, row, dryness) end
            if bareness > 0 then terrain:SetLayerWeight(gravel, column, row, bareness) end
        end
    end
    return terrain
end

-- A ring of peaks, seen from within.
local function CreateRange(world, radius, height)
    local range, rings, count = CreateModel(world), {}, 96
    for level, slope in ipairs({ { 1, 1 }, { 0.92, 0.62 }, { 0.84, 0.33 }, { 0.6, -0.4 } }) do
        rings[level] = {}
        for i = 1, count do
            local turn = (i + level / 2) / count
            local x, z = Cos(turn * 360), Sin(turn * 360)
            local ridge = 1 - math.abs(2 * Fractal(turn, radius / 97, 14, 2) - 1)
            local peak = height * (0.25 + 0.85 * ridge ^ 3) * (0.85 + 0.2 * x)
            local distance = radius * (slope[1] + Noise.Between(-0.02, 0.02))
            rings[level][i] = Vec3(x * distance, peak * slope[2] * Noise.Between(0.92, 1.08), z * distance)
        end
    end
    local mesh = Shapes.AddMesh(range, Materials.mountain)
    Shapes.AddRings(mesh, rings)
    Shapes.Shade(mesh, STONE, SNOW, function(at)
        return Ramp(SNOW_LINE, SNOW_LINE + 25, at.y) * Ramp(0.2, 0.6, Noise.Hash(at.x // 1, at.z // 1))
    end)
    range:SetShadows(false)
    return Shapes.Finish(Shapes.Unfelt(range))
end

function Land.Build(world)
    return { CreateGround(world), CreateRange(world, 140, 36), CreateRange(world, 220, 74) }
end

return Land
