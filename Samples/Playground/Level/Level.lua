-- Puts the valley together. An entity lives while somebody holds it, so the level holds them all.

local Animals = require "Level.Animals"
local Fence = require "Level.Fence"
local Follower = require "Components.Follower"
local Hut = require "Level.Hut"
local Land = require "Level.Land"
local Materials = require "Art.Materials"
local Plants = require "Level.Plants"
local Pond = require "Level.Pond"
local Robot = require "Level.Robot"
local Sky = require "Art.Sky"
local Yard = require "Level.Yard"

local Level = {}

local function CreatePlayer(world)
    local player = CreatePivot(world)
    player:SetPhysicsMode(PHYSICS_PLAYER)
    player:SetMass(70)
    player:SetCollisionType(COLLISION_PLAYER)
    player:SetPosition(-3.4, 0.1, -9.6)
    return player
end

-- Fine enough for the doorway. It ends just behind the fence.
local function CreateWalkways(world)
    local height, tiles, voxels, voxelsize, agentradius, agentheight = 16, 9, 48, 0.15, 0.3, 1.3
    local navmesh = CreateNavMesh(world, height, tiles, tiles, voxels, voxelsize, agentradius, agentheight, 0.3)
    navmesh:Build()
    return navmesh
end

local function CreateCompanion(world, navmesh, leader)
    local robot = Robot.Create(world)
    robot:SetPosition(0.9, 0, -5.7)
    local follower = robot:AddComponent(Follower, false)
    follower.navmesh, follower.leader = navmesh, leader
    follower:Start()
    return robot
end

-- The scene is what a saved game holds: all that can move.
local function CollectScene(level)
    local scene = CreateScene()
    for _, list in ipairs({ { level.player, level.robot, level.door, level.ball }, level.crates, level.globes }) do
        for _, entity in ipairs(list) do scene:AddEntity(entity) end
    end
    return scene
end

function Level.Build(world)
    math.randomseed(7) -- the same valley each time
    local level = { sun = Sky.Light(world) }
    level.land, level.plants, level.yard = Land.Build(world), Plants.Build(world), Yard.Build(world)
    level.pond, level.fence = Pond.Build(world), Fence.Build(world)
    level.birds = Animals.CreateBirds(world, Vec3(4, 13, 16))
    level.hut, level.door = Hut.Build(world)
    level.crates = Yard.CreateCrates(world)
    level.ball = Yard.LetSwim(Yard.CreateBall(world, Materials.rubber, 0.16, 4, 5.2, -4.6))
    level.globes = {
        Yard.CreateBall(world, Materials.steel, 0.42, 30, 0.2, 0.6),
        Yard.CreateBall(world, Materials.crystal, 0.32, 12, 0.9, -1.1),
    }
    level.player = CreatePlayer(world)
    level.robot = CreateCompanion(world, CreateWalkways(world), level.player)
    level.scene = CollectScene(level)
    return level
end

return Level
