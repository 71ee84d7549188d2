#pragma once

#include "Tests/Client/ClientFixture.h"

#include "Client/InstallPanel.h"

#include <map>

/// A signed-in client in an empty install folder, and a channel to fill.
///
///     SetBuild(2000, { { "common/Editor.exe", Text("#!/bin/sh\n"), 1000 } });
///     ASSERT_TRUE(OpenPage());
///     EXPECT_EQ(Install(), Lines());
///     EXPECT_EQ(GetTree(), Tree({ { "Editor.exe", "#!/bin/sh\n" } }));
class InstallTest : public ClientTest
{
protected:
    using Tree = std::map<std::string, std::string>; // texts by their names below the install folder
    using File = ServiceContent::File;

    InstallTest();
    ~InstallTest() override;

    static ServiceContent::Bytes Text(std::string text);
    static ServiceContent::Bytes Archive(const Tree& files);

    void SetBuild(uint64_t time, std::vector<File> files, const std::string& channel = "Stable");
    void SetFault(const std::string& request, const ServiceContent::Fault& fault);

    bool OpenPage();                                             ///< starts the client and signs in
    Lines Press(const std::shared_ptr<Corvane::Widget>& button); ///< and waits for the job; gives the boxes
    Lines Install() { return Press(page()->installbutton); }
    Lines Update() { return Press(page()->updatebutton); }

    static const std::shared_ptr<Hub::InstallPanel>& page() { return Hub::Pages.install; }
    static bool IsShown(const std::shared_ptr<Corvane::Widget>& widget) { return !widget->GetHidden(); }
    static std::string GetStatus(); ///< what the page tells; "Install" when it offers a first install

    Tree GetTree() const;
    void Put(const std::string& name, const std::string& text) const; ///< into the install folder
    static Lines GetRecord();

    /// What the elevation's stand-in does; its arguments are the command to elevate.
    static void PrepareElevation(const std::string& code);

    bool HasWork() const; ///< whether a script gathers files in the install folder

    std::string HoldArchives() const; ///< gives a PATH on which archives are unpacked only after the next call
    static void ReleaseArchives();

    /// While it lives, this thread has an ordinary user's rights, also when the tests run as root. New processes have
    /// all of them.
    class OrdinaryRights
    {
    public:
        OrdinaryRights() { Set(false); }
        ~OrdinaryRights() { Set(true); }

    private:
        static void Set(bool all);
    };

    std::string folder; // of the install

private:
    const std::string searchpath = getenv("PATH"); // a test may change it
};
