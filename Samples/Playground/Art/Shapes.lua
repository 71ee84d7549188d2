-- Faceted meshes for what has grown or weathered, and primitives for what was made.

local Between = require("Art.Noise").Between

local UP = Vec3(0, 1, 0)

local Shapes = {}

function Shapes.AddMesh(model, material)
    local mesh = model:AddMesh()
    mesh:SetMaterial(material)
    return mesh
end

-- A triangle, clockwise from its front. It is lit as the flat thing that it is, or by the given normal.
function Shapes.AddFacet(mesh, a, b, c, normal)
    normal = normal or (b - a):Cross(c - a):Normalize()
    mesh:AddPrimitive(mesh:AddVertex(a, normal), mesh:AddVertex(b, normal), mesh:AddVertex(c, normal))
end

-- Joins rings of equally many points, from the lowest up.
function Shapes.AddRings(mesh, rings)
    for level = 1, #rings - 1 do
        local lower, upper = rings[level], rings[level + 1]
        for i = 1, #lower do
            local j = i % #lower + 1
            if lower[i] ~= lower[j] then Shapes.AddFacet(mesh, lower[i], upper[i], lower[j]) end
            if upper[i] ~= upper[j] then Shapes.AddFacet(mesh, lower[j], upper[i], upper[j]) end
        end
    end
end

-- Turns an outline of { radius, height } about an upright axis. Each point strays by up to a share of its radius.
function Shapes.AddTurned(mesh, foot, outline, sides, stray)
    local rings, start = {}, Between(0, 360)
    for level, point in ipairs(outline) do
        rings[level] = {}
        for i = 1, sides do
            local angle = start + (i + level / 2) * 360 / sides
            local radius = point[1] * (1 + Between(-stray, stray))
            local height = point[2] + point[1] * Between(-stray, stray)
            rings[level][i] = foot + Vec3(Cos(angle) * radius, height, Sin(angle) * radius)
        end
    end
    Shapes.AddRings(mesh, rings)
end

function Shapes.AddLump(mesh, center, radius, height)
    local outline = { { 0, -height }, { radius * 0.75, -height * 0.65 }, { radius, 0 },
        { radius * 0.7, height * 0.7 }, { 0, height } }
    Shapes.AddTurned(mesh, center, outline, 7, 0.14)
end

-- A stick with so many sides, closed at both ends.
function Shapes.AddRod(mesh, from, to, radius, sides)
    local along = (to - from):Normalize()
    local across = along:Cross(math.abs(along.y) < 0.9 and UP or Vec3(0, 0, 1)):Normalize()
    local beside, rings = across:Cross(along), { {}, {}, {}, {} }
    for i = 1, sides do
        local out = (across * Cos(i * 360 / sides) + beside * Sin(i * 360 / sides)) * radius
        rings[1][i], rings[2][i], rings[3][i], rings[4][i] = from, from + out, to + out, to
    end
    Shapes.AddRings(mesh, rings)
end

-- Seen from both sides, and lit like the ground. Its last corner is the brightest.
function Shapes.AddBlade(mesh, a, b, tip)
    a, b, tip = mesh:AddVertex(a, UP), mesh:AddVertex(b, UP), mesh:AddVertex(tip, UP)
    mesh:SetVertexColor(a, 0.3, 0.45, 0.4)
    mesh:SetVertexColor(b, 0.3, 0.45, 0.4)
    mesh:AddPrimitive(a, b, tip)
    mesh:AddPrimitive(a, tip, b)
end

-- Blades of half this width, which lean outwards by up to a share of their height.
function Shapes.AddTuft(mesh, foot, height, width, lean)
    local start = Between(0, 360)
    for angle = start, start + 359, 90 do
        local out, side = Vec3(Cos(angle), 0, Sin(angle)), Vec3(-Sin(angle), 0, Cos(angle)) * width
        local root, way = foot + out * 0.04, out * Between(0.25, 1) * lean + UP
        Shapes.AddBlade(mesh, root - side, root + side, root + way * height * Between(0.6, 1))
    end
end

-- Tints the vertices: `GetShare(position)` gives 0 for the one colour, 1 for the other.
function Shapes.Shade(mesh, one, other, GetShare)
    for vertex = 1, mesh:CountVertices() do
        mesh:SetVertexColor(vertex, Mix(one, other, Clamp(GetShare(mesh:GetVertexPosition(vertex)), 0, 1)))
    end
end

-- To be called when a model has all its facets.
function Shapes.Finish(model)
    for i = 1, model:CountMeshes() do model:GetMesh(i):UpdateBounds() end
    model:UpdateBounds()
    return model
end

-- Makes a model one that is only seen: in the way of no body, walker or ray.
function Shapes.Unfelt(model)
    model:SetCollider(nil)
    model:SetNavObstacle(false)
    model:SetPickMode(PICK_NONE)
    return model
end

-- Makes a model such a part of something.
function Shapes.Attach(part, parent, material, x, y, z)
    Shapes.Unfelt(part):SetMaterial(material)
    part:SetParent(parent)
    part:SetPosition(x, y, z)
    return part
end

return Shapes
