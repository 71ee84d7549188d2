-- Flames, sparks, smoke and the light that they give.

local Flicker = require "Components.Flicker"
local Materials = require "Art.Materials"
local Sounds = require "Art.Sounds"

local Effects = {}

-- `rise` is the particles' speed; each pair runs from their birth to their end.
local KINDS = {
    flames = { count = 36, interval = 0, area = 0.4, rise = 1.45, turbulence = 12, radius = { 0.44, 0.07 },
        color = { Vec4(1.6, 0.62, 0.07, 0.8), Vec4(1, 0.04, 0, 0.4) } },
    sparks = { count = 12, interval = 130, area = 0.4, rise = 1.4, turbulence = 25, radius = { 0.05, 0.02 },
        color = { Vec4(2, 1, 0.2, 1), Vec4(1.5, 0.3, 0, 0.6) } },
    smoke = { count = 20, interval = 250, area = 0.2, rise = 0.7, turbulence = 0.8, radius = { 0.5, 1.9 },
        color = { Vec4(0.28, 0.25, 0.27, 0.6), Vec4(0.75, 0.62, 0.58, 0) } },
}

local function CreateEmitter(world, kind, position)
    local emitter = CreateParticleEmitter(world, kind.count)
    emitter:SetPosition(position)
    emitter:SetMaterial(Materials.puff)
    emitter:SetEmissionFrequency(kind.interval)
    emitter:SetEmissionArea(kind.area, 0.1, kind.area)
    emitter:SetParticleVelocity(0, kind.rise, 0)
    emitter:SetParticleAcceleration(0.12, 0, 0.04) -- the breeze
    emitter:SetParticleTurbulence(kind.turbulence)
    emitter:SetParticleRadius(table.unpack(kind.radius))
    emitter:SetParticleColor(table.unpack(kind.color))
    return emitter
end

-- The unsteady light of a flame, at some height over its parent.
function Effects.CreateGlow(parent, height, range, brightness)
    local light = CreatePointLight(parent.world, range)
    light:SetParent(parent)
    light:SetPosition(0, height, 0)
    light:SetFalloff(LIGHTFALLOFF_LINEAR)
    light:SetColor(brightness, brightness * 0.5, brightness * 0.16)
    light:SetShadows(false)
    light:AddComponent(Flicker)
end

function Effects.CreateSmoke(world, position)
    return CreateEmitter(world, KINDS.smoke, position)
end

function Effects.CreateFire(world, position)
    local fire = CreateEmitter(world, KINDS.flames, position)
    CreateEmitter(world, KINDS.sparks, position):SetParent(fire)
    Effects.CreateGlow(fire, 0.5, 3.2, 2)
    fire:EmitSound(Sounds.crackle, 14, 1, 1, true)
    return fire
end

return Effects
