/*
 * Gives file tests an empty working folder and short helpers to write, read and list files in it.
 * The constructor enters the folder and the destructor leaves and deletes it, so relative paths in
 * a test stay inside. The free functions turn text into a Buffer and back for comparisons.
 */
#pragma once

#include "Files/Buffer.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

namespace Corvane
{

/// Runs each test in an empty folder of its own.
class FolderTest : public testing::Test
{
protected:
    FolderTest()
    {
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        folder = std::filesystem::temp_directory_path() / (std::string(test->test_suite_name()) + "." + test->name());
        // A run that was killed may have left its folder behind, and the same test name leads to
        // the same path again.
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder);
        // Resolves links in the temporary path, so that it can be compared with the path the
        // system reports as current.
        folder = std::filesystem::canonical(folder);
        ChangeDir(folder.string());
    }

    ~FolderTest() override
    {
        // Leaves the folder first, so that the process does not stay in a deleted directory.
        ChangeDir(u"/");
        std::filesystem::remove_all(folder);
    }

    static void Put(const std::filesystem::path& path, const std::string& text)
    {
        if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << text;
    }

    static std::string Get(const std::filesystem::path& path)
    {
        std::ifstream file(path, std::ios::binary);
        // An empty file gives an empty string, which keeps it distinct from a missing one.
        return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "(missing)";
    }

    static std::vector<std::string> List(const std::filesystem::path& path = ".")
    {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(path)) names.push_back(entry.path().filename());
        // The directory iterator promises no order.
        std::sort(names.begin(), names.end());
        return names;
    }

    std::filesystem::path folder;
};

inline std::shared_ptr<Buffer> MakeBuffer(const std::string& text)
{
    auto buffer = CreateBuffer(text.size());
    buffer->PokeString(0, text);
    return buffer;
}

inline std::string ToText(const std::shared_ptr<Buffer>& buffer)
{
    return buffer ? std::string(buffer->Data(), buffer->GetSize()) : "(none)";
}

/// Expects a runtime error with exactly this message.
#define EXPECT_ERROR(statement, message)                                                                               \
    EXPECT_THAT([&] { statement; }, testing::ThrowsMessage<RuntimeException>(message))

}
