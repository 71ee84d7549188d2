-- Keeps the state of a scene in a map file, also from one run to the next.
--
-- Reloading finds the entities by their UUIDs, and a level that a script builds gets new ones in every run. So the map
-- is told the new ones before it is read: they stand in the same order in a map of the scene as it is now.

local SavedGame = {}

local FOLDER = GetPath(PATH_PROGRAMDATA) .. "/Corvane"
local MAP = FOLDER .. "/playground.corvane"

-- Those in the text at the head of a map, and the offset of each.
local function FindUuids(map)
    local uuids, offsets = {}, {}
    for position, uuid in map:PeekString(0):gmatch('"uuid": "()(%x+%-%x+%-%x+%-%x+%-%x+)"') do
        table.insert(uuids, uuid)
        table.insert(offsets, position - 1)
    end
    return uuids, offsets
end

function SavedGame.Exists()
    return FileType(MAP) == 1
end

function SavedGame.Save(scene)
    CreateDir(FOLDER, true)
    return scene:Save(MAP)
end

-- False also for a file that is damaged, or that another level has saved.
function SavedGame.Load(scene)
    local saved, present = LoadBuffer(MAP), CreateBufferStream()
    if not saved or not scene:Save(present) then return false end

    local uuids = FindUuids(present.data)
    local old, offsets = FindUuids(saved)
    if #old ~= #uuids then return false end
    for i, uuid in ipairs(uuids) do
        if #old[i] ~= #uuid then return false end
        saved:PokeString(offsets[i], uuid)
    end
    return scene:Reload(CreateBufferStream(saved))
end

return SavedGame
