-- One of each class, made and dropped. The current folder is an empty one.

local function Write(name, content)
    local file = io.open(name, "wb")
    file:write(content)
    file:close()
    return name
end

local function WriteSound(name, bytes)
    return Write(name, string.pack("<c4I4c8I4I2I2I4I4I2I2c4s4", "RIFF", 36 + bytes, "WAVEfmt ", 16, 1, 1, 44100, 88200, 2, 16, "data", ("\0\16"):rep(bytes // 2)))
end

local display = GetDisplays()[1]
local window = CreateWindow("Garbage", 0, 0, 320, 240, display)
local framebuffer, world = CreateFramebuffer(window), CreateWorld()
local camera, picture, material = CreateCamera(world), CreatePixmap(512, 512), CreateMaterial()
local font = LoadFont("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf")
local gui, tick = CreateInterface(camera, font, iVec2(320, 240)), LoadSound(WriteSound("tick.wav", 1764))
local floor, box, terrain, navmesh = CreateBox(world, 20, 1, 20), CreateBox(world), CreateTerrain(world, 64), CreateNavMesh(world, 4, 1, 1)
floor:SetPosition(0, -0.5, 0)
box:SetMass(1)
terrain:SetPosition(0, -50, 0)
navmesh:Build()
camera:SetPosition(0, 2, -5)
CreateSphere(nil, 0.5, 64):Save("ball.mdl")
picture:Save("picture.png")
Write("icon.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><rect width="6" height="6"/></svg>')
local package = CreatePackage("package.zip")
package:AddFile("a", CreateBuffer(9))
package:Close()
local scene = CreateScene()
scene:AddEntity(box)
scene:Save("level.map")

makers = {
    Asset = function() LoadTexture("picture.png", LOAD_UNMANAGED) end,
    Box = function() CreateBox(world):SetMass(1) end,
    Brush = function() CreateBoxBrush(world) end,
    Buffer = function() CreateBuffer(1000000) end,
    Button = function() CreateButton("a", 0, 0, 9, 9, gui.background):SetParent(nil) end,
    Camera = function() CreateCamera(world):SetRenderTarget(CreateTextureBuffer(64, 64)) end,
    Capture = function() framebuffer:Capture() framebuffer:GetCaptures() end,
    Collider = function() CreateMeshCollider(CreateSphere(nil, 0.5, 32)) end,
    Component = function() CreatePivot(world):AddComponent({ name = "Spark", Update = function() end }) end,
    Copy = function() box:Instantiate(world) end,
    Decal = function() CreateDecal(world) end,
    Emitter = function() CreateParticleEmitter(world, 100) end,
    Font = function() LoadFont("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", LOAD_UNMANAGED) end,
    Framebuffer = function() CreateTextureBuffer(256, 256) end,
    Heard = function() box:EmitSound(tick) end,
    Icon = function() LoadIcon("icon.svg", LOAD_UNMANAGED) end,
    Interface = function() CreateInterface(camera, font, iVec2(320, 240)) end,
    Joint = function() CreateHingeJoint(Vec3(0), Vec3(0, 1, 0), nil, CreateBox(world)) end,
    Light = function() CreatePointLight(world) end,
    List = function() world:GetEntities() end,
    Map = function() LoadMap(world, "level.map") end,
    Material = function() CreateMaterial():SetTexture(CreateTexture(TEXTURE_2D, 256, 256)) end,
    Mesh = function() CreateSphere(nil, 0.5, 64) end,
    Model = function() LoadModel(world, "ball.mdl", LOAD_UNMANAGED) end,
    NavMesh = function() CreateNavMesh(world, 4, 1, 1):Build() end,
    NavAgent = function() CreateNavAgent(navmesh) end,
    OpenFile = function() OpenFile("tick.wav") end,
    Package = function() LoadPackage("package.zip", LOAD_UNMANAGED) end,
    Pixmap = function() CreatePixmap(512, 512) end,
    Probe = function() CreateProbe(world) end,
    Process = function() CreateProcess("true") end,
    ReadFile = function() ReadFile("tick.wav"):ReadByte() end,
    Scene = function() CreateScene():AddEntity(CreatePivot(world)) end,
    Sound = function() LoadSound("tick.wav", LOAD_UNMANAGED):Play() end,
    Speaker = function() CreateSpeaker(tick):Play() end,
    Sprite = function() CreateSprite(world, font, "Some text", 12) end,
    Sun = function() CreateDirectionalLight(world) end,
    Terrain = function() CreateTerrain(world, 64) end,
    Texture = function() CreateTexture(TEXTURE_2D, 512, 512, TEXTURE_RGBA, { picture }) end,
    Tile = function() CreateTile(camera, font, 12, "a") end,
    Timer = function() CreateTimer(1000) end,
    Tween = function() CreateTween(CreatePivot(world), 500, TWEEN_COLOR, Vec4(1)) end,
    Watcher = function() CreateFileSystemWatcher(CurrentDir()) end,
    TextArea = function() CreateTextArea(0, 0, 99, 99, gui.background):SetParent(nil) end,
    Window = function() CreateWindow("", 0, 0, 160, 120, display, WINDOW_HIDDEN) end,
    World = function() local own = CreateWorld() CreateBox(own) own:Update() end,
    WriteFile = function() WriteFile("written"):WriteByte(1) end,
}

--- Does one of them in each step. Gives the seconds that a step of the world took.
local steps = 0
function Litter(name, count)
    local time = 0
    for _ = 1, count do
        makers[name]()
        while PeekEvent() do WaitEvent() end
        local start = os.clock()
        world:Update()
        time = time + os.clock() - start
        steps = steps + 1
        if steps % 8 == 0 then world:Render(framebuffer, false) end
    end
    return time / count
end
