#include "Client/DesktopHelpers.h"

#include "Client/JsonMember.h"
#include "Client/Settings.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Lookup.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "GUI/Window.h"
#include "Platform/Desktop.h"
#include "Platform/WindowSystem.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <array>
#include <filesystem>

namespace Hub
{

namespace
{

constexpr std::array ROOTS = { "HKEY_CLASSES_ROOT", "HKEY_CURRENT_CONFIG", "HKEY_CURRENT_USER", "HKEY_LOCAL_MACHINE",
                               "HKEY_USERS" };

bool SaveText(const WString& path, const String& text)
{
    return CreateStaticBuffer(const_cast<char*>(text.data()), text.size())->Save(path);
}

/// A text as a desktop entry's value.
String ToEntryValue(const String& text)
{
    return text.Replace("\\", "\\\\").Replace("\n", "\\n").Replace("\r", "\\r").Replace("\t", "\\t");
}

/// A path as the command of a desktop entry: quoted first, then written as a value.
String ToEntryCommand(const String& path)
{
    String quoted;
    for (const char character : path)
    {
        if (String("\"`$\\").find(character) != String::npos) quoted += '\\';
        quoted += character == '%' ? "%%" : std::string(1, character);
    }
    return ToEntryValue("\"" + quoted + "\"");
}

/// The key file holds an object whose keys are whole paths.
template<class T>
bool ReadRegistry(const WString& path, T& value, std::optional<T> (*get)(const nlohmann::json&, const char*))
{
    const String key = path.ToUtf8(), root = key.Left(std::max(0, key.Find("\\")));
    if (std::find(ROOTS.begin(), ROOTS.end(), root) == ROOTS.end()) return false;
    const auto found = get(LoadJson(GetProductFolder() + u"/registry.json"), key.c_str());
    if (found) value = *found;
    return found.has_value();
}

}

bool CreateShortcut(const WString& target, const WString& linkpath, const WString& description)
{
    const String program = Core::GetDiskPath(target);
    const WString link = RealPath(linkpath);
    String entry = "[Desktop Entry]\nType=Application\nName=" + ToEntryValue(StripAll(link).ToUtf8()) + "\n";
    if (!description.empty()) entry += "Comment=" + ToEntryValue(description.ToUtf8()) + "\n";
    entry += "Exec=" + ToEntryCommand(program) + "\nPath=" + ToEntryValue(ExtractDir(program)) + "\n";
    if (!SaveText(link, entry)) return false;
    using enum std::filesystem::perms;
    std::error_code error; // desktops start only what may be run
    std::filesystem::permissions(Core::GetDiskPath(link),
                                 owner_all | group_read | group_exec | others_read | others_exec, error);
    return !error;
}

WString GetShellFolderPath(int kind)
{
    if (kind != 0) return {};
    const WString folder = GetPath(PATH_PROGRAMDATA) + u"/applications";
    return CreateDir(folder, true) ? folder : WString();
}

bool SendToAppWindows(const std::shared_ptr<Window>&, const WString& title, const WString& exepath, int code,
                      const std::shared_ptr<Buffer>& data)
{
    const std::string program = Core::GetDiskPath(exepath);
    for (const Platform::Id window : Platform::FindWindows(title))
    {
        if (!Platform::IsVisible(window) || Platform::GetProgramOf(window) != program) continue;
        return Platform::SendData(window, code, std::as_bytes(std::span(data->Data(), data->GetSize())));
    }
    return false;
}

bool SetSystemEnvironmentVariable(const WString& name, const WString& value, bool overwrite, const WString& file)
{
    const String start = name.ToUtf8() + "=", line = start + value.ToUtf8();
    if (name.empty() || name.find(u'=') != WString::npos || line.find_first_of("\r\n") != String::npos) return false;
    std::vector<String> lines = LoadString(file).Split("\n");
    const auto old = std::find_if(lines.begin(), lines.end(), [&](const String& one) { return one.StartsWith(start); });
    if (old != lines.end() && !overwrite)
    {
        Print("keyL " + old->substr(start.size()));
        return true;
    }
    if (old != lines.end())
        *old = line;
    else
        lines.insert(lines.end() - lines.back().empty(), line);
    String text;
    for (const String& one : lines) text += one + "\n";
    while (text.ends_with("\n\n")) text.pop_back();
    if (!SaveText(file, text)) return false;
    Platform::AnnounceSetting("Environment");
    return true;
}

void SetDarkTitleBar(const std::shared_ptr<Window>& window)
{
    Platform::SetDarkFrame(window->GetHandle(), true);
}

bool EnableBlurBehind(const std::shared_ptr<Window>& window)
{
    return Platform::SetBlurBehind(window->GetHandle(), true);
}

bool ShowFileProperties(const WString& path, const std::shared_ptr<Window>&)
{
    return FileType(path, 0) != 0 && Platform::ShowProperties(Core::GetDiskPath(path));
}

bool ReadRegistryDword(const WString& path, uint32_t& value)
{
    uint64_t number = 0;
    if (!ReadRegistryQword(path, number) || number > UINT32_MAX) return false;
    value = static_cast<uint32_t>(number);
    return true;
}

bool ReadRegistryQword(const WString& path, uint64_t& value)
{
    return ReadRegistry(path, value, ReadUnsigned);
}

bool ReadRegistryString(const WString& path, WString& value)
{
    String text;
    const bool found = ReadRegistry(path, text, ReadText);
    if (found) value = text;
    return found;
}

}
