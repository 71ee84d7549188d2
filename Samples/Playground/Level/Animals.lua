-- Ducks on the pond and birds over the hut. All look along +z.

local Circler = require "Components.Circler"
local Materials = require "Art.Materials"
local Noise = require "Art.Noise"
local Shapes = require "Art.Shapes"

local Attach, Between = Shapes.Attach, Noise.Between

local Animals = {}

local function SendRound(animal, middle, radius, speed, bearing)
    local circler = animal:AddComponent(Circler)
    circler.middle, circler.radius, circler.speed, circler.bearing = middle, radius, speed, bearing
    return animal
end

local function CreateDuck(world, plumage, size)
    local duck = CreatePivot(world)
    Attach(CreateSphere(world, 0.15, 6), duck, plumage, 0, 0.04, 0):SetScale(1, 0.8, 1.5)
    Attach(CreateCone(world, 0.08, 0.18, 5), duck, plumage, 0, 0.11, -0.21):SetRotation(-55, 0, 0)
    Attach(CreateSphere(world, 0.08, 5), duck, plumage, 0, 0.22, 0.15)
    Attach(CreateCone(world, 0.035, 0.09, 4), duck, Materials.beak, 0, 0.21, 0.26):SetRotation(90, 0, 0)
    duck:SetScale(size)
    return duck
end

-- A mother, and her young in a row.
function Animals.CreateDucks(world, middle, radius)
    local ducks = { SendRound(CreateDuck(world, Materials.linen, 1.1), middle, radius, 0.25, 0) }
    for i = 1, 3 do
        table.insert(ducks, SendRound(CreateDuck(world, Materials.down, 0.5), middle, radius, 0.25, -5 - i * 10))
    end
    return ducks
end

local function CreateBird(world)
    local bird = CreatePivot(world)
    for side = -1, 1, 2 do
        local wing = CreateModel(world)
        local mesh, wrist = wing:AddMesh(), Vec3(side * 0.3, 0.06, 0.16)
        Shapes.AddBlade(mesh, Vec3(0, 0, 0.2), wrist, Vec3(0, 0, -0.25))
        Shapes.AddBlade(mesh, wrist, Vec3(side * 0.75, 0, -0.1), Vec3(side * 0.12, 0.02, -0.08))
        Attach(Shapes.Finish(wing), bird, Materials.bark, 0, 0, 0).wingside = side
    end
    return bird
end

function Animals.CreateBirds(world, middle)
    local birds = {}
    for i = 1, 5 do
        local height = Vec3(0, Between(-1.5, 1.5), 0)
        birds[i] = SendRound(CreateBird(world), middle + height, Between(7, 11), Between(3, 4), i * 25)
    end
    return birds
end

return Animals
