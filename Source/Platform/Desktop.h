#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

/// What the desktop does for the program: boxes, folders of the user, opening things. Texts are UTF-8.
namespace Corvane::Platform
{

enum class BoxKind
{
    INFO,
    WARNING,
    QUESTION, // OK and Cancel
    DECISION, // Yes, No and Cancel
};

enum class BoxAnswer
{
    NONE, // nobody could be asked
    YES,  // or OK
    NO,
    CANCEL,
};

struct Box
{
    BoxKind kind = BoxKind::INFO;
    bool warning = false; // shows a question's warning form
    std::string title, text;
    std::uint64_t parent = 0; // window that the box belongs to
};

/// Called about fifty times a second while a box is open.
using IdleFunction = std::function<void()>;

BoxAnswer ShowBox(const Box& box, const IdleFunction& idle);

struct FileFilter
{
    std::string name;
    std::vector<std::string> patterns; // such as "*.png"
};

struct FileChooser
{
    enum Purpose
    {
        OPEN,
        SAVE,
        FOLDER,
    };

    Purpose purpose = OPEN;
    std::string title, path;         // a folder's path ends with a slash
    std::vector<FileFilter> filters; // the first one is selected
    std::uint64_t parent = 0;
};

/// The chosen path; nothing when cancelled.
std::optional<std::string> ChooseFile(const FileChooser& chooser, const IdleFunction& idle);

/// Opens a file, folder or web address with the program that the user has for it.
bool OpenWithDesktop(const std::string& pathoraddress);

/// Shows a file in the file manager, selected.
bool ShowInFolder(const std::string& path);

/// Opens the file manager's properties of a file.
bool ShowProperties(const std::string& path);

enum class UserFolder
{
    DESKTOP,
    DOCUMENTS,
    DATA, // of programs
};

std::string GetUserFolder(UserFolder kind);

std::string GetProgramPath(); ///< of the running program

/// Lets the standard output leave in pieces of 16 KB, or after half a second; on a terminal it leaves by lines. False
/// when it stays as it is.
bool BufferOutput();

std::uint64_t GetMemoryUsage(); ///< resident bytes of this process, 0 when unknown
bool HasNetwork();              ///< an interface other than loopback is up

}
