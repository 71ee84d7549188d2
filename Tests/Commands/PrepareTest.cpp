#include "Tests/Files/Folder.h"

#include <sys/wait.h>

namespace Corvane
{

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

/// Runs the functions behind `./run` and `./test` on a pretended machine that has only the package "old".
class PrepareTest : public FolderTest
{
protected:
    PrepareTest()
    {
        for (const std::string tool : { "env", "mktemp", "rm", "grep", "tail" })
            PutProgram(tool, "exec /usr/bin/" + tool + " \"$@\"");
        PutProgram("id", "echo 0");
        PutProgram("dpkg-query", R"(printf 'installed:old '; [ "$#" -eq 3 ])");
        PutProgram("apt-get", R"(echo "$*" >>apt.log
            case "$*" in *install*) for n in 5 12 17 50; do echo "pmstatus:new:amd64:$n.0000:Unpacking new"; done ;; esac)");
    }

    static void PutProgram(const std::string& name, const std::string& code)
    {
        Put("bin/" + name, "#!/bin/sh\n" + code);
        fs::permissions("bin/" + name, fs::perms::owner_all);
    }

    int Run(const std::string& commands)
    {
        Put("command", "set -euo pipefail\nPATH=$PWD/bin\n. \"$PROJECT_FOLDER/Tools/prepare.sh\"\n" + commands);
        const int status = std::system("bash command </dev/null >said 2>&1");
        said = Get("said");
        return WEXITSTATUS(status);
    }

    std::string said;
};

TEST_F(PrepareTest, InstallsPackagesThatTheMachineNeverHeardOfAndShowsEachTenth)
{
    EXPECT_EQ(Run("install_packages old new"), 0);
    EXPECT_THAT(Get("apt.log"), HasSubstr("install --no-install-recommends new\n"));
    EXPECT_EQ(said, "Installing 1 packages: new\n  Installing: 10 %\n  Installing: 50 %\n");
}

TEST_F(PrepareTest, LeavesAptAloneWhenAllIsThere)
{
    EXPECT_EQ(Run("install_packages old"), 0);
    EXPECT_EQ(said, "");
    EXPECT_FALSE(fs::exists("apt.log"));
}

TEST_F(PrepareTest, UsesSudoOrPrintsTheLineToType)
{
    PutProgram("id", "echo 1000");
    EXPECT_EQ(Run("install_packages old new"), 1);
    EXPECT_THAT(said, HasSubstr("  apt-get install --no-install-recommends new\n"));
    EXPECT_FALSE(fs::exists("apt.log"));

    PutProgram("sudo", R"([ "$1" = -n ] || { echo "$*" >>sudo.log; exec "$@"; })");
    EXPECT_EQ(Run("install_packages old new"), 0);
    EXPECT_THAT(Get("sudo.log"), HasSubstr("install --no-install-recommends new\n"));
}

TEST_F(PrepareTest, SaysWhatFailed)
{
    PutProgram("apt-get", "echo 'E: Unable to locate package new' >&2; exit 100");
    EXPECT_EQ(Run("install_packages old new"), 1);
    EXPECT_THAT(said, HasSubstr("Unable to locate package new\nThe packages could not be installed."));

    EXPECT_EQ(Run("step() { grep -q word /dev/null; }\nstep\necho went on"), 1);
    EXPECT_THAT(said, HasSubstr("ended with code 1: grep -q word /dev/null"));
    EXPECT_THAT(said, Not(HasSubstr("went on")));
}

}
