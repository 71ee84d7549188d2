#include "Client/LoginPanel.h"

#include "Client/Client.h"
#include "Client/InstallPanel.h"
#include "Client/JsonMember.h"
#include "Client/Session.h"
#include "Client/Settings.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "Core/Thread.h"
#include "Core/Timer.h"
#include "Files/Dialogs.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "GUI/Interface.h"
#include "GUI/Widgets/Button.h"
#include "GUI/Widgets/Label.h"
#include "GUI/Widgets/TextField.h"
#include "GUI/Window.h"
#include "Graphics/Icon.h"
#include "Graphics/Pixmap.h"

#include <nlohmann/json.hpp>

namespace Hub
{

using nlohmann::json;

namespace
{

constexpr int FORM_WIDTH = 300, FIELD_WIDTH = 260;
constexpr int SPINNER_SIZE = 64;
constexpr float SPINNER_SCALE = 0.75f;

/// What the sign-in worker gets and what it brings back.
struct LoginInfo : public Object
{
    WString email;
    WString password;
    String token; // the stored one, else the worker asks for one
    WString error;
    json userinfo;
};

/// Signs in and gives what went wrong.
WString SignIn(LoginInfo& info)
{
    if (!IsSiteOnline()) return u"No Internet connection.";
    if (info.token.empty()) info.token = RequestAccessToken(info.email.Trim(), info.password.Trim(), "profile");
    info.password.Wipe();
    if (info.token.empty()) return u"Authentication failed.";
    info.userinfo = WebApiGet("/core/me", info.token);
    if (!info.userinfo.is_object()) return u"Failed to retrieve user info.";
    StartSession(info.token);
    return {};
}

std::shared_ptr<Object> LoginThread(std::shared_ptr<Object> extra)
{
    const auto info = std::static_pointer_cast<LoginInfo>(extra);
    info->error = SignIn(*info);
    return info;
}

/// Keeps who is signed in.
void StoreUser(const LoginInfo& info)
{
    const json* group = FindMember(info.userinfo, "primaryGroup");
    const auto store = [](const char* key, std::optional<int> number)
    { UserData[key] = number ? json(*number) : json(nullptr); };
    store("id", ReadInteger(info.userinfo, "id"));
    store("group", group ? ReadInteger(*group, "id") : std::nullopt);
    UserData["authenticationToken"] = static_cast<const std::string&>(info.token);
    SaveUserData();
}

}

void LoginPanel::BuildUI(int, int, int, int, const std::shared_ptr<Widget>& parent)
{
    BuildForm(parent);
    BuildOverlay(parent->GetInterface()->background);
    Listen(EVENT_WINDOWSIZE, MainWindow);
    Listen(EVENT_TIMERTICK, spinnertimer);
    for (const auto& widget : { emailfield, passwordfield, loginbutton, lostpasswordlink, createaccountlink })
        Listen(EVENT_WIDGETACTION, widget);
}

void LoginPanel::BuildForm(const std::shared_ptr<Widget>& parent)
{
    form = CreatePanel(0, 0, FORM_WIDTH, parent->ClientSize().y, parent);
    form->SetLayout(1, 0, 1, 1);
    const int center = form->ClientSize().x / 2, x = center - FIELD_WIDTH / 2;

    const auto addfield = [&](const WString& caption, int y, int style)
    {
        const auto field =
            CreateTextField(x, y, FIELD_WIDTH, 26, form, TEXTFIELD_DEFAULT | TEXTFIELD_ACTIONONCHANGE | style);
        CreateLabel(caption, x, y - 20, FIELD_WIDTH, 20, form);
        return field;
    };
    emailfield = addfield(u"Email address:", 120, 0);
    passwordfield = addfield(u"Password:", 184, TEXTFIELD_PASSWORD);
    lostpasswordlink = CreateLinkLabel(u"Lost password?", x, 228, FIELD_WIDTH, 26, form, LABEL_CENTER);
    createaccountlink = CreateLinkLabel(u"Create account", x, 260, FIELD_WIDTH, 26, form, LABEL_CENTER);
    loginbutton = CreateButton(u"Log in", center - 60, 300, 120, 32, form, BUTTON_OK);
    loginbutton->Disable();

    const auto logo = CreatePanel(center - 100, 12, 200, 96, form);
    logo->SetColor(0, 0, 0, 0);
    logo->SetPixmap(LoadClientPixmap(u"UI/Client/logo.png"), PIXMAP_CONTAIN, TEXTUREFILTER_LINEAR);
}

void LoginPanel::BuildOverlay(const std::shared_ptr<Widget>& root)
{
    overlay = CreatePanel(0, 0, root->size.x, root->size.y, root);
    overlay->SetColor(root->GetColor());
    overlay->SetIcon(LoadClientIcon(u"UI/Icons/Client/gearicon.svg"), PIXMAP_CENTER, 0.5f);
    overlay->SetLayout(1, 1, 1, 1);
    overlay->SetHidden(true);

    for (size_t i = 0; i < spinnericons.size(); ++i)
        spinnericons[i] = LoadClientIcon(u"UI/Icons/spinner/" + WString(i + 1) + u".svg");
    spinnertimer = CreateTimer(100);
    spinner = CreatePanel(0, 0, SPINNER_SIZE, SPINNER_SIZE, root);
    spinner->SetColor(0, 0, 0, 0);
    spinner->SetIcon(spinnericons[0], PIXMAP_CENTER, SPINNER_SCALE);
    spinner->SetHidden(true);
    PlaceSpinner();
}

void LoginPanel::PlaceSpinner()
{
    const iVec2 area = spinner->GetParent()->size, size = spinner->size;
    const int y = static_cast<int>(static_cast<float>(area.y) * 0.75f - static_cast<float>(size.y / 2));
    spinner->SetShape(iVec2((area.x - size.x) / 2, y), size);
}

void LoginPanel::TurnSpinner()
{
    if (spinner->GetHidden()) return;
    const uint64_t now = Millisecs(), last = std::exchange(lastspinnertick, now);
    if (last != 0 && now - last > 150) return; // after a stall it goes on where it was
    spinnerframe = (spinnerframe + 1) % static_cast<int>(spinnericons.size());
    spinner->SetIcon(spinnericons[spinnerframe], PIXMAP_CENTER, SPINNER_SCALE);
}

void LoginPanel::ShowProgress(bool show)
{
    overlay->SetHidden(!show);
    spinner->SetHidden(!show);
}

void LoginPanel::ActivateField()
{
    if (!emailfield->GetText().empty()) return passwordfield->Activate();
    emailfield->SelectText(0, 0);
    emailfield->Activate();
}

void LoginPanel::Login()
{
    const auto info = std::make_shared<LoginInfo>();
    info->email = emailfield->GetText();
    info->password = passwordfield->GetText();
    if (info->password.empty()) info->token = GetStoredToken(); // as at the start; it may be another account's
    thread = CreateThread(LoginThread, info);
    logintimer = CreateTimer(200);
    Listen(EVENT_TIMERTICK, logintimer);
    ShowProgress(true);
    form->SetHidden(true);
    BackgroundPanel->SetHidden(true);
}

void LoginPanel::FinishLogin()
{
    const auto info = std::static_pointer_cast<LoginInfo>(thread->GetResult());
    thread = nullptr;
    logintimer = nullptr;
    if (info->error.empty())
    {
        StoreUser(*info);
        Pages.side->UpdateProfile(info->userinfo);
        ShowSignedIn(true);
        Pages.install->RequestChannels();
    }
    else
    {
        Pages.side->UpdateProfile(nullptr);
        ClearSignIn();
        Notify(info->error, u"Connection Error", true);
        ShowSignedIn(false);
        ActivateField();
    }
    Pages.side->ProcessEvent(Event(EVENT_MOUSEDOWN, Pages.side->entries.front(), MOUSE_LEFT));
    ShowProgress(false);
}

bool LoginPanel::ProcessEvent(const Event& event)
{
    if (event.source == MainWindow && event.id == EVENT_WINDOWSIZE) PlaceSpinner();
    if (event.source == spinnertimer)
    {
        TurnSpinner();
        return false;
    }
    if (event.source == emailfield || event.source == passwordfield)
    {
        if (emailfield->GetText().empty() || passwordfield->GetText().empty())
            loginbutton->Disable();
        else
            loginbutton->Enable();
    }
    if (event.source == loginbutton)
    {
        if (thread) return false;
        Login();
    }
    if (logintimer && event.source == logintimer && thread->GetState() == Thread::FINISHED) FinishLogin();
    if (event.source == lostpasswordlink) OpenSitePage("/community/lostpassword/");
    if (event.source == createaccountlink) OpenSitePage("/community/register/");
    return true;
}

}
