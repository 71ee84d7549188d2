-- The materials of the level. A pattern gives, for a point of a unit square that repeats, red, green and blue as on the
-- screen, and a height from 0 to 1.

local Noise = require "Art.Noise"
local Pictures = require "Art.Pictures"

local Cells, Fractal, Hash, Hills = Noise.Cells, Noise.Fractal, Noise.Hash, Noise.Hills
local Mix, Ramp = Noise.Mix, Noise.Ramp

local function Shade(dark, light, share, brightness)
    return Mix(dark[1], light[1], share) * brightness, Mix(dark[2], light[2], share) * brightness,
        Mix(dark[3], light[3], share) * brightness
end

-- Which of so many stripes a coordinate lies in, where in it, and how far from its nearer edge.
local function GetStripe(coordinate, count)
    local index = math.floor(coordinate * count)
    local within = coordinate * count - index
    return index % count, within, math.min(within, 1 - within)
end

local function Turf(dark, light)
    return function(u, v)
        local blades = (Hills(u, v, 96, 128) + Hills(v, u, 60, 48)) / 2
        local r, g, b = Shade(dark, light, Ramp(0.2, 0.8, Fractal(u, v, 5, 3)), 0.8 + 0.4 * blades)
        return r, g, b, blades
    end
end

local function Gravel(u, v)
    local border, stone = Cells(u, v, 26, 26)
    local pebble = stone > 0.72 and Ramp(0.1, 0.35, border) or 0
    local grit = Fractal(u, v, 16, 4)
    local r, g, b = Shade({ 0.48, 0.41, 0.32 }, { 0.56, 0.54, 0.51 }, pebble, 0.8 + 0.4 * grit)
    return r, g, b, (pebble + grit) / 2
end

local function Masonry(u, v)
    local border, stone = Cells(u, v, 5, 8)
    local face, grit = Ramp(0.02, 0.16, border), Fractal(u, v, 16, 3)
    local r, g, b = Shade({ 0.46, 0.46, 0.48 }, { 0.66, 0.6, 0.52 }, stone, Mix(0.55, 0.85 + 0.3 * grit, face))
    return r, g, b, face * 0.7 + grit * 0.3
end

local function Plaster(u, v)
    local stains, grit = Fractal(u, v, 3, 3), Fractal(u, v, 24, 2)
    local r, g, b = Shade({ 0.7, 0.66, 0.58 }, { 0.8, 0.78, 0.73 }, stains, 1)
    return r, g, b, (stains * 2 + grit) / 3
end

local function Tiles(u, v)
    local row, down = GetStripe(v, 8)
    local column, _, edge = GetStripe(u + row % 2 / 16, 8)
    local face = Ramp(0, 0.07, edge) * Ramp(1, 0.9, down + (0.5 - edge) ^ 2 * 0.9)
    local brightness = Mix(0.45, 1, face) * Mix(0.75, 1, Ramp(0, 0.4, down)) * (0.85 + 0.3 * Fractal(u, v, 8, 3))
    local r, g, b = Shade({ 0.46, 0.24, 0.19 }, { 0.64, 0.37, 0.26 }, Hash(column, row), brightness)
    return r, g, b, face * (0.3 + 0.7 * down)
end

-- Upright boards, so many side by side.
local function Boards(count, dark, light)
    return function(u, v)
        local board, _, edge = GetStripe(u, count)
        local tone, face = Hash(board, count), Ramp(0, 0.06, edge)
        local grain = (Hills(u, v + tone, 64, 3) + Hills(u, v + tone, 128, 8)) / 2
        local r, g, b = Shade(dark, light, (tone + grain * 2) / 3, Mix(0.5, 1, face))
        return r, g, b, face * 0.7 + grain * 0.3
    end
end

local function Timber(u, v)
    local grain = Fractal(u, v, 12, 3)
    local r, g, b = Shade({ 0.24, 0.16, 0.11 }, { 0.38, 0.27, 0.18 }, grain, 1)
    return r, g, b, grain
end

