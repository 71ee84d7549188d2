#include "Core/Asset.h"
#include "Core/Thread.h"
#include "Files/Path.h"

#include <gtest/gtest.h>

using namespace Corvane;

namespace
{

/// Emptiness shows what `Unload` does; deleting one looks into the cache, as kinds that print a line may.
struct Note : Asset
{
    explicit Note(const WString& path) { this->path = path; }
    ~Note() override { FindCachedAsset(u"other.txt"); }

    void Clear() override { text.clear(); }
    bool Reload(int = LOAD_DEFAULT) override { return true; }
    bool Load(std::shared_ptr<Stream>, int = LOAD_DEFAULT) override { return true; }
    std::shared_ptr<Asset> Copy() override { return std::make_shared<Note>(path); }

    WString text = u"content";
};

}

TEST(Asset, IsFoundUnderEverySpelling)
{
    CreateDir(u"Notes");
    CreateFile(u"Notes/One.txt");
    auto note = std::make_shared<Note>(RealPath(u"Notes/One.txt"));
    note->AddToCache();
    for (const char* path : { "Notes/One.txt", "notes\\ONE.TXT", "./Notes/../Notes/One.txt" })
    {
        EXPECT_EQ(FindCachedAsset(path), note) << path;
    }
    EXPECT_EQ(FindCachedAsset(CurrentDir() + u"/Notes/One.txt"), note);
    EXPECT_EQ(FindCachedAsset(u"One.txt"), nullptr);

    const auto successor = std::make_shared<Note>(note->path);
    successor->AddToCache();
    note->Unload();
    EXPECT_TRUE(note->path.empty() && note->text.empty());
    EXPECT_EQ(FindCachedAsset(u"Notes/One.txt"), successor) << "a later load stays";
    successor->Unload();
    EXPECT_EQ(FindCachedAsset(u"Notes/One.txt"), nullptr);

    note = std::make_shared<Note>(RealPath(u"Notes/One.txt"));
    note->AddToCache();
    note = nullptr;
    EXPECT_EQ(FindCachedAsset(u"Notes/One.txt"), nullptr) << "the cache keeps nothing alive";
}

TEST(Asset, IsFoundWhereItsFileWasMoved)
{
    const auto note = std::make_shared<Note>(u"old.txt");
    note->SetPath(u"young.txt");
    EXPECT_EQ(FindCachedAsset(u"young.txt"), nullptr) << "nobody has added it";
    note->AddToCache();
    note->SetPath(u"new.txt");
    EXPECT_EQ(FindCachedAsset(u"new.txt"), note);
    EXPECT_EQ(FindCachedAsset(u"young.txt"), nullptr) << "another file may have that name now";

    const auto other = std::make_shared<Note>(u"new.txt");
    other->AddToCache();
    note->SetPath(u"");
    EXPECT_EQ(FindCachedAsset(u"new.txt"), other);
    EXPECT_EQ(FindCachedAsset(u""), nullptr);
}

TEST(Asset, ManyThreadsShareTheCache)
{
    std::vector<std::shared_ptr<Thread>> threads;
    for (int t = 0; t < 4; ++t)
    {
        threads.push_back(CreateThread(
            []
            {
                for (int i = 0; i < 500; ++i)
                {
                    const auto note = std::make_shared<Note>(u"Notes/" + WString(i % 3) + u".txt");
                    note->AddToCache();
                    const auto found = FindCachedAsset(note->path);
                    if (i % 2) note->Unload();
                }
            }));
    }
    threads.clear(); // waits for them
    for (int i = 0; i < 3; ++i) EXPECT_EQ(FindCachedAsset(u"Notes/" + WString(i) + u".txt"), nullptr);
}

TEST(Asset, BaseOperations)
{
    Note note(u"a.txt");
    EXPECT_FALSE(note.Save(u"b.txt"));
    EXPECT_EQ(note.GetPackage(), nullptr);
    note.SetPath(u"c.txt", u"d.txt");
    EXPECT_EQ(note.GetPath(), u"c.txt");
    EXPECT_EQ(note.secondpath, u"d.txt");
}
