-- A half-timbered hut of brushes. Measures are metres from the middle of its floor; the door is in the south gable.

local Door = require "Components.Door"
local Effects = require "Level.Effects"
local Materials = require "Art.Materials"
local Shapes = require "Art.Shapes"

local Between = require("Art.Noise").Between

local PLACE = Vec3(4, 0, 3)
local HALF_WIDTH, HALF_DEPTH, THICKNESS = 2.6, 2.5, 0.2
local FLOOR, PLINTH, EAVES, RIDGE = 0.12, 0.7, 2.6, 5.4
local DOOR_SIDE, DOOR_TOP = 0.65, 2.3
local SILL, LINTEL = 1.2, 2.05
local BEAM = 0.09 -- half its width

local TEXELS_PER_METRE = { masonry = 150, plaster = 50, tiles = 110, timber = 64, boards = 100, paintwork = 160 }

local Hut = {}

-- Builds brushes in a frame of reference: `Locate(x, y, z)` gives the place in the hut of one of its points.
local Builder = {}
Builder.__index = Builder

local function CreateBuilder(world, parts, Locate)
    return setmetatable({ world = world, parts = parts, Locate = Locate }, Builder)
end

local function GetRoofHeight(x)
    return RIDGE - (RIDGE - EAVES) * math.abs(x) / HALF_WIDTH
end

-- The surfaces of floor, walls and roof count as within.
local function IsIndoors(point)
    local slack = 0.005
    return math.abs(point.x) < HALF_WIDTH - THICKNESS + slack and math.abs(point.z) < HALF_DEPTH - THICKNESS + slack
        and point.y > FLOOR - slack and point.y < GetRoofHeight(point.x) + slack
end

