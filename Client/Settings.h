#pragma once

#include "Core/WString.h"

#include <nlohmann/json_fwd.hpp>

/// What the client keeps between runs. Both documents belong to the main thread: workers get copies of values.
namespace Hub
{

using namespace Corvane;

/// The user's choices and what is installed, an object or null:
/// - installChannel, lastUpdateTime, editorInstallPath: of the installed build
/// - addshortcut, analyticsEnabled, manualRunScripts: the boxes of the settings page
extern nlohmann::json ClientSettings;

/// Of the signed-in user: authenticationToken, id and group. On disk it is sealed.
extern nlohmann::json UserData;

WString GetProductFolder(); ///< what the client keeps lies in it; no slash at the end

/// Creates a folder, with its parents, and closes it to everybody but the user.
bool CreatePrivateDir(const WString& path);

bool LoadClientSettings();  ///< a file that is missing or no object leaves null
void MergeClientSettings(); ///< takes in what another client has written; what was changed here stays
bool SaveClientSettings();  ///< writes only what was changed here

/// Sets members, whatever another client has written meanwhile, and saves. Null removes one.
bool ChangeClientSettings(const nlohmann::json& changes);

bool LoadUserData();
bool SaveUserData();
bool ClearSignIn(); ///< forgets the user, also on disk unless another client has signed in there since
bool ClearToken();  ///< signs the user out, also on disk unless another account has signed in there since

String GetStoredToken(); ///< empty when nobody is signed in

}
