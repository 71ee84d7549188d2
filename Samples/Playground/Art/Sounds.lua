-- The level's sounds, computed sample by sample.

local Between = require("Art.Noise").Between

local RATE = 22050

-- `GetSample(time)` is asked in order, and gives -1 to 1. The engine gets a WAV file in memory.
local function Record(seconds, GetSample)
    local count, stream = math.floor(seconds * RATE), CreateBufferStream()
    local header = string.pack("<c4I4c4 c4I4I2I2I4I4I2I2 c4I4", "RIFF", 36 + 2 * count, "WAVE",
        "fmt ", 16, 1, 1, RATE, 2 * RATE, 2, 16, "data", 2 * count)
    for i = 1, #header do stream:WriteByte(header:byte(i)) end
    for i = 0, count - 1 do
        stream:WriteShort(math.floor(math.max(-1, math.min(GetSample(i / RATE), 1)) * 32767) & 0xFFFF)
    end
    stream:Seek(0)
    return LoadSound(stream)
end

-- A low roar, and now and then a snap that dies at once.
local function Crackle()
    local roar, snap = 0, 0
    return Record(4, function()
        roar = roar * 0.985 + Between(-0.012, 0.012)
        snap = math.random() < 14 / RATE and math.random() ^ 3 or snap * 0.988
        return roar + snap * Between(-0.8, 0.8)
    end)
end

-- Hollow wood: a few tones that do not agree.
local function Knock()
    return Record(0.25, function(time)
        local turn = 2 * math.pi * time
        local tones = math.sin(turn * 130) + 0.6 * math.sin(turn * 217) + 0.3 * math.sin(turn * 411)
        return tones * math.exp(-time * 28) / 2
    end)
end

-- A hinge that sticks and slips, ever faster.
local function Creak()
    local length = 0.7
    return Record(length, function(time)
        local slip = (time * 45 + time * time * 50) % 1
        return math.sin(slip * 55) * math.exp(-slip * 6) * math.sin(time / length * math.pi) * 0.35
    end)
end

return { crackle = Crackle(), knock = Knock(), creak = Creak() }
