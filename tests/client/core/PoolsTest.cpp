#include "client/core/BetterList.h"
#include "client/core/ObjectPool.h"
#include "client/core/PoolMgr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;
using testing::ElementsAre;

// --- BetterList

std::vector<std::string> Items(const BetterList<std::string>& list) { return {list.begin(), list.end()}; }

TEST(BetterList, NewListIsEmpty) {
    BetterList<std::string> list;

    EXPECT_EQ(list.Pop(), "");
    EXPECT_EQ(list.ToArray(), nullptr);
    EXPECT_FALSE(list.Contains("a"));
}

TEST(BetterList, BufferDoublesWhenFullAndStaysUntilRelease) {
    BetterList<std::string> list;

    // The first buffer has 32 places, so the 33rd element needs a larger one.
    for (int i = 0; i < 33; ++i) list.Add(std::to_string(i));
    EXPECT_EQ(list.buffer->size(), 64u);

    list.Clear();
    EXPECT_EQ(list.buffer->size(), 64u);
    list.Release();
    EXPECT_FALSE(list.buffer);
}

TEST(BetterList, ElementsAreInsertedRemovedAndSorted) {
    // The list's buffer still contains old elements.
    BetterList<std::string> list;
    for (int i = 0; i < 33; ++i) list.Add(std::to_string(i));
    list.Clear();

    // An index outside the list stands for its end.
    list.Add("b");
    list.Insert(0, "a");
    list.Insert(2, "d");
    list.Insert(-1, "e");
    list.Insert(2, "c");
    EXPECT_THAT(Items(list), ElementsAre("a", "b", "c", "d", "e"));

    EXPECT_TRUE(list.Remove("b"));
    EXPECT_FALSE(list.Remove("b"));
    // There is no index 7, so this removes nothing.
    list.RemoveAt(7);
    EXPECT_EQ(list.Pop(), "e");

    // ToArray() returns the list's own buffer, cut to the size of the list.
    const auto array = list.ToArray();
    EXPECT_THAT(*array, ElementsAre("a", "c", "d"));
    EXPECT_EQ(array, list.buffer);

    // A comparison may return any negative or positive number, or only 0 and 1.
    list.Sort([](const std::string& a, const std::string& b) { return b.compare(a); });
    EXPECT_THAT(Items(list), ElementsAre("d", "c", "a"));
    list.Sort([](const std::string& a, const std::string& b) { return a > b ? 1 : 0; });
    EXPECT_THAT(Items(list), ElementsAre("a", "c", "d"));
}

// --- ObjectPool

TEST(ObjectPool, FreeItemsAreHandedOutInTurnBeforeNewOnesAreMade) {
    // The pool begins with the items 1, 2 and 3. Each new item has the next number.
    int made = 0;
    ObjectPool<int> pool([&] { return ++made; }, 3);

    // The search begins behind the item that was handed out last, and at first behind item 1.
    EXPECT_EQ(pool.GetItem(), 2);
    EXPECT_EQ(pool.GetItem(), 3);

    // Item 3 is free again, but it's the turn of item 1.
    pool.ReleaseItem(3);
    EXPECT_EQ(pool.GetItem(), 1);
    EXPECT_EQ(pool.GetItem(), 3);

    // All three are in use now.
    EXPECT_EQ(pool.GetItem(), 4);
    EXPECT_EQ(pool.Count(), 4);

    // Releasing an item twice frees it only once.
    pool.ReleaseItem(2);
    pool.ReleaseItem(2);
    EXPECT_EQ(pool.CountUsedItems(), 3);
}

// --- PoolMgr

using Item = std::shared_ptr<std::string>;

Item CreateItem(const char* name) { return std::make_shared<std::string>(name); }

TEST(PoolMgr, LastIdleItemIsCopiedAndItemsInUseHaveIds) {
    // A copy has a "'" behind its name.
    PoolMgr<int, Item> pools([](const Item& item) { return std::make_shared<std::string>(*item + "'"); },
                             /*keepOneCacheToClone=*/true);

    // There's no pool 1 yet.
    int32_t id = 0;
    EXPECT_FALSE(pools.Get(1, id));
    EXPECT_EQ(id, -1);

    // The last idle item isn't handed out but copied. The ids in use are 1, 2 and 3.
    pools.Add(1, CreateItem("a"));
    pools.Add(1, CreateItem("b"));
    const Item first = pools.Get(1, id);
    EXPECT_EQ(*first, "a");
    EXPECT_EQ(*pools.Get(1, id), "b'");
    EXPECT_EQ(*pools.Get(1, id), "b'");
    EXPECT_EQ(id, 3);

    // Items are found and returned by their ids. There is no pool 2.
    EXPECT_EQ(pools.GetUsing(1, 1), first);
    EXPECT_TRUE(pools.Return(1, 1));
    EXPECT_FALSE(pools.Return(1, 1));
    EXPECT_FALSE(pools.Return(2, 1));

    // Idle items come first, with the id -1.
    std::vector<std::string> idsAndItems;
    pools.ForeachAll(
        [&](int32_t id, const Item& item) { idsAndItems.push_back(std::to_string(id) + *item); });
    EXPECT_THAT(idsAndItems, ElementsAre("-1b", "-1a", "2b'", "3b'"));

    // After Reset(), ids begin at 1 again.
    pools.Reset();
    pools.Add(1, CreateItem("c"));
    pools.Get(1, id);
    EXPECT_EQ(id, 1);
}

TEST(Pool, PoolWithoutCopiesRunsOut) {
    Pool<Item> pool(nullptr, /*keepOneCacheToClone=*/false);
    pool.Add(CreateItem("d"));
    int32_t id = 0;

    EXPECT_EQ(*pool.Get(id), "d");
    EXPECT_FALSE(pool.Get(id));
    EXPECT_EQ(id, -1);
}

}  // namespace
