#include "Tests/Client/ClientFixture.h"

#include "Client/InstallPanel.h"
#include "Client/LoginPanel.h"
#include "Client/Settings.h"
#include "Client/SidePanel.h"
#include "Client/WebApi.h"
#include "Core/Thread.h"
#include "Files/Path.h"
#include "Files/Process.h"
#include "Files/System.h"
#include "GUI/Window.h"
#include "Platform/Desktop.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

using namespace Corvane;

namespace
{

// The variable STAND_IN must be set for the whole test run, since getenv gives null otherwise and
// no path can be made from that.
std::filesystem::path GetStandIn(const std::string& name)
{
    return std::filesystem::path(getenv("STAND_IN")) / name;
}

/// The arguments of a stand-in's calls since the last look, each with its first line only.
std::vector<std::string> TakeArguments(const std::string& program, const std::string& start)
{
    static std::map<std::string, std::streamoff> taken; // the log stays: a call may be writing to it
    std::vector<std::string> found;
    std::ifstream log(GetStandIn(program + ".log"));
    log.seekg(taken[program]);
    // A last line without its newline sets eof and ends the loop before the position moves on, so
    // a half-written line is read again in full by the next call. Lines that do not begin with
    // start, such as the further lines of a long text, are passed over but count as taken.
    for (std::string line; std::getline(log, line) && !log.eof(); taken[program] = log.tellg())
        if (!line.empty() && line.starts_with(start)) found.push_back(line.substr(start.size()));
    return found;
}

}

void MakeCertificate()
{
    // The key is written without a passphrase (-nodes), so a server can load it without asking.
    // The name is given as subjectAltName too, because TLS clients check the host against that.
    ASSERT_EQ(RunProgram({ u"openssl", u"req", u"-x509", u"-newkey", u"ec", u"-pkeyopt", u"ec_paramgen_curve:P-256",
                           u"-nodes", u"-subj", u"/CN=localhost", u"-addext", u"subjectAltName=DNS:localhost",
                           u"-keyout", u"key.pem", u"-out", u"certificate.pem" },
                         CreateBufferStream()),
              0);
}

ClientTest::ClientTest() : service(std::make_unique<WebService>(MakeContent()))
{
    ChangeDir(std::filesystem::temp_directory_path().string()); // an earlier test may have left its own
    // The service is already running here, as it is made in the initialiser list, so its address
    // is known. Processes from StartProcess inherit the variable.
    setenv("CORVANE_SITE", service->GetAddress().c_str(), 1);
    // On a slow machine the client's own time limits must not strike before the test's does. A
    // test that is about such a limit lowers it afterwards.
    Hub::ReplyPatience = Hub::ReplyLimit = Hub::PicturePatience = PATIENCE;
    DeleteDir(Hub::GetProductFolder(), true);
    std::filesystem::remove(GetStandIn("zenity.sh"));
    // The logs outlive a test, so both calls here skip what earlier ones have written.
    TakeBoxes();
    TakeOpened();
}

ClientTest::~ClientTest()
{
    // Stops the client while the service still exists, as members are destroyed after this body. A
    // derived fixture may have called Stop before; the pages are empty then, which Stop checks.
    Stop();
}

ServiceContent ClientTest::MakeContent()
{
    ServiceContent content;
    // The password holds a space, "+", "&" and a letter outside ASCII, which arrive wrong unless
    // the client encodes them for the request.
    content.accounts = { { .email = "ada@example.com",
                           .password = "pass word+&é",
                           .name = "Ada Byron",
                           .id = 7,
                           .group = 4,
                           .photo = "",
                           .profile = "https://example.com/profile/7" } };
    content.channels = { { "Stable", 1000, {} } };
    content.keepalive = false;
    return content;
}

void ClientTest::Start()
{
    ASSERT_EQ(Hub::StartClient(), std::nullopt);
    Until([] { return ActiveWindow() == Hub::MainWindow; });
}

