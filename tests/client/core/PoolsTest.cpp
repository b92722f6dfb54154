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

/// Returns a list with these elements. Its buffer has more places, which contain older elements.
BetterList<std::string> CreateList(const std::vector<std::string>& elements) {
    BetterList<std::string> list;
    for (int i = 0; i < 33; ++i) list.Add("old");
    list.Clear();
    for (const std::string& element : elements) list.Add(element);
    return list;
}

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

TEST(BetterList, ElementIsInsertedBeforeTheIndexOrAtTheEnd) {
    auto list = CreateList({"b", "d"});

    list.Insert(0, "a");
    list.Insert(2, "c");
    // If the list has no element with this index, the new one is inserted at the end.
    list.Insert(4, "e");
    list.Insert(-1, "f");
    list.Insert(99, "g");

    EXPECT_THAT(Items(list), ElementsAre("a", "b", "c", "d", "e", "f", "g"));
}

TEST(BetterList, ElementsAreRemoved) {
    auto list = CreateList({"a", "b", "c", "d"});

    EXPECT_TRUE(list.Remove("b"));
    EXPECT_FALSE(list.Remove("b"));
    EXPECT_EQ(list.Pop(), "d");
    list.RemoveAt(99);  // there is no such index
    EXPECT_THAT(Items(list), ElementsAre("a", "c"));

    list.RemoveAt(0);
    EXPECT_THAT(Items(list), ElementsAre("c"));
}

TEST(BetterList, ToArrayReturnsTheBufferWithoutItsUnusedPlaces) {
    auto list = CreateList({"a", "b"});

    const auto array = list.ToArray();

    EXPECT_THAT(*array, ElementsAre("a", "b"));
    EXPECT_EQ(array, list.buffer);
}

TEST(BetterList, ListIsSortedByTheComparison) {
    auto list = CreateList({"b", "c", "a"});

    list.Sort([](const std::string& a, const std::string& b) { return b.compare(a); });
    EXPECT_THAT(Items(list), ElementsAre("c", "b", "a"));

    // A comparison needn't return negative numbers.
    list.Sort([](const std::string& a, const std::string& b) { return a > b ? 1 : 0; });
    EXPECT_THAT(Items(list), ElementsAre("a", "b", "c"));
}

// --- ObjectPool

TEST(ObjectPool, FreeItemsAreHandedOutInTurnBeforeNewOnesAreCreated) {
    // The pool begins with the items 1, 2 and 3. Each new item has the next number.
    int last = 0;
    ObjectPool<int> pool([&] { return ++last; }, /*initialSize=*/3);
    EXPECT_EQ(pool.GetItem(), 2);  // the turn begins here
    EXPECT_EQ(pool.GetItem(), 3);

    // Item 3 is free again, but item 1 comes first.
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

/// Returns pools that copy their last idle item. The text of a copy begins with "copy of".
PoolMgr<std::string, Item> CreatePools() {
    const auto copyItem = [](const Item& item) { return std::make_shared<std::string>("copy of " + *item); };
    return PoolMgr<std::string, Item>(copyItem, /*keepOneCacheToClone=*/true);
}

TEST(PoolMgr, LastIdleItemIsCopiedAndIdsCountUpUntilReset) {
    auto pools = CreatePools();
    pools.Add("lamps", CreateItem("lamp 1"));
    pools.Add("lamps", CreateItem("lamp 2"));
    const std::pair<const char*, int32_t> expected[] = {
        {"lamp 1", 1}, {"copy of lamp 2", 2}, {"copy of lamp 2", 3}};
    int32_t id = 0;
    for (const auto& [item, expectedId] : expected) {
        EXPECT_EQ(*pools.Get("lamps", id), item);
        EXPECT_EQ(id, expectedId);
    }

    pools.Reset();
    pools.Add("lamps", CreateItem("lamp 3"));
    pools.Get("lamps", id);
    EXPECT_EQ(id, 1);
}

TEST(PoolMgr, ItemInUseIsFoundAndReturnedByItsId) {
    auto pools = CreatePools();
    int32_t id = 0;
    EXPECT_FALSE(pools.Get("lamps", id));  // there is no such pool yet
    EXPECT_EQ(id, -1);

    pools.Add("lamps", CreateItem("lamp"));
    const Item lamp = pools.Get("lamps", id);
    EXPECT_EQ(pools.GetUsing("lamps", id), lamp);
    EXPECT_FALSE(pools.Return("doors", id));
    EXPECT_TRUE(pools.Return("lamps", id));
    EXPECT_FALSE(pools.Return("lamps", id));  // it isn't in use any more
}

TEST(PoolMgr, ForeachAllVisitsIdleItemsFirst) {
    auto pools = CreatePools();
    pools.Add("lamps", CreateItem("lamp 1"));
    pools.Add("lamps", CreateItem("lamp 2"));
    int32_t id = 0;
    for (int i = 0; i < 3; ++i) pools.Get("lamps", id);
    pools.Return("lamps", 1);

    // Idle items have the id -1.
    std::vector<std::string> visits;
    pools.ForeachAll([&](int32_t idOfItem, const Item& item) {
        visits.push_back(*item + " has the id " + std::to_string(idOfItem));
    });
    EXPECT_THAT(visits, ElementsAre("lamp 2 has the id -1", "lamp 1 has the id -1",
                                    "copy of lamp 2 has the id 2", "copy of lamp 2 has the id 3"));
}

TEST(Pool, PoolWithoutCopiesRunsOut) {
    Pool<Item> pool(nullptr, /*keepOneCacheToClone=*/false);
    pool.Add(CreateItem("only one"));
    int32_t id = 0;

    EXPECT_EQ(*pool.Get(id), "only one");
    EXPECT_FALSE(pool.Get(id));
    EXPECT_EQ(id, -1);
}

}  // namespace
