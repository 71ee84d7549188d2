-- What the drawn calls work on. The test has set `world`, `camera`, `terrain`, `meshlayer` and `focus`,
-- and the current folder is an empty one. No text here is a path that leads out of it.

numbers = { 0, 0, 1, 1, 1, 1, 2, 2, 3, 4, 5, 8, 16, 32, 0.5, 0.25, 1.5, -1, -2.5 }
oddnumbers = { 0, -1, -1000, 100000, 2 ^ 31, 2 ^ 31 - 1, -2 ^ 31, math.maxinteger, 0 / 0, 0 / 0, 1 / 0, -1 / 0, 1e30, -3e38, 1e-30 }

function MakeMatrix(x, y, z, a, b, c, shear)
    return Mat4(Vec4(a, shear, 0, 0), Vec4(0, b, 0, 0), Vec4(0, 0, c, 0), Vec4(x, y, z, 1))
end

function DescribeValue(value)
    local parts = {}
    for _, key in ipairs { "x", "y", "z", "w", "d" } do parts[#parts + 1] = value[key] end
    return "(" .. table.concat(parts, ", ") .. ")"
end

local function Write(name, content)
    local file = io.open(name, "wb")
    file:write(content)
    file:close()
    return name
end

local function Join(...)
    local all = {}
    for _, list in ipairs { ... } do table.move(list, 1, #list, #all + 1, all) end
    return all
end

-- Files

local function WriteSound(name)
    local data = string.rep("\0\16\0\240", 2000)
    return Write(name, string.pack("<c4I4c8I4I2I2I4I4I2I2c4s4", "RIFF", 36 + #data, "WAVEfmt ", 16, 1, 1, 44100, 88200, 2, 16, "data", data))
end

--- A triangle on two bones, one of which walks.
local function WriteFigure(name)
    Write("figure.bin", string.pack("<" .. ("f"):rep(9), 0, 0, 0, 0, 1, 0, 1, 0, 0) .. "\0\0\0\0\1\0\0\0\1\0\0\0"
        .. string.pack("<ffff", 1, 0, 0, 0):rep(3) .. string.pack("<" .. ("f"):rep(8), 0, 0.2, 0, 0, 0, 0, 1, 0))
    return Write(name, [[{ "asset": { "version": "2.0" }, "scene": 0, "scenes": [ { "nodes": [0, 1] } ],
        "nodes": [ { "mesh": 0, "skin": 0 }, { "name": "Hip", "children": [2] }, { "name": "Arm" } ],
        "skins": [ { "joints": [1, 2] } ],
        "meshes": [ { "primitives": [ { "attributes": { "POSITION": 0, "JOINTS_0": 1, "WEIGHTS_0": 2 } } ] } ],
        "animations": [ { "name": "Walk", "samplers": [ { "input": 3, "output": 4 } ],
                          "channels": [ { "sampler": 0, "target": { "node": 2, "path": "translation" } } ] } ],
        "buffers": [ { "uri": "figure.bin", "byteLength": 128 } ], "bufferViews": [ { "buffer": 0, "byteLength": 128 } ],
        "accessors": [ { "bufferView": 0, "componentType": 5126, "count": 3, "type": "VEC3" },
            { "bufferView": 0, "byteOffset": 36, "componentType": 5121, "count": 3, "type": "VEC4" },
            { "bufferView": 0, "byteOffset": 48, "componentType": 5126, "count": 3, "type": "VEC4" },
            { "bufferView": 0, "byteOffset": 96, "componentType": 5126, "count": 2, "type": "SCALAR" },
            { "bufferView": 0, "byteOffset": 104, "componentType": 5126, "count": 2, "type": "VEC3" } ] }]])
end

-- Assets

local pixmap, compressed = CreatePixmap(16, 16), CreatePixmap(8, 8, TEXTURE_BC1)
local texture = CreateTexture(TEXTURE_2D, 16, 16, TEXTURE_RGBA, pixmap:BuildMipchain(), 1, TEXTURE_MIPMAPS)
local cubemap = CreateTexture(TEXTURE_CUBE, 4, 4, TEXTURE_RGBA, {}, 6)
local material, plain = CreateMaterial(), CreateMaterial()
material:SetTexture(texture)
local target = CreateTextureBuffer(16, 16)
local fontfile = Write("font.ttf", io.open("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf", "rb"):read("a"))
local font, sound = LoadFont(fontfile), LoadSound(WriteSound("sound.wav"))
local icon = LoadIcon(Write("icon.svg", '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><rect width="6" height="6"/></svg>'))
local family, effect = LoadShaderFamily("Shaders/Unlit.fam"), LoadPostEffect("Effects/Refraction.fx")
local package = CreatePackage("package.zip")
package:AddFile("a", CreateBuffer(9))
local stream = CreateBufferStream()
stream:WriteLine("some text")
local assets = {
    pixmap, compressed, CreatePixmap(17, 17, TEXTURE_RGBA16), texture, cubemap, material, plain, target, font, sound, icon,
    family, effect, package, stream, WriteFile("written"), CreateBuffer(64), CreateStreamBuffer(stream), ParseTable('{"a":[1,2]}'),
}

-- Entities

local function At(entity, x, y, z)
    entity:SetPosition(x, y, z)
    return entity
end

local function Heavy(entity)
    entity:SetMass(1)
    return entity
end

camera:SetPosition(0, 3, -6)
camera:Point(0, 0, 0)
terrain:SetPosition(0, -1, 0)
terrain:Fill(terrain:AddLayer(material))
terrain:AddLayer(plain)
meshlayer:AddVariation(CreateBox(nil))
meshlayer:Fill()

local floor, box, ball = At(CreateBox(world, 12, 1, 12), 0, -0.5, 0), At(CreateBox(world), 0, 0.5, 0), At(CreateSphere(world, 0.5, 4), 0, 2, 0)
local figure, player, kid = LoadModel(world, WriteFigure("figure.gltf")), At(CreatePivot(world), 2, 0, 0), CreateCone(world, 0.5, 1, 4)
floor:SetNavObstacle(true)
box:SetMaterial(material)
box.name = "a"
box:AddTag("a")
kid:SetParent(box)
figure:Animate("Walk")
player:SetPhysicsMode(PHYSICS_PLAYER)

local other = CreateWorld()
local stranger, orphan = Heavy(CreateBox(other)), Heavy(CreateBox(CreateWorld()))
local orphans = { CreateCamera(CreateWorld()), CreatePointLight(CreateWorld()), CreateBoxBrush(CreateWorld()), CreateParticleEmitter(CreateWorld(), 4), CreateNavMesh(CreateWorld(), 4, 1, 1) }
collectgarbage() -- their worlds are gone

local watcher = CreateCamera(world)
watcher:SetRenderTarget(target)
local groups = {
    bodies = { floor, Heavy(box), Heavy(ball), Heavy(player), stranger, orphan },
    models = { box, kid, figure, CreateModel(world), CreateBox(nil), orphan },
    brushes = { At(CreateBoxBrush(world), -2, 0.5, 0), At(CreateBoxBrush(world, 2), -2, 1, 1), CreateBrush(world), CreateBoxBrush(nil) },
    cameras = { camera, watcher },
    terrains = { terrain },
    kinds = {
        CreateDirectionalLight(world), At(CreatePointLight(world), 1, 2, 0), At(CreateSpotLight(world), 0, 1, -3), CreateBoxLight(world),
        CreateProbe(world), CreateDecal(world), CreateSprite(world, 1, 1), CreateSprite(world, font, "a", 12), CreateParticleEmitter(world, 8),
    },
}
for _, entity in ipairs(groups.kinds) do
    if Light(entity) then Light(entity):SetShadowmapSize(32) end
end
groups.all = Join(groups.bodies, groups.models, groups.brushes, groups.cameras, groups.terrains, groups.kinds)

local navmesh = CreateNavMesh(world, 4, 1, 1)
navmesh:Build()
local agent = CreateNavAgent(navmesh)
figure:Attach(agent)
agent:Navigate(3, 0, 3)

local scene = CreateScene()
for _, entity in ipairs { box, figure, groups.brushes[1], groups.kinds[2] } do scene:AddEntity(entity) end

-- Callbacks: some pull the ground from under their caller

functions = {
    function() return true end,
    function() return true end,
    function() end,
    function() error("on purpose") end,
    function() collectgarbage() return true end,
    function() kid:SetParent(kid:GetParent() == nil and box or nil) box:ClearComponents() return true end,
    function() Heavy(CreateBox(world)) ball:SetHidden(not ball:GetHidden()) return true end,
}
local component = { name = "a", health = 1, Start = functions[1], Update = functions[6], Collide = functions[7] }

local framebuffer = CreateFramebuffer(CreateWindow("Frames", 200, 0, 64, 48, GetDisplays()[1], 0)) -- not the one that the test watches
local mesh = box:GetMesh(1)
local colliders = { CreateBoxCollider(1, 1, 1), CreateSphereCollider(1), CreateMeshCollider(mesh), CreateConvexHullCollider(mesh) }
local up, origin = Vec3(0, 1, 0), Vec3(0)
local parts = {
    world, world, other, framebuffer, meshlayer, navmesh, agent, scene, mesh, figure:GetMesh(1), CreateMesh(), box.lods, figure.base,
    figure.skeleton, figure.skeleton.root, figure.skeleton:FindBone("Arm"), groups.brushes[3]:AddFace(plain), groups.kinds[9].particles,
    CreateHingeJoint(origin, up, box, ball), CreateSliderJoint(origin, up, nil, ball), CreateKinematicJoint(origin, box),
    CreateBallAndSocketJoint(origin, nil, stranger), ball:AddComponent(component), CreateTween(kid, 500, 1, up),
    box:EmitSound(sound), CreateSpeaker(sound), CreateTile(camera, 8, 8), CreateTile(camera, font, 12, "a"), CreateTimer(1000),
    world:Pick(Vec3(-2, 9, 0), Vec3(-2, -9, 0), 0, true), Event(EVENT_MOUSEDOWN, nil, 1), GetDisplays(), GetGamePads(),
}

-- Widgets, in a window and on a camera

local window = CreateWindow("Props", 100, 0, 64, 64, GetDisplays()[1], 0)
local interfaces = { CreateInterface(window), CreateInterface(camera, font, iVec2(64, 48)) }
local widgets = {}
for _, interface in ipairs(interfaces) do
    local root = interface.background
    root:SetColor(0, 0, 0, 0)
    widgets = Join(widgets, { root, CreateButton("a", 0, 0, 9, 9, root), CreateLabel("a", 0, 0, 9, 9, root), CreateMenu("a", root) })
    for _, Create in ipairs { CreateComboBox, CreateListBox, CreatePanel, CreateProgressBar, CreateSlider, CreateTabber, CreateTextArea, CreateTextField, CreateTreeView } do
        widgets[#widgets + 1] = Create(0, 0, 20, 12, root)
        widgets[#widgets]:AddItem("a")
    end
end

-- What `new` makes is whole in no way

local blanks, classes = {}, {}
for name, class in pairs(_G) do
    if type(class) == "table" and getmetatable(class) == getmetatable(ObjectClass) and class.new then classes[#classes + 1] = name end
end
table.sort(classes)
for _, name in ipairs(classes) do blanks[#blanks + 1] = _G[name].new() end

props = Join(assets, assets, parts, parts, groups.all, groups.all, orphans, colliders, widgets, interfaces, interfaces, { window, window }, blanks)

local circle = {}
circle[1], circle.self = circle, circle
tables = {
    {}, { 1, 2, 3 }, { 0, -1, 2 ^ 31 }, { "a", false }, circle, component, colliders, { pixmap }, { pixmap, compressed }, { Mat4(), Mat4(0) },
    { origin, up, Vec3(1, 0, 0), Vec3(0, 0, 1) }, { origin, origin, Vec3(0 / 0), Vec3(1 / 0) }, groups.bodies,
    { VertexClass.new(), VertexClass.new(), VertexClass.new() },
}

pixmap:Save("picture.png")
pixmap:Save("picture.dds")
material:Save("material.mat")
box:Save("model.mdl")
scene:Save("level.map")
Write("table.json", '{ "a": 1 }')
Write("heights.r16", ("\0\1"):rep(64 * 64))
Write("component.lua", "component = { name = 'component' } RegisterComponent('component', component) return component")
texts = { "", "", "a", "a", "Arm", "Walk", ".", "a/b", "%s%n", "\xff\xc0", "a\0b", "ä€😀\n\t", ("long "):rep(900), "picture.png", "table.json", "level.map" }

--- What the parameters' types do not tell, by the names of calls.
local likely = {
    { "^EntityClass", groups[focus] },
    { "^Create", { world, world, world, other } },
    { "^Load", { world, other } },
    { "^Create.*Joint", groups.bodies },
    { "^CreateTerrain", { 64 } },
    { "^CreateTween", groups.all },
    { "^CreateSpeaker", { sound } },
    { "^CreateInterface", { camera, font, window } },
    { "^Transform", groups.all },
    { "SetParent", Join(groups.all, widgets) },
    { "Material", { material, plain, "material.mat" } },
    { "AddFace", { material } },
    { "Slice", groups.brushes },
    { "SetCollider", colliders },
    { "Collider", { "shape.phy" } },
    { "SetSkeleton", { figure.skeleton } },
    { "SetTexture$", { texture, cubemap } },
    { "Attachment", { texture, cubemap, target:GetDepthAttachment() } },
    { "EnvironmentMap", { texture, cubemap } },
    { "ShaderFamily", { family, "Shaders/PBR.fam" } },
    { "PostEffect", { "Effects/Refraction.fx" } },
    { "Render", { framebuffer, target } },
    { "World:Update", { 60, 240 } },
    { "Pixmap", { pixmap, "picture.png", "picture.dds", TEXTURE_RGBA, TEXTURE_BC1, TEXTURE_RGBA16, TEXTURE_R16 } },
    { "eTexture$", { "picture.dds", TEXTURE_RGBA, TEXTURE_BC1 } },
    { "LoadTexture", { "picture.png", "picture.dds" } },
    { "LoadSprite", { "picture.png", "material.mat" } },
    { "Icon", { icon, "icon.svg" } },
    { "Font", { fontfile } },
    { "Sound", { "sound.wav" } },
    { "Package", { "package.zip", "a" } },
    { "Model", { "figure.gltf", "model.mdl", "saved.glb", "saved.obj", "Walk" } },
    { "Asset", { "picture.png", "material.mat", "saved.mdl", "saved.phy" } },
    { "Component", { component, "a", "component.lua" } },
    { "Heightmap", { "heights.r16", "picture.png" } },
    { "Scene", { "level.map" } },
    { "LoadMap", { "level.map" } },
    { "LoadPrefab", { "level.map" } },
    { "Event", Join(widgets, { EVENT_MOUSEDOWN, EVENT_MOUSEUP, EVENT_MOUSEMOVE, EVENT_KEYDOWN, EVENT_KEYCHAR, EVENT_MOUSEWHEEL, EVENT_WIDGETACTION }) },
    { "Node", widgets },
    { "SetFocus", widgets },
}
for _, kind in ipairs { "Button", "Label", "Menu", "ComboBox", "ListBox", "Panel", "ProgressBar", "Slider", "Tabber", "Text[AF]", "TreeView" } do
    table.insert(likely, { "^Create" .. kind, widgets })
end

local known = {}
function Likely(name)
    if not known[name] then
        known[name] = {}
        for _, entry in ipairs(likely) do
            if name:find(entry[1]) then known[name] = Join(known[name], entry[2]) end
        end
    end
    return known[name]
end

function UpdateWorlds()
    while PeekEvent() do interfaces[2]:ProcessEvent(WaitEvent()) end
    world:Update(240)
    other:Update(240)
    collectgarbage("step")
end
