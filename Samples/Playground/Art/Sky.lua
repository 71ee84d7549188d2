-- An evening. One function says what light comes from where; the background, what shiny things mirror, the light in
-- the shadows and the haze all follow from it, and so agree.

local Noise = require "Art.Noise"
local Pictures = require "Art.Pictures"

local Mix, Ramp = Noise.Mix, Noise.Ramp

local Sky = {}

local TO_SUN = Vec3(-0.88, 0.36, -0.31):Normalize()
local SUN_X, SUN_Y, SUN_Z = TO_SUN.x, TO_SUN.y, TO_SUN.z

-- Linear light.
local SUNLIGHT = { 2.5, 1.6, 0.85 }
local ZENITH = { 0.07, 0.17, 0.45 }
local MIDWAY = { 0.27, 0.42, 0.66 }
local HORIZON = { 0.86, 0.62, 0.46 }
local GLOW = { 1, 0.55, 0.18 }
local CLOUD_EDGE = { 1, 0.72, 0.52 }
local CLOUD_CORE = { 0.5, 0.38, 0.45 }
local GROUND = { 0.2, 0.17, 0.08 }

local function Blend(r, g, b, color, share)
    return Mix(r, color[1], share), Mix(g, color[2], share), Mix(b, color[3], share)
end

local function GetClearSky(x, y, z)
    if y < 0 then return Blend(HORIZON[1], HORIZON[2], HORIZON[3], GROUND, Ramp(0, -0.15, y)) end
    local r, g, b = Blend(MIDWAY[1], MIDWAY[2], MIDWAY[3], ZENITH, Ramp(0.15, 0.85, y))
    r, g, b = Blend(r, g, b, HORIZON, math.exp(-y * y * 16))
    local sunward = (x * SUN_X + y * SUN_Y + z * SUN_Z + 1) / 2
    return Blend(r, g, b, GLOW, 0.8 * sunward ^ 9 * Ramp(0, 0.1, y))
end

-- With clouds, on a ceiling that is seen in perspective, and the sun's disc.
local function GetSky(x, y, z)
    local r, g, b = GetClearSky(x, y, z)
    if y < 0.05 then return r, g, b end
    local distance = 0.11 / (y + 0.16)
    local density = Noise.Fractal(x * distance * 0.7 + 0.31, z * distance * 1.5 + 0.12, 8, 4)
    local cover = Ramp(0.5, 0.68, density) * Ramp(0.05, 0.22, y)
    r, g, b = Blend(r, g, b, CLOUD_EDGE, cover * 0.9)
    r, g, b = Blend(r, g, b, CLOUD_CORE, cover * Ramp(0.62, 0.85, density) * 0.8)

    local sunward = math.max(x * SUN_X + y * SUN_Y + z * SUN_Z, 0)
    local glare = 0.55 * sunward ^ 60 + 1.5 * sunward ^ 1500
    return r + glare, g + glare * 0.8, b + glare * 0.5
end

-- The clear sky from directions that are spread evenly, along a spiral.
local function TakeSamples(count)
    local samples = {}
    for i = 1, count do
        local y, angle = 1 - (2 * i - 1) / count, i * math.pi * (3 - math.sqrt(5))
        local x, z = math.cos(angle) * math.sqrt(1 - y * y), math.sin(angle) * math.sqrt(1 - y * y)
        samples[i] = { x, y, z, GetClearSky(x, y, z) }
    end
    return samples
end

-- The sky as a rough surface sees it. At sharpness 1 that is the light on a matt one.
local function Blur(samples, sharpness)
    return function(x, y, z)
        local r, g, b, total = 0, 0, 0, 0
        for _, sample in ipairs(samples) do
            local cosine = x * sample[1] + y * sample[2] + z * sample[3]
            if cosine > 0 then
                local weight = cosine ^ sharpness
                r, g, b, total = r + sample[4] * weight, g + sample[5] * weight, b + sample[6] * weight, total + weight
            end
        end
        return r / total, g / total, b / total
    end
end

-- Gives the sun.
function Sky.Light(world)
    local samples = TakeSamples(200)
    local byroughness = { GetSky, GetSky, Blur(samples, 40), Blur(samples, 10), Blur(samples, 3), Blur(samples, 1) }
    world:SetEnvironmentMap(Pictures.CreateCubeMap(256, { GetSky }), ENVIRONMENTMAP_BACKGROUND)
    world:SetEnvironmentMap(Pictures.CreateCubeMap(64, byroughness), ENVIRONMENTMAP_SPECULAR)
    world:SetEnvironmentMap(Pictures.CreateCubeMap(8, { Blur(samples, 1) }), ENVIRONMENTMAP_DIFFUSE)
    world:SetIblIntensity(0.85)
    world:SetAmbientLight(0)

    local sun = CreateDirectionalLight(world)
    sun:SetColor(table.unpack(SUNLIGHT))
    sun:AlignToVector(-SUN_X, -SUN_Y, -SUN_Z)
    sun:SetShadowCascadeDistance(6)
    return sun
end

-- What is far away fades into the colour of the horizon.
function Sky.AddHaze(camera)
    camera:SetFog(true)
    camera:SetFogColor(HORIZON[1] ^ (1 / 2.2), HORIZON[2] ^ (1 / 2.2), HORIZON[3] ^ (1 / 2.2))
    camera:SetFogRange(14, 300)
    camera:SetFogAngle(0, 6)
end

return Sky
