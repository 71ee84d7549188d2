-- The widgets on the camera: frame rate and switches in a corner, the keys at the bottom, and a line for news.

local FONTS, FONT = "/usr/share/fonts", "/truetype/dejavu/DejaVuSans.ttf"
local KEYS = "W A S D  walk     Drag  look     Shift  run     Space  jump     F  throw     F5  save     F9  load"
local MARGIN, ROW = 12, 24
local NEWS_TIME = 2000 -- milliseconds

local Hud = {}
Hud.__index = Hud

local function CreateShade(x, y, width, height, parent)
    local panel = CreatePanel(x, y, width, height, parent)
    panel:SetColor(0.08, 0.07, 0.1, 0.6)
    return panel
end

local function CreateText(text, x, y, width, parent, style)
    local label = CreateLabel(text, x, y, width, ROW, parent, style + LABEL_MIDDLE)
    label:SetColor(1, 0.96, 0.88, 1, WIDGETCOLOR_FOREGROUND)
    return label
end

-- The first font that loads and has this in its name.
local function FindFont(folder, part)
    for _, name in ipairs(LoadDir(folder)) do
        local path = folder .. "/" .. name
        local font
        if FileType(path) == 2 then
            font = FindFont(path, part)
        elseif (ExtractExt(name) == "ttf" or ExtractExt(name) == "otf") and name:find(part, 1, true) then
            font = LoadFont(path, LOAD_QUIET)
        end
        if font then return font end
    end
end

local function LoadAnyFont()
    local font = LoadFont(FONTS .. FONT, LOAD_QUIET) or FindFont(FONTS, "Sans-Regular") or FindFont(FONTS, "")
    if font then return font end
    Notify("There is no font below " .. FONTS .. ". Please install one, such as DejaVu.", "Playground", true)
    os.exit(false)
end

-- A line of text on a shade, in the middle of the window's width, so far above its lower edge.
local function CreateBanner(text, width, above, root)
    local size = root:ClientSize()
    local shade = CreateShade((size.x - width) // 2, size.y - above - ROW, width, ROW, root)
    shade:SetLayout(0, 0, 0, 1)
    return shade, CreateText(text, 0, 0, width, shade, LABEL_CENTER)
end

local function CreateSwitch(text, row, state, panel, apply)
    local switch = CreateButton(text, 10, 4 + row * ROW, 130, ROW, panel, BUTTON_CHECKBOX)
    switch:SetColor(1, 0.96, 0.88, 1, WIDGETCOLOR_FOREGROUND)
    switch:SetState(state)
    ListenEvent(EVENT_WIDGETACTION, switch, function(event)
        apply(Widget(event.source):GetState() == WIDGETSTATE_SELECTED)
        Widget(event.source):GetInterface():SetFocus(nil) -- or the space bar would work it again
    end)
    return switch
end

function Hud.Create(camera, size, sun)
    local self = setmetatable({ world = camera.world, newsend = 0 }, Hud)
    self.world:RecordStats(true)
    self.gui = CreateInterface(camera, LoadAnyFont(), size)
    local root = self.gui.background
    root:SetColor(0, 0, 0, 0)

    self.panel = CreateShade(MARGIN, MARGIN, 150, 3 * ROW + 10, root)
    self.panel:SetLayout(1, 0, 1, 0)
    self.rate = CreateText("", 10, 4, 130, self.panel, LABEL_LEFT)
    self.shadows = CreateSwitch("Shadows", 1, true, self.panel, function(on) sun:SetShadows(on) end)
    self.multisampling = CreateSwitch("Multisampling", 2, false, self.panel,
        function(on) camera:SetMsaa(on and 4 or 1) end)

    CreateBanner(KEYS, 630, MARGIN, root)
    self.banner, self.line = CreateBanner("", 230, 4 * ROW, root)
    return self
end

-- True for a press on the panel, which is no business of the game.
function Hud:ProcessEvent(event)
    self.gui:ProcessEvent(event)
    if event.id ~= EVENT_MOUSEDOWN then return false end
    local corner = self.panel.position + self.panel.size
    return event.position.x < corner.x and event.position.y < corner.y
end

function Hud:Announce(news)
    self.news, self.newsend = news, self.world:GetTime() + NEWS_TIME
end

-- The hint, if there is one, shows while there is no news.
function Hud:Update(hint)
    local text = self.world:GetTime() < self.newsend and self.news or hint
    self.line:SetText(text or "")
    self.banner:SetHidden(not text)
    local rate = self.world.renderstats.framerate
    self.rate:SetText(rate > 0 and string.format("%d frames a second", rate) or "Starting")
end

return Hud
