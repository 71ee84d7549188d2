-- Keeps the state of a scene in a map file, also from one run to the next.
--
-- Reloading finds the entities by their UUIDs, and a level that a script builds gets new ones in every run. So a list
-- of them lies beside the map, and the map is told the new ones before it is read.

local SavedGame = {}

local FOLDER = GetPath(PATH_PROGRAMDATA) .. "/Corvane"
local MAP, LIST = FOLDER .. "/playground.corvane", FOLDER .. "/playground.uuids"
local UUID = "%x+%-%x+%-%x+%-%x+%-%x+"

local function Read(path)
    local file <close> = io.open(path, "rb")
    return file and file:read("a")
end

local function Write(path, text)
    local file <close> = io.open(path, "wb")
    return file and file:write(text) and file:flush()
end

-- Of the entities and all below them, in the order in which they were built.
local function ListUuids(entities, uuids)
    for i = 1, #entities do
        table.insert(uuids, entities[i]:GetUuid())
        ListUuids(entities[i].kids, uuids)
    end
    return uuids
end

function SavedGame.Exists()
    return FileType(MAP) == 1
end

function SavedGame.Save(scene)
    CreateDir(FOLDER, true)
    return scene:Save(MAP) and Write(LIST, table.concat(ListUuids(scene.entities, {}), "\n"))
end

-- False also for a file that another level has saved.
function SavedGame.Load(scene)
    local map, list = Read(MAP), Read(LIST)
    if not map or not list then return false end

    local uuids, renamed, count = ListUuids(scene.entities, {}), {}, 0
    for old in list:gmatch(UUID) do
        count = count + 1
        renamed[old] = uuids[count]
    end
    if count ~= #uuids then return false end

    local document, data = map:match("^([^\0]*)(.*)$") -- binary data follow the text
    local copy = os.tmpname()
    local loaded = Write(copy, document:gsub(UUID, renamed) .. data) and scene:Reload(copy)
    os.remove(copy)
    return loaded
end

return SavedGame
