/*
 * Drives sign-in and sign-out through the client's real widgets, against a test service whose
 * accounts, sessions and faults a test changes with Edit(). Start() builds the pages, typed input
 * or SignIn() sets off the requests, and the outcome is read from the widgets, from UserData, from
 * the boxes shown and from the service's log. Requests run on threads, so a result is awaited with
 * Until() before it is checked. Taking the log or the boxes also empties them, which makes the
 * order of those calls part of each expectation.
 */
#include "Tests/Client/ClientFixture.h"

#include "Client/InstallPanel.h"
#include "Client/LoginPanel.h"
#include "Client/Session.h"
#include "Client/Settings.h"
#include "Client/SettingsPanel.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "GUI/Interface.h"
#include "GUI/KeyCode.h"
#include "Files/System.h"

#include <nlohmann/json.hpp>

using namespace Corvane;
using namespace Hub;
using testing::ElementsAre;
using testing::IsEmpty;

class SignInTest : public ClientTest
{
protected:
    // Both have to be visible: a form whose own flag is clear does not count while BackgroundPanel
    // is hidden.
    static bool IsFormShown() { return !Pages.login->form->GetHidden() && !BackgroundPanel->GetHidden(); }
    // Not the opposite of IsFormShown(): while the requests of a sign-in are under way, both are
    // false.
    static bool IsSignedIn() { return !Pages.side->container->GetHidden() && !ContentPanel->GetHidden(); }

    static std::shared_ptr<Widget> GetFocus() { return Pages.login->form->GetInterface()->GetFocus(); }
};

// The first start has no token and needs the form. The second finds the token that the first one
// kept, so its log has no "token" request and the form is not used.
TEST_F(SignInTest, TypedAccountIsKeptUntilTheNextStart)
{
    Start();
    const auto login = Pages.login;
    EXPECT_TRUE(IsFormShown());
    EXPECT_EQ(GetFocus(), login->emailfield);
    Screenshot("client-signin");

    // The blanks around the address must not keep the account from being found. The password has a
    // space, +, & and é because URL-encoded text has to escape them; a plain word would not show a
    // mistake there.
    Input::Type(u" ada@example.com ");
    Settle();
    EXPECT_TRUE(login->loginbutton->GetDisabled());
    Input::Key(KEY_TAB);
    Input::Type(u"pass word+&é");
    Settle();
    EXPECT_FALSE(login->loginbutton->GetDisabled());
    Input::Key(KEY_ENTER); // leaves the field
    Settle();
    EXPECT_FALSE(login->thread);
    Input::Key(KEY_ENTER); // presses the button
    ASSERT_TRUE(Until([&] { return login->thread != nullptr; }));
    EXPECT_FALSE(IsFormShown() || login->overlay->GetHidden() || login->spinner->GetHidden());
    ASSERT_TRUE(Until(IsSignedIn));
    EXPECT_TRUE(login->overlay->GetHidden() && login->spinner->GetHidden());
    // The list of versions is fetched on a thread of its own after sign-in. Without this wait
    // "getversions" could be missing from the log here and turn up in that of the second start.
    ASSERT_TRUE(Until([] { return !Pages.install->versionsthread; }));
    EXPECT_THAT(service->TakeLog(), ElementsAre("appinfo", "token", "core/me", "startsession", "getversions"));
    EXPECT_EQ(Pages.side->namelabel->GetText(), "Ada Byron");
    EXPECT_EQ(Pages.side->accountlabel->GetText(), "Admin account");
    EXPECT_EQ(UserData["id"], 7);
    EXPECT_EQ(UserData["group"], 4);
    Screenshot("client-signedin");

    Stop();
    Start();
    ASSERT_TRUE(Until([] { return IsSignedIn() && !Pages.install->versionsthread; }));
    EXPECT_THAT(service->TakeLog(), ElementsAre("appinfo", "core/me", "startsession", "getversions"));
    EXPECT_THAT(TakeBoxes(), IsEmpty());
}