-- A convex outline of { x, y }, drawn out along z.
function Builder:Prism(material, outline, near, far)
    local brush, count, points = CreateBrush(self.world), #outline, {}
    local function AddCorner(point, z)
        table.insert(points, self.Locate(point[1], point[2], z))
        return brush:AddVertex(points[#points])
    end
    local function AddFace(corners)
        local middle, look = Vec3(0), Materials[material]
        for _, corner in ipairs(corners) do middle = middle + points[corner] / #corners end
        local face = brush:AddFace(IsIndoors(middle) and Materials.Indoors(look) or look)
        local scale = TEXELS_PER_METRE[material] or 1
        face:SetTextureMappingScale(scale, scale)
        for _, corner in ipairs(corners) do face:AddIndice(corner) end
    end
    local front, back = {}, {}
    for i, point in ipairs(outline) do front[i] = AddCorner(point, near) end
    for i, point in ipairs(outline) do back[i] = AddCorner(point, far) end
    AddFace(front)
    AddFace(back)
    for i = 1, count do AddFace({ front[i], front[i % count + 1], back[i % count + 1], back[i] }) end
    brush:SetPosition(PLACE)
    brush:Build()
    brush:SetShadows(not self.trim)
    table.insert(self.parts, brush)
end

-- The same builder, for what lies flat on a wall or out of the sun, and so need not cast a shadow.
function Builder:Trim()
    return setmetatable({ trim = true }, { __index = self })
end

function Builder:Block(material, left, right, bottom, top, near, far)
    self:Prism(material, { { left, bottom }, { right, bottom }, { right, top }, { left, top } }, near, far)
end

-- A timber from one point of a wall to another. No two stand out equally far, so their faces never fight.
function Builder:Beam(x0, y0, x1, y1)
    local side = Vec2(y0 - y1, x1 - x0):Normalize() * BEAM
    local outline = { { x0 - side.x, y0 - side.y }, { x1 - side.x, y1 - side.y }, { x1 + side.x, y1 + side.y },
        { x0 + side.x, y0 + side.y } }
    local proud = 0.03 + #self.parts % 13 * 0.002
    self:Prism("timber", outline, -proud, THICKNESS + proud)
end

-- The walls' own frames have x along the wall and z into the hut.

local function AddWall(wall, left, right)
    wall:Block("masonry", left, right, -0.3, PLINTH, -0.08, THICKNESS + 0.02)
    wall:Block("plaster", left, right, PLINTH, EAVES, 0, THICKNESS)
end

local function AddWindowWall(wall, left, right, width)
    local from, to = (left + right - width) / 2, (left + right + width) / 2
    wall:Block("masonry", left, right, -0.3, PLINTH, -0.08, THICKNESS + 0.02)
    wall:Block("plaster", left, from, PLINTH, EAVES, 0, THICKNESS)
    wall:Block("plaster", to, right, PLINTH, EAVES, 0, THICKNESS)
    wall:Block("plaster", from, to, PLINTH, SILL, 0, THICKNESS)
    wall:Block("plaster", from, to, LINTEL, EAVES, 0, THICKNESS)

    local middle, height = (from + to) / 2, (SILL + LINTEL) / 2
    wall:Block("pane", from, to, SILL, LINTEL, 0.09, 0.1)
    wall:Block("timber", middle - 0.02, middle + 0.02, SILL, LINTEL, 0.06, 0.13)
    wall:Block("timber", from, to, height - 0.02, height + 0.02, 0.065, 0.125)
    wall = wall:Trim()
    wall:Block("timber", from - 0.1, to + 0.1, SILL - 0.07, SILL + 0.01, -0.14, THICKNESS + 0.05)
    wall:Block("paintwork", from - 0.34, from, SILL + 0.02, LINTEL, -0.05, 0)
    wall:Block("paintwork", to, to + 0.34, SILL + 0.02, LINTEL, -0.05, 0)
end

local function AddGable(wall)
    local collar = 3.9
    wall:Prism("plaster", { { -HALF_WIDTH, EAVES }, { HALF_WIDTH, EAVES }, { 0, RIDGE } }, 0, THICKNESS)
    wall:Beam(-HALF_WIDTH, EAVES - BEAM, HALF_WIDTH, EAVES - BEAM)
    wall = wall:Trim()
    wall:Beam(-1.4, collar, 1.4, collar)
    wall:Beam(0, EAVES, 0, RIDGE - 0.1)
    for side = -1, 1, 2 do
        wall:Beam(side * 1.3, EAVES - BEAM, side * 0.1, collar)
        wall:Block("timber", side * HALF_WIDTH - 0.13, side * HALF_WIDTH + 0.13, -0.3, EAVES - 0.05, -0.11, 0.25)
    end
end

local function AddFront(wall)
    AddWindowWall(wall, -HALF_WIDTH, -DOOR_SIDE - BEAM, 0.7)
    AddWindowWall(wall, DOOR_SIDE + BEAM, HALF_WIDTH, 0.7)
    for side = -1, 1, 2 do
        local jamb = side * DOOR_SIDE
        wall:Beam(jamb + side * BEAM, 0, jamb + side * BEAM, EAVES - BEAM)
        wall:Block("timber", jamb - 0.07, jamb + 0.07, FLOOR, DOOR_TOP, 0, 0.04) -- covers the door's gap
    end
    wall:Block("timber", -DOOR_SIDE - BEAM, DOOR_SIDE + BEAM, DOOR_TOP, EAVES - BEAM, -0.02, THICKNESS + 0.02)
    wall:Block("timber", -DOOR_SIDE, DOOR_SIDE, DOOR_TOP - 0.07, DOOR_TOP, 0.005, 0.04)
    wall:Block("masonry", -1, 1, -0.3, FLOOR - 0.02, -0.8, 0)
    AddGable(wall)
end

local function AddBack(wall)
    AddWall(wall, -HALF_WIDTH, HALF_WIDTH)
    AddGable(wall)
end

local function AddSide(wall)
    local length = HALF_DEPTH - THICKNESS
    AddWindowWall(wall, -length, length, 1.1)
    wall = wall:Trim()
    wall:Beam(-length, EAVES - BEAM, length, EAVES - BEAM)
    for side = -1, 1, 2 do
        wall:Beam(side * 1.15, PLINTH, side * 1.15, EAVES - BEAM)
        wall:Beam(side * 2.2, PLINTH, side * 1.25, EAVES - BEAM)
    end
end

local function AddRoof(hut)
    local reach, length = HALF_WIDTH + 0.45, HALF_DEPTH + 0.5
    local edge = GetRoofHeight(reach)
    for side = -1, 1, 2 do
        local function AddSlope(material, bottom, top, near, far)
            hut:Prism(material, { { 0, RIDGE + bottom }, { side * reach, edge + bottom }, { side * reach, edge + top },
                { 0, RIDGE + top } }, near, far)
        end
        AddSlope("boards", 0, 0.08, -length, length)
        AddSlope("tiles", 0.08, 0.22, -length, length)
        AddSlope("timber", -0.1, 0.26, -length - 0.08, -length)
        AddSlope("timber", -0.1, 0.26, length, length + 0.08)
    end
    hut:Block("timber", -0.1, 0.1, RIDGE + 0.1, RIDGE + 0.3, -length - 0.2, length + 0.2)
end

-- In two pieces, below and above the roof.
local function AddChimney(hut)
    local left, right, top = -1.75, -0.95, 5.9
    local low, high = { left, GetRoofHeight(left) }, { right, GetRoofHeight(right) }
    hut:Prism("masonry", { { left, 0 }, { right, 0 }, high, low }, 1.45, 2.25)
    hut:Prism("masonry", { low, high, { right, top }, { left, top } }, 1.45, 2.25)
    hut:Block("masonry", left - 0.08, right + 0.08, top, top + 0.15, 1.37, 2.33)
end

local function AddBed(hut)
    hut:Block("timber", 1.45, 2.35, FLOOR, 0.42, -2.15, -0.15)
    hut:Block("boards", 1.43, 2.37, FLOOR, 1, -0.15, -0.08)
    hut:Block("linen", 1.48, 2.32, 0.42, 0.56, -0.75, -0.15)
    hut:Block("wool", 1.43, 2.35, 0.36, 0.59, -2.17, -0.75)
    hut:Prism("linen", { { 1.6, 0.56 }, { 2.2, 0.56 }, { 2.15, 0.67 }, { 1.65, 0.67 } }, -0.55, -0.2)
end

local function AddRoom(hut)
    hut:Block("boards", -HALF_WIDTH, HALF_WIDTH, -0.3, FLOOR, -HALF_DEPTH, HALF_DEPTH)
    hut:Block("timber", -HALF_WIDTH + 0.1, HALF_WIDTH - 0.1, EAVES, EAVES + 0.16, 0.52, 0.68)
    hut:Block("boards", -0.2, 1.7, 0.86, 0.93, 0.7, 1.7)
    hut:Block("boards", -0.2, 1.7, 0.52, 0.58, 1.9, 2.25)
    for _, x in ipairs({ 0, 1.42 }) do
        hut:Block("timber", x, x + 0.08, FLOOR, 0.86, 0.85, 1.55)
        hut:Block("timber", x, x + 0.08, FLOOR, 0.52, 1.95, 2.2)
    end
    hut = hut:Trim()
    hut:Block("iron", -1.63, -1.07, 0.3, 0.9, 1.41, 1.45) -- the stove's door, and the embers behind its slits
    for x = -1.55, -1.15, 0.09 do hut:Block("lamplight", x, x + 0.04, 0.42, 0.66, 1.4, 1.41) end
    hut:Block("boards", -0.4, 1.9, 1.7, 1.75, 2.05, 2.3)
end

-- Bottles and pots: material, place, radius, height.
local VESSELS = {
    { "crystal", Vec3(0.5, 0.93, 1.1), 0.08, 0.36 }, { "copper", Vec3(1.1, 0.93, 1.25), 0.15, 0.3 },
    { "steel", Vec3(0, 1.75, 2.17), 0.09, 0.22 }, { "crystal", Vec3(0.9, 1.75, 2.17), 0.06, 0.28 },
    { "copper", Vec3(1.5, 1.75, 2.17), 0.1, 0.2 },
}

local function CreateVessel(world, material, position, radius, height)
    local vessel = CreateModel(world)
    local outline = { { radius * 0.7, 0 }, { radius, height * 0.2 }, { radius, height * 0.55 },
        { radius * 0.35, height * 0.75 }, { radius * 0.4, height }, { 0, height } }
    Shapes.AddTurned(Shapes.AddMesh(vessel, Materials.Indoors(Materials[material])), Vec3(0), outline, 12, 0)
    vessel:SetPosition(PLACE + position)
    vessel:SetShadows(false)
    return Shapes.Finish(vessel)
end

local function CreateRug(world)
    local rug = Shapes.Unfelt(CreatePlane(world, 2, 1.5))
    rug:SetMaterial(Materials.Indoors(Materials.rug))
    rug:SetPosition(PLACE + Vec3(-0.4, FLOOR + 0.01, -0.25))
    rug:SetShadows(false)
    return rug
end

-- Stacked against the west wall.
local function CreateFirewood(world)
    local stack = CreateModel(world)
    local mesh = Shapes.AddMesh(stack, Materials.driftwood)
    for row = 0, 2 do
        for column = 0, 6 - row do
            local far = Vec3(0, 0.1 + row * 0.18, (column + row / 2 - 3) * 0.21)
            Shapes.AddRod(mesh, far, far - Vec3(Between(0.45, 0.6), 0, 0), 0.11, 6)
        end
    end
    stack:SetCollider(CreateConvexHullCollider(mesh))
    stack:SetCollisionType(COLLISION_SCENE)
    stack:SetPosition(PLACE + Vec3(-HALF_WIDTH - 0.1, 0, 0))
    return Shapes.Finish(stack)
end

-- It hangs by a rod of this length above its position.
local function CreateLantern(world, position, rod, range, brightness)
    local lantern = CreatePivot(world)
    lantern:SetPosition(PLACE + position)
    Shapes.Attach(CreateCylinder(world, 0.075, 0.2, 6), lantern, Materials.lamplight, 0, 0, 0)
    Shapes.Attach(CreateCone(world, 0.14, 0.12, 6), lantern, Materials.iron, 0, 0.16, 0)
    Shapes.Attach(CreateCylinder(world, 0.095, 0.03, 6), lantern, Materials.iron, 0, -0.11, 0)
    Shapes.Attach(CreateCylinder(world, 0.01, rod, 4), lantern, Materials.iron, 0, rod / 2, 0)
    Effects.CreateGlow(lantern, 0, range, brightness)
    return lantern
end

local function CreateDoor(world)
    local width, height = 2 * DOOR_SIDE - 0.08, DOOR_TOP - FLOOR - 0.06
    local door = CreateBox(world, width, height, 0.07)
    door:SetMaterial(Materials.paintwork)
    door:SetPosition(PLACE + Vec3(0, (DOOR_TOP + FLOOR) / 2, 0.1 - HALF_DEPTH))
    door:SetMass(20)
    door:SetCollisionType(COLLISION_PROP)
    for side = -1, 1, 2 do
        Shapes.Attach(CreateBox(world, width * 0.78, 0.07, 0.09), door, Materials.iron, -width * 0.1, side * 0.65, 0)
        Shapes.Attach(CreateSphere(world, 0.045, 4), door, Materials.copper, width * 0.4, -0.05, side * 0.07)
    end
    local behaviour = door:AddComponent(Door, false)
    behaviour.pivot = door.position - Vec3(width / 2 - 0.04, 0, 0)
    behaviour:Start()
    return door
end

-- Gives all that stands still, and the door.
function Hut.Build(world)
    local parts = {}
    local hut = CreateBuilder(world, parts, Vec3)
    AddFront(CreateBuilder(world, parts, function(x, y, z) return Vec3(x, y, z - HALF_DEPTH) end))
    AddBack(CreateBuilder(world, parts, function(x, y, z) return Vec3(-x, y, HALF_DEPTH - z) end))
    AddSide(CreateBuilder(world, parts, function(x, y, z) return Vec3(z - HALF_WIDTH, y, -x) end))
    AddSide(CreateBuilder(world, parts, function(x, y, z) return Vec3(HALF_WIDTH - z, y, x) end))
    AddRoof(hut)
    AddChimney(hut)
    AddRoom(hut)
    AddBed(hut:Trim())
    hut:Block("timber", 0.95, 1.01, EAVES - 0.06, EAVES, -HALF_DEPTH - 0.55, -HALF_DEPTH) -- the lantern's arm

    for _, vessel in ipairs(VESSELS) do table.insert(parts, CreateVessel(world, table.unpack(vessel))) end
    table.insert(parts, CreateRug(world))
    table.insert(parts, CreateFirewood(world))
    table.insert(parts, CreateLantern(world, Vec3(0.98, 2.15, -HALF_DEPTH - 0.45), 0.4, 2, 0.5))
    table.insert(parts, CreateLantern(world, Vec3(0.5, 2.15, 0.6), 0.45, 4.4, 1.9))
    table.insert(parts, Effects.CreateSmoke(world, PLACE + Vec3(-1.35, 6.1, 1.85)))
    return parts, CreateDoor(world)
end

return Hut
