-- A lit box that turns. Escape ends it.

local window = CreateWindow("Hello", 0, 0, 960, 540, GetDisplays()[1], WINDOW_TITLEBAR + WINDOW_CENTER)
local framebuffer = CreateFramebuffer(window)
local world = CreateWorld()
world:SetAmbientLight(0.1, 0.12, 0.18)

local camera = CreateCamera(world)
camera:SetClearColor(0.12, 0.15, 0.22)
camera:SetPosition(0, 0, -2.2)

local sun = CreateDirectionalLight(world)
sun:SetRotation(35, 35, 0)

local box = CreateBox(world)
box:SetColor(1, 0.35, 0.08)

while not window:Closed() and not window:KeyDown(KEY_ESCAPE) do
    box:Turn(0.4, 0.7, 0)
    world:Update()
    world:Render(framebuffer)
end