TEST_F(SignInTest, FailureIsToldAndTheFormComesBack)
{
    // The "token" rows fail before there is a token. The "core/me" rows fail after one was
    // granted, so the empty stored token checked below means that it was dropped again. Some
    // bodies are valid JSON of the wrong shape, such as a number for the token or an array for the
    // user.
    const struct
    {
        const char* request;
        ServiceContent::Fault fault;
        const char* message;
    } cases[] = {
        { "token", { .status = 400, .body = R"({"error": "invalid_grant"})" }, "Authentication failed." },
        { "token", { .body = "<html>Down for maintenance</html>" }, "Authentication failed." },
        { "token", { .body = R"({"access_token": 5})" }, "Authentication failed." },
        { "core/me", { .status = 500, .body = "{\"id\": 7, \"na" }, "Failed to retrieve user info." },
        { "core/me", { .body = R"({"errorMessage": "INVALID_API_KEY", "id": 7})" }, "Failed to retrieve user info." },
        { "core/me", { .body = "[7]" }, "Failed to retrieve user info." },
        { "core/me", { .status = 503, .body = R"({"message": "Busy"})" }, "Failed to retrieve user info." },
    };
    Start();
    for (const auto& one : cases)
    {
        SCOPED_TRACE(one.request + std::string(" ") + one.fault.body);
        // The rows rely on a fault being gone once a request has met it: a "token" fault left
        // behind would end the later "core/me" rows with "Authentication failed."
        service->Edit([&](ServiceContent& content) { content.faults[one.request] = one.fault; });
        EXPECT_FALSE(SignIn());
        EXPECT_THAT(TakeBoxes(), ElementsAre(one.message));
        EXPECT_TRUE(IsFormShown() && Pages.login->overlay->GetHidden());
        // Unlike at the first start, the address is already filled in, so the password is what has
        // to be typed again.
        EXPECT_EQ(GetFocus(), Pages.login->passwordfield);
        EXPECT_EQ(GetStoredToken(), "");
    }
    EXPECT_FALSE(SignIn(u"ada@example.com", u"wrong"));
    EXPECT_THAT(TakeBoxes(), ElementsAre("Authentication failed."));
    service = nullptr; // nobody answers
    EXPECT_FALSE(SignIn());
    EXPECT_THAT(TakeBoxes(), ElementsAre("Authentication failed."));
}

/// A client that was started without a network has kept the token of who was there before.
TEST_F(SignInTest, WhatWasTypedCountsAndNotAStoredToken)
{
    // Bob is a copy of the first account with another address and name, so the name in the side
    // panel tells whose token was used.
    service->Edit(
        [](ServiceContent& content)
        {
            content.accounts.push_back(content.accounts.front());
            content.accounts.back().email = "bob@example.com";
            content.accounts.back().name = "Bob";
        });
    Start();
    const nlohmann::json kept = { { "authenticationToken", "token-of-bob@example.com" } };
    // Set after Start(), as the start itself would otherwise sign Bob in with it.
    UserData = kept;
    EXPECT_FALSE(SignIn(u"ada@example.com", u"wrong"));
    EXPECT_THAT(TakeBoxes(), ElementsAre("Authentication failed."));
    // The failed attempt has cleared the stored token, so it is put back for the attempt that
    // succeeds.
    UserData = kept;
    EXPECT_TRUE(SignIn());
    EXPECT_EQ(Pages.side->namelabel->GetText(), "Ada Byron");
}

TEST_F(SignInTest, StartSucceedsWithoutTheService)
{
    UserData = { { "authenticationToken", "token-of-ada@example.com" } };
    // Start() reads the token from the file, so it has to be saved there. With a token the "token"
    // request is skipped, which is why the box below speaks of user info and not of
    // authentication.
    ASSERT_TRUE(SaveUserData());
    service = nullptr;
    Start();
    ASSERT_TRUE(Until([] { return !Pages.login->thread; }));
    EXPECT_THAT(TakeBoxes(), ElementsAre("Failed to retrieve user info."));
    EXPECT_TRUE(IsFormShown());
}

/// However a service or a photo's host keeps a request: it fails, the window lives on, and one can try again.
TEST_F(SignInTest, NobodyIsKeptByASlowServer)
{
    const ServiceContent::Fault faults[] = { { .delay = 10000 }, { .endless = 10 }, { .endless = 200 << 20 } };
    MakeCertificate();
    // OpenSSL takes its trusted certificates from this variable, so the photo's host is accepted
    // with the certificate made above. It is set before Start() and removed at the end, because
    // the environment belongs to the whole process and would reach later tests.
    setenv("SSL_CERT_FILE", "certificate.pem", 1);
    WebService host(MakeContent(), 0, "certificate.pem", "key.pem");
    // Six characters are the length of "https:", so the photo's address starts with // and names
    // no scheme.
    service->Edit([&](ServiceContent& content)
                  { content.accounts[0].photo = host.GetAddress().substr(6) + "/photo.png"; });
    Start();
    ReplyLimit = PicturePatience = 500;
    for (const auto& fault : faults)
    {
        SCOPED_TRACE(fault.endless);
        host.Edit([&](ServiceContent& content) { content.faults["/photo.png"] = fault; });
        // Signing in must not wait for the photo: it succeeds while phototimer still runs, and the
        // default picture stays once the timer has given up.
        EXPECT_TRUE(SignIn());
        EXPECT_TRUE(Pages.side->phototimer) << "still on its way";
        EXPECT_TRUE(Until([] { return !Pages.side->phototimer; }));
        EXPECT_EQ(Pages.side->photo->GetPixmap(), LoadClientPixmap(u"Icons/defaultphoto.png"));
        Logout();
        for (const char* request : { "token", "core/me", "startsession", "getversions", "endsession" })
        {
            SCOPED_TRACE(request);
            service->Edit([&](ServiceContent& content) { content.faults[request] = fault; });
            // Without a token or the user's data there is no sign-in, and one box says so. The
            // other three requests may fail without a box, so isneeded also serves as the number
            // of boxes, 1 or 0.
            const bool isneeded = std::string_view("token core/me").find(request) != std::string_view::npos;
            EXPECT_EQ(SignIn(), !isneeded);
            EXPECT_THAT(TakeBoxes(), testing::SizeIs(isneeded));
            const uint64_t start = Millisecs();
            Logout();
            // Half the limit is 250 ms, so signing out cannot have waited for the reply to
            // "endsession", even when that is the request being held.
            EXPECT_LT(Millisecs() - start, ReplyLimit / 2);
        }
    }
    unsetenv("SSL_CERT_FILE");
}

