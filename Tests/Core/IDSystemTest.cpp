/*
 * Checks that an IDSystem hands out ranges of consecutive ids that do not overlap, starts from the
 * lowest free ones and gives freed ones out again. A range is known by its first id alone, which
 * is what Free takes. Failed requests must leave the state as it was, so the last two tests
 * allocate once more afterwards.
 */
#include "Core/IDSystem.h"
#include "Files/System.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace Corvane;
using Core::IDSystem;

TEST(IDSystem, RandomRangesNeverOverlap)
{
    std::mt19937 random(5);
    IDSystem ids;
    std::vector<bool> used(100000);
    std::vector<std::pair<int, int>> ranges;
    const auto release = [&](size_t index)
    {
        // A copy of the pair, since erase moves the later elements into its place.
        const auto [first, count] = ranges[index];
        ids.Free(first);
        std::fill_n(used.begin() + first, count, false);
        ranges.erase(ranges.begin() + index);
    };
    for (int i = 0; i < 20000; ++i)
    {
        if (ranges.size() > 200 || (!ranges.empty() && random() % 2))
        {
            release(random() % ranges.size());
            continue;
        }
        // Two of three requests are for a single id, the rest for 1 to 20, so freed gaps differ in
        // size.
        const int count = random() % 3 ? 1 : 1 + random() % 20;
        const int first = ids.Allocate(count);
        for (int id = first; id < first + count; ++id)
        {
            ASSERT_FALSE(used.at(id)) << "handed out twice: " << id;
            used[id] = true;
        }
        ranges.emplace_back(first, count);
    }
    EXPECT_LT(std::max_element(ranges.begin(), ranges.end())->first, 4000) << "ids stay dense";
}

TEST(IDSystem, ReusesTheLowestIds)
{
    IDSystem ids;
    EXPECT_EQ(ids.Allocate(3), 0);
    EXPECT_EQ(ids.Allocate(), 3);
    ids.Free(0);
    EXPECT_EQ(ids.Allocate(2), 0);
    EXPECT_EQ(ids.Allocate(), 2);
    EXPECT_EQ(ids.Allocate(), 4);
    ids.Free(4); // the last one in use
    // Both freed ids must join the unused ones behind them, or the five ids from 3 to 7 would not
    // fit there.
    ids.Free(3);
    EXPECT_EQ(ids.Allocate(5), 3);
}

/// A trail that a level draws longer in each frame: its mesh takes a new range before the old one is free.
TEST(IDSystem, ARangeThatGrowsReusesWhatItHasLeft)
{
    constexpr int LONGEST = 1000;
    IDSystem ids;
    int first = ids.Allocate(), highest = 0;
    for (int count = 2; count <= LONGEST; ++count)
    {
        const int longer = ids.Allocate(count);
        ids.Free(first);
        first = longer;
        highest = std::max(highest, first + count);
    }
    // Without reuse the ranges would take 1 + 2 + ... + 1000 = 500500 ids.
    EXPECT_LT(highest, 4 * LONGEST);
}

TEST(IDSystem, FullAndAbsurdRequestsChangeNothing)
{
    const auto pool = std::make_shared<IDSystem>(10);
    EXPECT_EQ(pool->Allocate(8), 0);
    EXPECT_EQ(pool->CreateHandle(3), nullptr);
    const auto handle = pool->CreateHandle(2);
    ASSERT_TRUE(handle);
    EXPECT_EQ(handle->GetID(), 8);
    for (const int count : { 1, 0, -5, std::numeric_limits<int>::max() }) EXPECT_EQ(pool->Allocate(count), -1) << count;

    IDSystem endless;
    EXPECT_EQ(endless.Allocate(), 0);
    // Id 0 is taken, so the end of this range would lie beyond the largest int.
    EXPECT_EQ(endless.Allocate(std::numeric_limits<int>::max()), -1);
    EXPECT_EQ(endless.Allocate(), 1);
}

TEST(IDSystem, SurvivesMisuse)
{
    const auto pool = Core::CreateIDSystem();
    pool->Allocate(3);
    pool->Allocate();
    pool->Allocate();
    pool->Free(3);
    pool->Free(-1);
    // 3 is free already, 1 lies inside the range that starts at 0, and 5 was not handed out yet.
    for (const int id : { 3, 1, 5, -7 }) EXPECT_THROW(pool->Free(id), RuntimeException) << id;
    EXPECT_EQ(pool->Allocate(), 3);
    {
        const auto handle = pool->CreateHandle(2);
        pool->Free(handle->GetID());
    } // gives the range back a second time, which must not throw
    EXPECT_EQ(pool->Allocate(), 5);
}
