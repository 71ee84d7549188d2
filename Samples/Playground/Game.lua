-- The window, the level in it, and the loop.
--
--     local game = Game.Open("Playground")
--     repeat until not game:Step()

local Hud = require "Hud"
local Level = require "Level.Level"
local Player = require "Components.Player"
local SavedGame = require "SavedGame"
local Sky = require "Art.Sky"

local WIDTH, HEIGHT = 960, 540
local FRAME_LIMIT = 60

local Game = {}
Game.__index = Game

local function CreateView(world)
    local camera = CreateCamera(world)
    camera:SetFov(58)
    camera:SetRange(0.1, 500)
    camera:Listen()
    Sky.AddHaze(camera)
    return camera
end

function Game.Open(title)
    local self = setmetatable({}, Game)
    self.world = CreateWorld()
    self.level = Level.Build(self.world)
    self.camera = CreateView(self.world)

    self.window = CreateWindow(title, 0, 0, WIDTH, HEIGHT, GetDisplays()[1],
        WINDOW_TITLEBAR + WINDOW_CENTER + WINDOW_CLIENTCOORDS)
    self.framebuffer = CreateFramebuffer(self.window)
    self.hud = Hud.Create(self.camera, self.framebuffer:GetSize(), self.level.sun)

    self.player = self.level.player:AddComponent(Player, false)
    self.player.window, self.player.camera, self.player.ball = self.window, self.camera, self.level.ball
    self.player:Start()
    return self
end

function Game:Save()
    self.hud:Announce(SavedGame.Save(self.level.scene) and "Saved" or "The level could not be saved")
end

function Game:Load()
    if not SavedGame.Exists() then return self.hud:Announce("Nothing has been saved yet") end
    self.hud:Announce(SavedGame.Load(self.level.scene) and "Loaded" or "The level could not be loaded")
end

-- One round of the loop. False when the game is over.
function Game:Step()
    while PeekEvent() do
        local event = WaitEvent()
        if event.id == EVENT_QUIT then return false end
        if event.source == self.window and not self.hud:ProcessEvent(event) then self.player:HandleMouse(event) end
    end
    if self.window:Closed() or self.window:KeyHit(KEY_ESCAPE) then return false end
    if self.window:KeyHit(KEY_F5) then self:Save() end
    if self.window:KeyHit(KEY_F9) then self:Load() end

    self.world:Update()
    self.hud:Update(self.player:GetHint())
    self.world:Render(self.framebuffer, true, FRAME_LIMIT)
    return true
end

return Game
