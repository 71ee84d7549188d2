-- Hills are sculpted, painted by slope and height, and holed; a ball rolls over them. Escape ends it.

local window = CreateWindow("Landscape", 0, 0, 960, 540, GetDisplays()[1])
local framebuffer = CreateFramebuffer(window)
local world = CreateWorld()
world:SetAmbientLight(0.15, 0.18, 0.22)

local camera = CreateCamera(world)
camera:SetClearColor(0.55, 0.7, 0.9)
camera:SetPosition(0, 45, -130)
camera:SetRotation(17, 0, 0)

local sun = CreateDirectionalLight(world)
sun:SetRotation(30, 60, 0)

local size = 512
local terrain = CreateTerrain(world, size)
terrain:SetShadows(true)
for y = 0, size - 1 do
    for x = 0, size - 1 do
        local peak = 55 * math.exp(-((x - 270) ^ 2 + (y - 280) ^ 2) / 3500)
        local hills = 8 * math.sin(x / 31) * math.cos(y / 37)
        local ridges = math.sin(x / 6 + 2 * math.sin(y / 9)) * math.cos(y / 7) * (0.4 + peak / 16)
        terrain:SetHeight(x, y, peak + hills + ridges)
    end
end

local function AddLayer(r, g, b)
    local material = CreateMaterial()
    material:SetColor(r, g, b, 1)
    return terrain:AddLayer(material)
end

local grass, rock, snow = AddLayer(0.16, 0.3, 0.07), AddLayer(0.25, 0.22, 0.2), AddLayer(0.9, 0.9, 0.95)
terrain:SetLayerSlopeConstraints(rock, 33, 90, 10)
terrain:SetLayerHeightConstraints(snow, 42, 1000, 8)
for _, layer in ipairs({ grass, rock, snow }) do terrain:Fill(layer) end

for y = 185, 192 do
    for x = 225, 232 do terrain:SetTileHidden(x, y, true) end
end

local ball = CreateSphere(world, 2)
ball:SetColor(0.9, 0.2, 0.1)
ball:SetPosition(10, terrain:GetElevation(10, 0, -30) + 5, -30)
ball:SetMass(1)

while not window:Closed() and not window:KeyDown(KEY_ESCAPE) do
    world:Update()
    world:Render(framebuffer)
end
