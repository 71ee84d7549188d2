-- A short tour of what scripts can do:  build/release/bin/CorvaneScript Samples/Tour.lua

Print("Values know their arithmetic")
local sun = Vec3(4, 3, 0)
Print("  distance ", false) Print(sun:Length())
Print("  direction ", false) Print(sun:Normalize())
Print("  from 350 to 20 degrees it turns by ", false) Print(DeltaAngle(350, 20))

Print("Text counts characters, not bytes")
Print("  \"Grüße\" has " .. Len("Grüße") .. " letters")

Print("Tables travel as JSON")
local settings = ParseTable('{ "volume": 0.5, "recent": ["start.map", "cave.map"] }')
Print("  The latest map is " .. settings.recent[1])

Print("Listeners hear what happens")
ListenEvent(EVENT_WINDOWSIZE, nil, function(event)
    Print("  Somebody asks for " .. event.size.x .. " x " .. event.size.y .. " pixels")
end)
EmitEvent(EVENT_WINDOWSIZE, nil, 0, 0, 0, 1280, 720)

local timer = CreateTimer(100)
if timer then -- there is one where there is a display
    Print("A timer ticks")
    repeat
        local event = WaitEvent()
        if event.source == timer then Print("  tick " .. event.data) end
    until event.source == timer and event.data == 3
end
