-- The fence through the woods, all around the yard. Above it stands a wall that cannot be seen, so that nothing leaves.

local Land = require "Level.Land"
local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Shapes = require "Art.Shapes"

local Between = Noise.Between

local Fence = { RADIUS = 31 }

local POSTS, RAILS = 80, { 0.4, 0.8, 1.2 }
local WALLS, WALL_HEIGHT, WALL_THICKNESS = 40, 60, 2

local function GetFoot(post)
    local x, z = Cos(post / POSTS * 360) * Fence.RADIUS, Sin(post / POSTS * 360) * Fence.RADIUS
    return Vec3(x, Land.GetHeight(x, z), z)
end

local function CreateWalls()
    local walls, distance = {}, Fence.RADIUS - 0.1 + WALL_THICKNESS / 2
    local size = Vec3(2 * distance * Tan(180 / WALLS) + 0.5, WALL_HEIGHT, WALL_THICKNESS)
    for i = 1, WALLS do
        local yaw = i / WALLS * 360
        walls[i] = CreateBoxCollider(size, Vec3(Sin(yaw), 0, Cos(yaw)) * distance, Vec3(0, yaw, 0))
    end
    return CreateCompoundCollider(walls)
end

function Fence.Build(world)
    local fence = CreateModel(world)
    local mesh = Shapes.AddMesh(fence, Materials.driftwood)
    for post = 1, POSTS do
        local foot, nextfoot = GetFoot(post), GetFoot(post + 1)
        Shapes.AddRod(mesh, foot - Vec3(0, 0.3, 0), foot + Vec3(Between(-0.05, 0.05), Between(1.35, 1.5), 0), 0.09, 4)
        for _, height in ipairs(RAILS) do
            local from, to = Vec3(0, height + Between(-0.05, 0.05), 0), Vec3(0, height + Between(-0.05, 0.05), 0)
            Shapes.AddRod(mesh, foot + from, nextfoot + to, 0.055, 3)
        end
    end
    fence:SetCollider(CreateWalls())
    fence:SetCollisionType(COLLISION_SCENE)
    fence:SetPickMode(PICK_COLLIDER)
    fence:SetShadows(false) -- all of it would be drawn into each of the sun's maps
    return Shapes.Finish(fence)
end

return Fence