void ClientTest::Stop()
{
    // A login thread may still be at work for its page, so it is awaited before the pages are
    // dropped.
    if (Hub::Pages.login && Hub::Pages.login->thread) Hub::Pages.login->thread->Wait();
    Hub::Pages = {};
    Hub::BackgroundPanel = Hub::ContentPanel = Hub::DialogBackdrop = nullptr;
    Hub::MainWindow = nullptr;
    // Events still in the queue belong to widgets that are gone, and the client of the next test
    // must not receive them.
    FlushEvents();
}

bool ClientTest::Until(const std::function<bool()>& condition)
{
    // The condition is asked first, so one that already holds returns without a turn of the
    // client. The limit is looked at between two turns only.
    const uint64_t end = Millisecs() + PATIENCE;
    while (!condition())
    {
        if (Millisecs() > end) return false;
        Hub::UpdateClient();
    }
    return true;
}

bool ClientTest::Await(const std::function<bool()>& condition)
{
    for (const uint64_t end = Millisecs() + PATIENCE; Millisecs() < end; Sleep(10))
        if (condition()) return true;
    return false;
}

// Runs the client until the queue is empty. Work that another thread has yet to report is not
// waited for; that takes Until.
void ClientTest::Settle()
{
    while (PeekEvent()) Hub::UpdateClient();
}

void ClientTest::Wait(int milliseconds)
{
    const uint64_t end = Millisecs() + milliseconds;
    // The client goes on running meanwhile. The time has to stay below PATIENCE, where Until gives
    // up.
    Until([end] { return Millisecs() >= end; });
}

iVec2 ClientTest::GetMiddle(const std::shared_ptr<Widget>& widget)
{
    // Half the size is added in the window's coordinates before the change to the screen's: a
    // widget at 100, 40 with a size of 60 by 20 gives 130, 50, to which the window's place is then
    // applied.
    return TransformCoord(widget->GetPosition(true) + widget->GetSize() / 2, Hub::MainWindow, nullptr);
}

void ClientTest::PointAt(const std::shared_ptr<Widget>& widget)
{
    const iVec2 point = GetMiddle(widget);
    Input::Move(point.x, point.y);
    Settle();
}

void ClientTest::Click(const std::shared_ptr<Widget>& widget, int button)
{
    PointAt(widget);
    Input::Click(button);
    Settle();
}

void ClientTest::Screenshot(const std::string& name)
{
    Wait(150); // fades and paints
    const iVec2 corner = Hub::MainWindow->GetPosition(true), size = Hub::MainWindow->GetSize();
    Input::Screenshot(name, { corner.x, corner.y, size.x, size.y });
}

bool ClientTest::SignIn(const std::u16string& email, const std::u16string& password)
{
    const auto login = Hub::Pages.login;
    login->emailfield->SetText(email);
    login->passwordfield->SetText(password);
    login->Login();
    // The request for the channels follows the login, so both threads must have ended before the
    // page can be used. A refused login also ends them, and then the content stays hidden and the
    // result is false.
    return Until([&] { return !login->thread && !Hub::Pages.install->versionsthread; }) &&
           !Hub::ContentPanel->GetHidden();
}

ClientTest::Lines ClientTest::TakeBoxes()
{
    return TakeArguments("zenity", "--text=");
}

ClientTest::Lines ClientTest::TakeOpened()
{
    return TakeArguments("xdg-open", "");
}

void ClientTest::AnswerBoxes(const std::string& code)
{
    // The answer holds for all later boxes of the test. The constructor removes the file, so the
    // next test starts with the usual one.
    std::ofstream(GetStandIn("zenity.sh")) << "exit " << code << "\n";
}

std::shared_ptr<Platform::ChildProcess> ClientTest::StartProcess(const Lines& environment, const Lines& arguments)
{
    // Going through "env" sets the variables for the child alone, as in: env A=1 program client.
    // This process keeps its own environment.
    Lines call = { "env" };
    call.insert(call.end(), environment.begin(), environment.end());
    call.push_back(Platform::GetProgramPath());
    call.insert(call.end(), arguments.begin(), arguments.end());
    // Waiting after the kill collects the child, so it is really gone once the last owner has let
    // go and no zombie stays behind.
    const auto kill = [](Platform::ChildProcess* process)
    {
        process->Kill();
        process->Wait();
        delete process;
    };
    return { Platform::ChildProcess::Start({ call, "" }, {}).release(), kill };
}
