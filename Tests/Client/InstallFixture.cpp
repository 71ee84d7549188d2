/*
 * Gives the install tests an empty folder, a service whose channel they can fill, and ways to
 * press the page's buttons and read what became of the folder. Constructing the fixture makes the
 * folder and changes into it; SetBuild and SetFault then prepare the service, OpenPage signs in,
 * and Press waits for the job and returns its message boxes. HoldArchives and OrdinaryRights
 * change the surroundings of an install, so that a test can stop it half-way or have it meet
 * missing rights.
 */
#include "Tests/Client/InstallFixture.h"

#include "Client/DesktopHelpers.h"
#include "Client/InstallRecord.h"
#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Process.h"
#include "Files/System.h"

#include <nlohmann/json.hpp>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include <linux/capability.h>
#include <sys/syscall.h>
#include <unistd.h>

using namespace Corvane;
namespace fs = std::filesystem;

// Creates the folders above the file as needed. The stream is a temporary, so the file is closed
// and complete when this returns.
static void Write(const fs::path& path, const std::string& text)
{
    fs::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

InstallTest::InstallTest() : folder(fs::temp_directory_path() / "the program's folder")
{
    fs::remove_all(folder);
    fs::create_directories(folder);
    ChangeDir(folder);
    // Shortcuts lie outside the install folder and survive it, so those of an earlier test are
    // deleted separately.
    for (const WString& place : { GetPath(PATH_DESKTOP), Hub::GetShellFolderPath(0) })
        DeleteFile(place + u"/Taldric 5.desktop");
    Hub::InstallPanel::retrypause = 10;
}

InstallTest::~InstallTest()
{
    // Held archives are released first, as a script may still be waiting in the loop that
    // HoldArchives has written. The folder is left last, so the process does not stay in it.
    ReleaseArchives();
    setenv("PATH", searchpath.c_str(), 1);
    Stop();
    ChangeDir(u"/");
}

ServiceContent::Bytes InstallTest::Text(std::string text)
{
    return std::make_shared<const std::string>(std::move(text));
}

ServiceContent::Bytes InstallTest::Archive(const Tree& files)
{
    const fs::path source = fs::temp_directory_path() / "archive", archive = source.string() + ".zip";
    // Files of an earlier archive would otherwise still lie in the folder. The format follows from
    // the name's ending, which is what -a asks for.
    fs::remove_all(source);
    std::vector<WString> call{ u"bsdtar", u"-C", source.string(), u"-a", u"-cf", archive.string() };
    for (const auto& [name, text] : files)
    {
        Write(source / name, text);
        call.push_back(name);
    }
    EXPECT_EQ(RunProgram(call), 0);
    return Text(LoadString(archive.string()));
}

void InstallTest::SetBuild(uint64_t time, std::vector<File> files, const std::string& channel)
{
    service->Edit(
        [&](ServiceContent& content)
        {
            // A channel of the same name is replaced and the others stay. The new one goes to the
            // end of the list, whatever place the old one had.
            std::erase_if(content.channels, [&](const auto& other) { return other.name == channel; });
            content.channels.push_back({ channel, time, std::move(files) });
        });
}

void InstallTest::SetFault(const std::string& request, const ServiceContent::Fault& fault)
{
    service->Edit([&](ServiceContent& content) { content.faults[request] = fault; });
}

bool InstallTest::OpenPage()
{
    Start();
    const bool signedin = SignIn();
    // Drops the requests made by starting and signing in, so a later look at the log shows what
    // the test itself has caused.
    service->TakeLog();
    return signedin;
}

InstallTest::Lines InstallTest::Press(const std::shared_ptr<Widget>& button)
{
    page()->changetime = 0; // a user would have looked first
    Click(button);
    // The job is over when no progress is shown and no request for the versions is running.
    // Reading the boxes earlier could miss one.
    EXPECT_TRUE(Until([] { return !page()->progresstimer && !page()->versionsthread; }));
    return TakeBoxes();
}

std::string InstallTest::GetStatus()
{
    // The installed page goes first, as its status says more. When neither it nor the install
    // button is shown, the result is empty.
    if (IsShown(page()->installedpage)) return page()->statuslabel->GetText().ToUtf8();
    return IsShown(page()->installbutton) ? "Install" : "";
}

InstallTest::Tree InstallTest::GetTree() const
{
    Tree tree;
    // Empty folders do not appear in the tree, so a test that cares about them has to look for
    // them separately.
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (!entry.is_directory()) tree[entry.path().lexically_relative(folder)] = LoadString(entry.path().string());
    return tree;
}

void InstallTest::Put(const std::string& name, const std::string& text) const
{
    Write(fs::path(folder) / name, text);
}

InstallTest::Lines InstallTest::GetRecord()
{
    Lines names;
    for (const auto& name : Hub::InstallRecord().GetFiles()) names.push_back(name);
    return names;
}

void InstallTest::PrepareElevation(const std::string& code)
{
    Write(fs::path(getenv("STAND_IN")) / "pkexec.sh", code + "\n");
}

bool InstallTest::HasWork() const
{
    // Looks at the entries directly in the install folder, where a script keeps its work under a
    // name beginning with ".update~".
    return std::ranges::any_of(fs::directory_iterator(folder), [](const fs::directory_entry& entry)
                               { return entry.path().filename().string().starts_with(".update~"); });
}

static fs::path GetHold()
{
    return fs::temp_directory_path() / "hold";
}

std::string InstallTest::HoldArchives() const
{
    const fs::path program = GetHold() / "bin" / "bsdtar", hold = GetHold() / "archives";
    Write(hold, "");
    Write(program,
          "#!/bin/sh\nwhile [ -e '" + hold.string() + "' ]; do sleep 0.02; done\nexec /usr/bin/bsdtar \"$@\"\n");
    fs::permissions(program, fs::perms::owner_all);
    return program.parent_path().string() + ":" + searchpath;
}

void InstallTest::ReleaseArchives()
{
    // Removing the file frees the waiting calls and lets later ones through at once, so PATH need
    // not change for it.
    fs::remove(GetHold() / "archives");
}

void InstallTest::OrdinaryRights::Set(bool all)
{
    // Without root there is nothing to give up, and the thread has ordinary rights already.
    if (getuid() != 0) return;
    __user_cap_header_struct header = { _LINUX_CAPABILITY_VERSION_3, 0 };
    __user_cap_data_struct data[2];
    syscall(SYS_capget, &header, data);
    // Version 3 passes the capabilities in two parts of 32 bits. CAP_DAC_OVERRIDE is number 1, so
    // the mask 1 << 1 clears the bit in the first part. It goes from the effective set only and
    // stays permitted, which is what allows the destructor to bring it back.
    data[0].effective = all ? data[0].permitted : data[0].effective & ~(1u << CAP_DAC_OVERRIDE);
    syscall(SYS_capset, &header, data);
}
