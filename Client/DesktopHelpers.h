#pragma once

#include "Core/WString.h"

namespace Corvane
{
class Buffer;
class Window;
}

/// What the client asks of the desktop.
namespace Hub
{

using namespace Corvane;

/// Writes a ".desktop" file that starts the target in the target's folder.
bool CreateShortcut(const WString& target, const WString& linkpath, const WString& description);

/// 0: the folder of the user's start menu. Any other kind gives an empty text.
WString GetShellFolderPath(int kind);

/// Sends bytes to the first visible window with this title whose process runs this program; waits for the receiver.
bool SendToAppWindows(const std::shared_ptr<Window>& sender, const WString& title, const WString& exepath, int code,
                      const std::shared_ptr<Buffer>& data);

/// Sets a variable for every user of the machine, which takes the right to do so, and tells the running programs.
bool SetSystemEnvironmentVariable(const WString& name, const WString& value, bool overwrite,
                                  const WString& file = u"/etc/environment");

void SetDarkTitleBar(const std::shared_ptr<Window>& window);
bool EnableBlurBehind(const std::shared_ptr<Window>& window); ///< false when the desktop cannot do it

/// Opens the file manager's properties of a file.
bool ShowFileProperties(const WString& path, const std::shared_ptr<Window>& owner = nullptr);

/// Values of the key file, as "HKEY_CURRENT_USER\Software\Corvane\Name". False, and the value untouched, when there is
/// none.
bool ReadRegistryDword(const WString& path, uint32_t& value);
bool ReadRegistryQword(const WString& path, uint64_t& value);
bool ReadRegistryString(const WString& path, WString& value);

}
