-- Faceted meshes for what has grown or weathered, and primitives for what was made.

local Between = require("Art.Noise").Between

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

-- To be called when a model has all its facets.
function Shapes.Finish(model)
    for i = 1, model:CountMeshes() do model:GetMesh(i):UpdateBounds() end
    model:UpdateBounds()
    return model
end

-- Makes a primitive a part of something, to be seen and not felt.
function Shapes.Attach(part, parent, material, x, y, z)
    part:SetCollider(nil)
    part:SetNavObstacle(false)
    part:SetPickMode(PICK_NONE)
    part:SetMaterial(material)
    part:SetParent(parent)
    part:SetPosition(x, y, z)
    return part
end

return Shapes