local CrateBoards = Boards(5, { 0.5, 0.39, 0.26 }, { 0.7, 0.59, 0.42 })
local CrateFrame = Boards(1, { 0.42, 0.31, 0.2 }, { 0.6, 0.47, 0.32 })

-- Boards behind a frame and a brace.
local function Crate(u, v)
    local across, down = math.min(u, 1 - u), math.min(v, 1 - v)
    local frame, brace = math.min(across, down) - 0.13, math.abs(u - v) * 0.7 - 0.06
    local r, g, b, height
    if frame < 0 then
        r, g, b, height = CrateFrame(table.unpack(across < 0.13 and { 0.2 + u * 0.6, v } or { 0.2 + v * 0.6, u }))
    elseif brace < 0 then
        r, g, b, height = CrateFrame(0.5 + (u - v) * 0.7, (u + v) / 2)
    else
        local light = Mix(0.55, 1, Ramp(0, 0.035, math.min(frame, brace)))
        r, g, b, height = CrateBoards(u, v)
        return r * light, g * light, b * light, height * 0.4
    end
    local nail = Ramp(0.012, 0.02, math.sqrt((across - 0.065) ^ 2 + (down - 0.065) ^ 2)) * 0.6 + 0.4
    return r * nail, g * nail, b * nail, height
end

-- Woven: bands along the border, diamonds within.
local function Rug(u, v)
    local border = math.min(u, 1 - u, v, 1 - v)
    local diamond = math.abs(u * 3 % 1 - 0.5) + math.abs(v * 3 % 1 - 0.5)
    local light = border < 0.14 and border // 0.035 % 2 == 1 or border >= 0.17 and diamond // 0.12 % 3 == 1
    local r, g, b = Shade({ 0.55, 0.16, 0.13 }, { 0.8, 0.66, 0.42 }, light and 1 or 0, 0.85 + 0.2 * Hills(u, v, 64, 16))
    return r, g, b, 0
end

local function Plain(r, g, b, roughness, metalness)
    local material = CreateMaterial()
    material:SetColor(r, g, b)
    material:SetRoughness(roughness or 1)
    material:SetMetalness(metalness or 0)
    return material
end

-- `relief` is the height of the pattern in pixels; without it there is no normal map.
local function Patterned(pattern, size, relief, roughness)
    local material, heights = Plain(1, 1, 1, roughness), {}
    material:SetTexture(Pictures.CreateTexture(size, function(u, v, x, y)
        local r, g, b, height = pattern(u, v)
        heights[y * size + x] = height
        return r, g, b
    end))
    if relief then
        local function GetHeight(x, y) return heights[y * size + x] * relief end
        material:SetTexture(Pictures.CreateNormalMap(size, GetHeight), TEXTURE_NORMAL)
    end
    return material
end

local function Water()
    local material, size = Plain(0.12, 0.27, 0.19, 0.1, 0.5), 128
    local function GetHeight(x, y) return Fractal(x / size, y / size, 8, 2) * 1.1 end
    material:SetTexture(Pictures.CreateNormalMap(size, GetHeight), TEXTURE_NORMAL)
    material:SetTextureScrollSpeed(0.02, 0.008, 0)
    return material
end

local function Glass(r, g, b, opacity)
    local material = Plain(r, g, b, 0.05, 0.6)
    material:SetColor(r, g, b, opacity)
    material:SetTransparent(true)
    return material
end

local function Glowing(r, g, b)
    local material = Plain(r, g, b)
    material:SetShaderFamily(LoadShaderFamily("Shaders/Unlit.fam"))
    material:SetShadow(false)
    return material
end

-- A ragged blot for flames, sparks and smoke.
local function Puff()
    local material = Glowing(1, 1, 1)
    material:SetTransparent(true)
    material:SetTexture(Pictures.CreateTexture(64, function(u, v)
        local distance = math.sqrt((u - 0.5) ^ 2 + (v - 0.5) ^ 2) * 2
        return 1, 1, 1, Ramp(1, 0.25, distance + Fractal(u, v, 4, 2) * 0.5 - 0.1)
    end))
    return material
