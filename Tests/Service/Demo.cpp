/*
 * Builds the content the web service offers for trying out the client: one account, two channels
 * and two add-ons. Each channel gets its file list from Build, which keeps small texts in memory,
 * packs two ZIP archives by way of a temporary file and adds the playground's files from disk. The
 * editor in it is a shell script that starts the playground with the given script runner.
 */
#include "WebService.h"

#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/Path.h"

#include <filesystem>

using namespace Corvane;

namespace
{

constexpr uint64_t MONDAY = 1766966400; // 29 December 2025

ServiceContent::Bytes Text(std::string text)
{
    return std::make_shared<const std::string>(std::move(text));
}

/// Packs texts into a ZIP archive.
ServiceContent::Bytes Archive(const std::vector<std::pair<const char16_t*, std::string>>& files)
{
    // The path is the same for each call, so calls must follow one another; a file left there
    // earlier is deleted first.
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
    // A ZIP archive ends with its directory, so it is read back only after Close. The bytes are in
    // memory before the file is deleted.
    const String bytes = LoadString(path);
    DeleteFile(path);
    return Text(bytes);
}

std::string EditorProgram(const std::string& version, const String& scriptrunner)
{
    // A single quote in the path ends the quoted text, adds an escaped quote and opens it again:
    // a'b becomes 'a'\''b'. The version is not treated this way and must not contain one.
    return "#!/bin/sh\n# The playground stands in for the editor.\nexec '" + scriptrunner.Replace("'", "'\\''") +
           "' \"$(dirname \"$0\")/Scripts/Main.lua\" 'Taldric 5 - " + version + "'\n";
}

void AddPlayground(ServiceContent::Channel& build, uint64_t time)
{
    const std::filesystem::path folder = std::string(AppDir().ToUtf8()) + "/Playground";
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    {
        // Playground/Main.lua becomes common/Scripts/Main.lua, the place where the editor script
        // looks for it, beside its own folder. A missing Playground folder makes the iterator
        // throw.
        const std::string name = "common/Scripts/" + entry.path().lexically_relative(folder).string();
        if (entry.is_regular_file()) build.files.push_back({ name, Text(LoadString(entry.path().string())), time });
    }
}

ServiceContent::Channel Build(const std::string& version, uint64_t time, const std::string& scriptrunner)
{
    // Both pictures of a build share these 4 MiB. At the demo's speed of 2 MiB a second, each
    // takes about two seconds to download.
    const auto picture = Text(std::string(4 << 20, 'p'));
    ServiceContent::Channel build{
        version,
        time,
        { { "common/Editor.exe", Text(EditorProgram(version, scriptrunner)), time },
          { "common/Templates/Blank.zip",
            Archive({ { u"Blank/Maps/start.map", "{}\n" }, { u"Blank/readme.txt", "An empty project.\n" } }), time },
          { "common/Assets.zip",
            Archive({ { u"Materials/Ground/gravel.mat", "{}\n" }, { u"Sounds/readme.txt", "Sounds go here.\n" } }),
            time },
          { "common/Materials/Ground/gravel.dds", picture, time },
          { "common/Materials/Ground/grass.dds", picture, time },
          { "common/Logs/editor.log", Text(""), time },
          { "linux/notes.txt", Text("Not for this client.\n"), time } }
    };
    AddPlayground(build, time);
    return build;
}

}

ServiceContent MakeDemoContent(const std::string& scriptrunner)
{
    ServiceContent content;
    // The token is not set here, so its default derives it from the email.
    content.accounts = { { .email = "ada@example.com",
                           .password = "demo",
                           .name = "Ada Byron",
                           .id = 7,
                           .group = 4,
                           .photo = "",
                           .profile = "https://example.com/profile/7" } };
    content.channels = { Build("Stable", MONDAY, scriptrunner), Build("Beta", MONDAY + 86400, scriptrunner) };
    content.speed = 2 << 20; // slow enough to see the progress, and to cancel
    // The last two numbers are updated and popular. They run against each other, so the forest
    // comes first by date and the bridge first by popularity.
    content.addons = { { 1, "Pine Forest", "Forty trees with wind.", "", "", 2, 1 },
                       { 2, "Stone Bridge", "A bridge in three lengths.", "", "", 1, 2 } };
    return content;
}
