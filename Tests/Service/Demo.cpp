#include "WebService.h"

#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/Path.h"

#include <cstdlib>

using namespace Corvane;

namespace
{

constexpr uint64_t Monday = 1766966400; // 29 December 2025

ServiceContent::Bytes Text(std::string text)
{
    return std::make_shared<const std::string>(std::move(text));
}

/// Packs texts into a ZIP archive.
ServiceContent::Bytes Archive(const std::vector<std::pair<const char16_t*, std::string>>& files)
{
    const WString path = GetPath(PATH_PROGRAMDATA) + u"/demo-archive.zip";
    DeleteFile(path);
    const auto package = CreatePackage(path);
    for (const auto& [name, text] : files)
    {
        const auto buffer = CreateBuffer(text.size());
        buffer->Poke(0, text.data(), text.size());
        package->AddFile(name, buffer);
    }
    package->Close();
    const String bytes = LoadString(path);
    DeleteFile(path);
    return Text(bytes);
}

std::string EditorProgram(const String& scriptrunner)
{
    return "#!/bin/sh\n# Starts the editor's window.\nexec '" + scriptrunner.Replace("'", "'\\''") +
           "' \"$(dirname \"$0\")/Scripts/Editor.lua\"\n";
}

std::string EditorScript(const std::string& version)
{
    return "local window = CreateWindow(\"Taldric 5 - " + version +
           R"(", 0, 0, 640, 400, GetDisplays()[1], WINDOW_TITLEBAR + WINDOW_CENTER)
local ui = CreateInterface(window)
local size = ui.background:ClientSize()
CreateLabel("This is the )" +
           version + R"( build of the editor.", 0, 0, size.x, size.y - 60, ui.background, LABEL_CENTER + LABEL_MIDDLE)
local close = CreateButton("Close", size.x / 2 - 50, size.y - 60, 100, 30, ui.background)
while true do
    local event = WaitEvent()
    if event.id == EVENT_WINDOWCLOSE or event.id == EVENT_QUIT then break end
    if event.id == EVENT_WIDGETACTION and event.source == close then break end
end
)";
}

ServiceContent::Channel Build(const std::string& version, uint64_t time, const std::string& scriptrunner)
{
    const auto picture = Text(std::string(4 << 20, 'p'));
    return { version,
             time,
             { { "common/Editor.exe", Text(EditorProgram(scriptrunner)), time },
               { "common/Scripts/Editor.lua", Text(EditorScript(version)), time },
               { "common/Templates/Blank.zip",
                 Archive({ { u"Blank/Maps/start.map", "{}\n" }, { u"Blank/readme.txt", "An empty project.\n" } }),
                 time },
               { "common/Assets.zip",
                 Archive({ { u"Materials/Ground/gravel.mat", "{}\n" }, { u"Sounds/readme.txt", "Sounds go here.\n" } }),
                 time },
               { "common/Materials/Ground/gravel.dds", picture, time },
               { "common/Materials/Ground/grass.dds", picture, time },
               { "common/Logs/editor.log", Text(""), time },
               { "linux/notes.txt", Text("Not for this client.\n"), time } } };
}

}

ServiceContent MakeDemoContent(const std::string& scriptrunner)
{
    ServiceContent content;
    content.accounts = { { .email = "ada@example.com",
                           .password = "demo",
                           .name = "Ada Byron",
                           .id = 7,
                           .group = 4,
                           .photo = "",
                           .profile = "https://example.com/profile/7" } };
    content.channels = { Build("Stable", Monday, scriptrunner), Build("Beta", Monday + 86400, scriptrunner) };
    content.speed = 2 << 20; // slow enough to see the progress, and to cancel
    content.addons = { { 1, "Pine Forest", "Forty trees with wind.", "", "", 2, 1 },
                       { 2, "Stone Bridge", "A bridge in three lengths.", "", "", 1, 2 } };
    return content;
}
