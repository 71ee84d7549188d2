#pragma once

#include "Core/GameEngine.h"
#include "Rendering/OpenGL/RenderingThreadManager.h"
#include "Tests/Files/Folder.h"
#include "Tests/Support/PrintLog.h"
#include "Tests/Support/Script.h"

namespace Corvane
{

/// The fixture of tests that look into mirrors. A program that includes it runs single-threaded, so that the test is on
/// the rendering thread, with a context current.
///
///     material->SetMetalness(1);
///     Sync();
///     EXPECT_EQ(material->render->block.metalness, 1);
///
/// A call that OpenGL refuses fails the test, and so does a line of the renderer that the test has not taken.
class MirrorTest : public FolderTest
{
protected:
    static inline const bool singlethreaded = SetEngineSettings({ .multithreaded = false });

    MirrorTest() { Sync(); }

    void TearDown() override
    {
        ResetLua();
        EXPECT_THAT(TakeRendererLines(), testing::IsEmpty());
        EXPECT_EQ(manager.device.glerrors.exchange(0), 0);
    }

    /// Runs all that has been posted, and frees what has been released.
    void Sync() { manager.Submit(); }

    std::vector<std::string> TakeRendererLines()
    {
        Sync();
        std::vector<std::shared_ptr<Object>> results;
        manager.GetResults(results);
        std::vector<std::string> lines;
        for (const auto& result : results)
            for (const WString& line : static_cast<Render::RenderThreadResult&>(*result).errors)
                lines.push_back(line.ToUtf8());
        return lines;
    }

    Render::RenderingThreadManager& manager = Render::RenderingThreadManager::Get();
    PrintLog log;
};

}