TEST_F(SignInTest, SignOutEndsTheSession)
{
    Start();
    ASSERT_TRUE(SignIn());
    // Returns a copy, which stays as it is while the service goes on changing its own map.
    const auto getsessions = [&]
    {
        std::map<std::string, std::string> sessions;
        service->Edit([&](ServiceContent& content) { sessions = content.sessions; });
        return sessions;
    };
    EXPECT_EQ(getsessions().at("token-of-ada@example.com"), SessionId);
    // Drops the requests of the sign-in, so that the log at the end holds what signing out has
    // sent.
    service->TakeLog();
    Click(Pages.side->entries[3]);

    // Answer 1 declines and answer 0 confirms, so the question comes twice but the session ends
    // once.
    AnswerBoxes("1");
    Click(Pages.settings->signoutbutton);
    EXPECT_TRUE(IsSignedIn());
    AnswerBoxes("0");
    Click(Pages.settings->signoutbutton);
    EXPECT_THAT(TakeBoxes(), ElementsAre("Sign out of your account?", "Sign out of your account?"));
    EXPECT_TRUE(IsFormShown());
    // The form is back before the service needs to have heard of it, hence the wait.
    EXPECT_TRUE(Until([&] { return getsessions().empty(); }));
    EXPECT_FALSE(IsSignedIn());
    for (const auto& label : { Pages.side->namelabel, Pages.side->accountlabel }) EXPECT_EQ(label->GetText(), "");
    EXPECT_EQ(Pages.side->profileurl, u"") << "the next account may tell less of itself";
    EXPECT_EQ(Pages.login->passwordfield->GetText(), "");
    EXPECT_TRUE(Pages.login->loginbutton->GetDisabled());
    EXPECT_EQ(GetFocus(), Pages.login->passwordfield); // the address is still there

    // Already signed out, so this must send nothing: the log still has a single "endsession".
    Logout();
    EXPECT_THAT(service->TakeLog(), ElementsAre("endsession"));
    // Reads the file again, so the check covers what is on the disk and not just what is in
    // memory.
    ASSERT_TRUE(LoadUserData());
    EXPECT_EQ(GetStoredToken(), "");
}

TEST_F(SignInTest, SignInElsewhereEndsTheSession)
{
    Start();
    ASSERT_TRUE(SignIn());
    // Setting LastSessionCheck to 0 makes a check due at once. The second call comes while the
    // first is fresh and must not start another thread. A failed ASSERT leaves this lambda only,
    // and the test goes on after it.
    const auto check = [&]
    {
        LastSessionCheck = 0;
        StartSessionCheck(Event(), nullptr);
        ASSERT_TRUE(SessionThread);
        StartSessionCheck(Event(), nullptr); // too early
        ASSERT_TRUE(Until([] { return !SessionThread; }));
    };
    check();
    service->Edit([](ServiceContent& content)
                  { content.faults["checksessionid"] = { .status = 502, .body = "busy" }; });
    check();
    EXPECT_TRUE(IsSignedIn()); // no answer is no verdict
    EXPECT_THAT(TakeBoxes(), IsEmpty());
    // The service now holds another id than the client's SessionId, which is what a sign-in on a
    // second computer leads to.
    service->Edit([](ServiceContent& content) { content.sessions["token-of-ada@example.com"] = "another"; });
    check();
    EXPECT_THAT(TakeBoxes(), ElementsAre("Your account has been logged into from another computer. Ending session."));
    EXPECT_TRUE(IsFormShown());
}
