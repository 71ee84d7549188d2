// Every script that people are shown runs as a program of its own, in an empty folder.

#include "Files/Process.h"
#include "Tests/Files/Folder.h"
#include "Tests/Input.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <set>
#include <utility>

using namespace Corvane;
namespace fs = std::filesystem;

namespace
{

constexpr uint64_t PATIENCE = 400000;        // milliseconds for one script
constexpr uint64_t PICTURE_PATIENCE = 20000; // a window may well stay black

/// A file to be run where it lies, or a text out of a page.
struct Sample
{
    std::string name;
    fs::path file;
    std::string text;
};

void PrintTo(const Sample& sample, std::ostream* stream)
{
    *stream << sample.name;
}

fs::path GetProjectFolder()
{
    const char* folder = std::getenv("PROJECT_FOLDER");
    return folder ? folder : ".";
}

std::set<fs::path> ListFolder(const fs::path& folder)
{
    // Takes the failure of a missing folder, which then counts as an empty one. The set puts the
    // paths in order, whatever order the disk gives.
    std::error_code error;
    return { fs::directory_iterator(folder, error), {} };
}

std::vector<Sample> FindFiles()
{
    std::vector<Sample> samples;
    for (const fs::path& path : ListFolder(GetProjectFolder() / "Samples"))
        samples.push_back({ path.stem(), fs::is_directory(path) ? path / "Main.lua" : path, {} });
    return samples;
}

/// Each is named after its page and the line where it begins.
std::vector<Sample> ReadBlocks(const fs::path& page)
{
    std::vector<Sample> blocks;
    std::ifstream stream(page);
    bool inside = false;
    std::string line;
    for (int number = 1; std::getline(stream, line); number++)
    {
        // Trimmed only to recognise a fence, also an indented one; the lines of a block keep their
        // indentation.
        const std::string bare = String(line).Trim();
        if (bare.starts_with("```"))
        {
            // A closing fence and one of another language both set this to false, so only what
            // follows a fence marked exactly as Lua is collected.
            inside = bare == "```lua";
            if (inside) blocks.push_back({ page.stem().string() + "_" + std::to_string(number), {}, {} });
        }
        else if (inside)
            blocks.back().text += line + "\n";
    }
    return blocks;
}

std::vector<Sample> FindBlocks()
{
    std::vector<Sample> blocks = ReadBlocks(GetProjectFolder() / "README.md");
    for (const fs::path& page : ListFolder(GetProjectFolder() / "docs"))
        if (page.extension() == ".md") std::ranges::move(ReadBlocks(page), std::back_inserter(blocks));
    return blocks;
}

std::string GetName(const testing::TestParamInfo<Sample>& info)
{
    std::string name = info.param.name;
    // GoogleTest accepts only letters, digits and underscores here: `my-page_12` becomes
    // `my_page_12`. The letter is unsigned because `isalnum` is undefined for negative values.
    std::ranges::replace_if(
        name, [](unsigned char letter) { return !std::isalnum(letter); }, '_');
    return name;
}

// Looks at 5 by 5 points inside the window, and one that is not black is enough. At a width of 600
// they lie 100 to 500 from the left edge. A window without a width shows nothing.
bool ShowsSomething(Input::Id window)
{
    constexpr int STEPS = 6;
    const Input::Rect area = Input::GetArea(window);
    for (int row = 1; row < STEPS && area.width > 0; row++)
        for (int column = 1; column < STEPS; column++)
        {
            const auto pixel =
                Input::GetPixel(area.x + area.width * column / STEPS, area.y + area.height * row / STEPS);
            if (pixel.r + pixel.g + pixel.b > 0) return true;
        }
    return false;
}

// One test for each sample: `Run` starts the program, `Watch` closes its windows until it
// finishes, and `Collect` empties its pipes meanwhile and once more at the end.
class Script : public FolderTest, public testing::WithParamInterface<Sample>
{
protected:
    /// As somebody would who has a look at each window, then closes it. False when the script does not end.
    bool Watch(Process& process)
    {
        std::map<Input::Id, uint64_t> opened;
        for (const uint64_t end = Millisecs() + PATIENCE; Millisecs() < end; Sleep(50))
        {
            Collect(process);
            if (process.GetStatus() == PROCESS_FINISHED) return true;
            for (const Input::Id window : Input::GetWindows())
            {
                // `try_emplace` keeps the time of the first sight, so the patience with a black
                // window does not start over in each round.
                const uint64_t since = opened.try_emplace(window, Millisecs()).first->second;
                // A black window stays open for up to 20 seconds and is then closed all the same.
                // One that is still there afterwards is asked again in the next round.
                if (!ShowsSomething(window) && Millisecs() < since + PICTURE_PATIENCE) continue;
                // One picture per test, of the first window that gets this far; a second `Run`
                // takes no other.
                if (!std::exchange(photographed, true))
                    Input::Screenshot("sample-" + GetParam().name, Input::GetArea(window));
                Input::Close(window);
            }
        }
        return false;
    }