end

local Materials = {
    grass = Patterned(Turf({ 0.27, 0.43, 0.18 }, { 0.42, 0.55, 0.21 }), 256),
    hay = Patterned(Turf({ 0.46, 0.54, 0.22 }, { 0.59, 0.59, 0.27 }), 256),
    gravel = Patterned(Gravel, 256),
    masonry = Patterned(Masonry, 256, 5, 0.9),
    plaster = Patterned(Plaster, 128),
    tiles = Patterned(Tiles, 256, 5, 0.65),
    timber = Patterned(Timber, 64),
    boards = Patterned(Boards(6, { 0.42, 0.29, 0.17 }, { 0.62, 0.46, 0.28 }), 128, 1.5, 0.8),
    paintwork = Patterned(Boards(5, { 0.13, 0.36, 0.4 }, { 0.22, 0.5, 0.52 }), 128, 1.5, 0.55),
    crate = Patterned(Crate, 256, 3, 0.8),
    rug = Patterned(Rug, 128),

    bark = Plain(0.09, 0.05, 0.03),
    birchbark = Plain(0.62, 0.58, 0.5),
    driftwood = Plain(0.27, 0.18, 0.11),
    needles = Plain(0.075, 0.19, 0.06),
    leaf = Plain(0.13, 0.27, 0.04),
    redleaf = Plain(0.5, 0.11, 0.03),
    goldleaf = Plain(0.56, 0.34, 0.035),
    limeleaf = Plain(0.3, 0.38, 0.05),
    blade = Plain(0.26, 0.37, 0.05),
    straw = Plain(0.52, 0.45, 0.1),
    reed = Plain(0.27, 0.36, 0.07),
    blossom = Plain(0.9, 0.35, 0.45),
    violet = Plain(0.35, 0.2, 0.75),
    linen = Plain(0.8, 0.76, 0.68),
    down = Plain(0.8, 0.6, 0.1),
    beak = Plain(0.8, 0.25, 0.02),
    wool = Plain(0.06, 0.16, 0.26),
    rock = Plain(0.26, 0.25, 0.24),
    mountain = Plain(1, 1, 1),
    iron = Plain(0.06, 0.06, 0.07, 0.45, 1),
    copper = Plain(0.95, 0.5, 0.3, 0.3, 1),
    steel = Plain(0.9, 0.9, 0.92, 0.12, 1),
    rubber = Plain(0.7, 0.06, 0.04, 0.4),
    water = Water(),
    pane = Glass(0.7, 0.8, 0.85, 0.25),
    crystal = Glass(0.25, 0.8, 0.85, 0.5),
    lamplight = Glowing(1, 0.6, 0.14),
    eyelight = Glowing(0.35, 0.95, 1),
    ember = Glowing(1, 0.22, 0.02),
    puff = Puff(),
}

-- Only a file can say that a material heeds its occlusion map.
local INDOORS = ExtractDir(package.searchpath("Art.Materials", package.path)) .. "/Indoors.mat"
local TEXTURE_OCCLUSION = 7

local dimmed, dusk = {}, Pictures.CreateTexture(4, function() return 0.2, 0.2, 0.2 end)

local function Dim(material)
    local copy = LoadMaterial(INDOORS, LOAD_UNMANAGED + LOAD_QUIET)
    copy:SetShaderFamily(material:GetShaderFamily())
    copy:SetColor(material:GetColor())
    copy:SetRoughness(material:GetRoughness())
    copy:SetMetalness(material:GetMetalness())
    copy:SetTransparent(material:GetTransparent())
    for _, slot in ipairs({ TEXTURE_BASE, TEXTURE_NORMAL }) do copy:SetTexture(material:GetTexture(slot), slot) end
    copy:SetTexture(dusk, TEXTURE_OCCLUSION)
    return copy
end

-- The same under a roof, where little of the sky's light arrives.
function Materials.Indoors(material)
    dimmed[material] = dimmed[material] or Dim(material)
    return dimmed[material]
end

return Materials
