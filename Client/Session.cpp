/*
 * Holds the client's session at the builds service and signs out when the service no longer
 * accepts it. StartSession makes a new id, StartSessionCheck asks about it on a worker, and
 * CollectSessionCheck takes the answer. SessionThread links the last two: while it is set no other
 * check starts, so the collector has to run regularly.
 */
#include "Client/Session.h"

#include "Client/Client.h"
#include "Client/InstallPanel.h"
#include "Client/JsonMember.h"
#include "Client/LoginPanel.h"
#include "Client/RunAside.h"
#include "Client/Settings.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "Core/Event.h"
#include "Files/Dialogs.h"
#include "Files/System.h"

#include <nlohmann/json.hpp>

namespace Hub
{

using nlohmann::json;

String SessionId;
std::shared_ptr<Thread> SessionThread;
uint64_t LastSessionCheck = 0;

namespace
{

constexpr uint64_t CHECK_INTERVAL = 3000; // milliseconds

/// One question whether the session is still the account's own.
struct CheckSessionIDInfo : public Object
{
    String token;
    String sessionid;
    bool success = false;
    bool received = false;
    json response;
};

// A reply without a boolean of this name gives an empty optional, which is not equal to true and
// so counts as a failure.
bool IsSuccess(const json& reply)
{
    return ReadBoolean(reply, "success") == true;
}

std::shared_ptr<Object> CheckSessionThread(std::shared_ptr<Object> extra)
{
    const auto info = std::static_pointer_cast<CheckSessionIDInfo>(extra);
    info->response =
        AskBuildsService("checksessionid", { { "authtoken", info->token }, { "sessionid", info->sessionid } });
    // Kept apart from success, so that a service that could not be reached does not sign the user
    // out.
    info->received = info->response.is_object();
    info->success = IsSuccess(info->response);
    return info;
}

}

bool StartSession(const String& token)
{
    SessionId = Uuid();
    return IsSuccess(AskBuildsService("startsession", { { "authtoken", token }, { "sessionid", SessionId } }));
}

bool StartSessionCheck(const Event&, std::shared_ptr<Object>)
{
    const uint64_t now = Millisecs();
    if (LastSessionCheck != 0 && now - LastSessionCheck < CHECK_INTERVAL) return false;
    // Set before the next test, so a call that finds a check running or nobody signed in also uses
    // up the interval.
    LastSessionCheck = now;
    if (SessionThread || GetStoredToken().empty()) return false;
    const auto info = std::make_shared<CheckSessionIDInfo>();
    // The worker gets copies, as the token and SessionId may change while it waits for the reply.
    info->token = GetStoredToken();
    info->sessionid = SessionId;
    SessionThread = CreateThread(CheckSessionThread, info);
    return false;
}

void CollectSessionCheck()
{
    if (!SessionThread || SessionThread->GetState() != Thread::FINISHED) return;
    const auto info = std::dynamic_pointer_cast<CheckSessionIDInfo>(SessionThread->GetResult());
    SessionThread = nullptr;
    if (!info || !info->received || info->success) return;
    // Without an id, the EndSession within Logout does not report a session that is already lost.
    SessionId.clear();
    Notify(u"Your account has been logged into from another computer. Ending session.", u"Error", true);
    ClearSignIn();
    Logout();
}

bool EndSession()
{
    const String token = GetStoredToken();
    if (token.empty() || SessionId.empty()) return false;
    // The exchange empties SessionId at once, so a second call returns false and reports nothing.
    const String session = std::exchange(SessionId, {}), duration = Millisecs() - StartTime;
    const Parameters parameters = { { "authtoken", token }, { "sessionid", session }, { "duration", duration } };
    RunAside([parameters] { return AskBuildsService("endsession", parameters); });
    return true;
}

void Logout()
{
    if (Pages.install->progresstimer)
        Pages.install->CancelJob(); // the page would go on telling of a download
    else
        Pages.install->CancelDownload();
    // Needs the stored token, so it must come before ClearToken.
    EndSession();
    if (!GetStoredToken().empty()) ClearToken();

    Pages.side->UpdateProfile(nullptr);
    Pages.login->passwordfield->SetText(u"");
    Pages.login->loginbutton->Disable();
    ShowSignedIn(false);
    Pages.login->ActivateField();
}

}