    /// A full pipe would stop the script.
    void Collect(Process& process)
    {
        for (const auto& pipe : { process.readstream, process.errorstream })
        {
            // Asks for no more than the stream says it holds. Both pipes end up in one text, so
            // the order of lines between them is only rough.
            std::string arrived(pipe->GetSize() - pipe->GetPosition(), '\0');
            if (!arrived.empty()) pipe->Read(arrived.data(), arrived.size());
            output += arrived;
        }
    }

    void Run()
    {
        const Sample& sample = GetParam();
        const fs::path file = sample.file.empty() ? folder / "Script.lua" : sample.file;
        if (sample.file.empty()) Put(file, sample.text);

        // A test may run its sample twice, and what it then looks for has to come from the second
        // run.
        output.clear();
        // A process starts in its program's folder, which is no place for what a script writes.
        const std::string program = (AppDir() + u"/CorvaneScript").ToUtf8();
        // `env -C` changes to the test's folder and then turns into the program, so the status and
        // exit code are the program's own.
        const auto process = CreateProcess(u"/usr/bin/env", "-C \"" + folder.string() + "\" \"" + program + "\" \"" +
                                                                file.string() + "\"");
        ASSERT_TRUE(process);
        const bool ended = Watch(*process);
        // `Wait` is only for a script that has finished; with one that goes on, the test could
        // hang here.
        const int code = ended ? process->Wait() : process->Close();
        // Fetches what arrived after the last round of `Watch`.
        Collect(*process);
        EXPECT_TRUE(ended) << "It goes on after its windows were closed.";
        EXPECT_EQ(code, 0) << output;
        // Such a line fails the test even when the exit code is 0.
        EXPECT_THAT(output, testing::Not(testing::HasSubstr("Error: ")));
    }

    std::string output;
    bool photographed = false;
};

}

TEST_P(Script, EndsWithoutAnError)
{
    Run();
    // Only a sample that leaves this file behind runs again, in the same folder, where it finds
    // the file.
    if (!fs::exists(folder / "saved.map")) return;
    Run(); // a game that goes on where it was left
    EXPECT_THAT(output, testing::HasSubstr("You carry lamp, rope"));
}

// The samples are listed while tests are registered, before the first one runs, so
// `PROJECT_FOLDER` has to be set by then; otherwise the current folder is searched.
INSTANTIATE_TEST_SUITE_P(Samples, Script, testing::ValuesIn(FindFiles()), GetName);
INSTANTIATE_TEST_SUITE_P(Pages, Script, testing::ValuesIn(FindBlocks()), GetName);

// `>&-` starts the program with its standard output closed. The next file opened could then get
// that free descriptor, and `print` would write into `a.txt`; the file must hold nothing but its
// own text.
TEST_F(FolderTest, WithoutAnOutputNoFileGetsWhatIsPrinted)
{
    Put("a.lua", "local file = io.open('a.txt', 'w') print('printed') io.stdout:flush() file:write('written')");
    EXPECT_EQ(Command(u"\"" + AppDir() + u"/CorvaneScript\" a.lua >&-"), 0);
    EXPECT_EQ(Get("a.txt"), "written");
}

TEST(Readme, ShowsHelloAsItIs)
{
    const std::string hello = LoadString((GetProjectFolder() / "Samples/Hello.lua").string());
    // One block has to equal the file to the last byte. `ReadBlocks` ends each line with a
    // newline, so the file needs one after its last line too.
    EXPECT_THAT(ReadBlocks(GetProjectFolder() / "README.md"), testing::Contains(testing::Field(&Sample::text, hello)));
}
