#include "client/core/BetterList.h"
#include "client/core/ObjectPool.h"
#include "client/core/PoolMgr.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using namespace Telvo::Zuzi::QEL::MetaCore;
using testing::ElementsAre;

std::vector<std::string> Items(const BetterList<std::string>& list) { return {list.begin(), list.end()}; }

TEST(BetterList, ShowsItsBufferAndKeepsIt) {
    BetterList<std::string> list;
    EXPECT_EQ(list.Pop(), "");
    EXPECT_EQ(list.ToArray(), nullptr);
    EXPECT_FALSE(list.Contains("a"));
    for (int i = 0; i < 33; ++i) list.Add(std::to_string(i));
    EXPECT_EQ(list.buffer->size(), 64u);
    list.Clear();
    EXPECT_EQ(list.buffer->size(), 64u);

    list.Add("b");
    list.Insert(0, "a");
    list.Insert(2, "d");
    list.Insert(-1, "e");
    list.Insert(2, "c");
    EXPECT_THAT(Items(list), ElementsAre("a", "b", "c", "d", "e"));
    EXPECT_TRUE(list.Remove("b"));
    EXPECT_FALSE(list.Remove("b"));
    list.RemoveAt(7);
    EXPECT_EQ(list.Pop(), "e");
    const auto array = list.ToArray();
    EXPECT_THAT(*array, ElementsAre("a", "c", "d"));
    EXPECT_EQ(array, list.buffer);

    list.Sort([](const std::string& a, const std::string& b) { return b.compare(a); });
    EXPECT_THAT(Items(list), ElementsAre("d", "c", "a"));
    list.Sort([](const std::string& a, const std::string& b) { return a > b ? 1 : 0; });
    EXPECT_THAT(Items(list), ElementsAre("a", "c", "d"));
    list.Release();
    EXPECT_FALSE(list.buffer);
}

TEST(ObjectPool, HandsOutInTurnAndGrowsWhenAllAreOut) {
    int made = 0;
    ObjectPool<int> pool([&] { return ++made; }, 3);
    EXPECT_EQ(pool.GetItem(), 2);
    EXPECT_EQ(pool.GetItem(), 3);
    pool.ReleaseItem(3);
    EXPECT_EQ(pool.GetItem(), 1);
    EXPECT_EQ(pool.GetItem(), 3);
    EXPECT_EQ(pool.GetItem(), 4);
    EXPECT_EQ(pool.Count(), 4);
    pool.ReleaseItem(2);
    pool.ReleaseItem(2);
    EXPECT_EQ(pool.CountUsedItems(), 3);
}

using Item = std::shared_ptr<std::string>;

Item Named(const char* name) { return std::make_shared<std::string>(name); }

TEST(PoolMgr, ItemsUnderNumbers) {
    PoolMgr<int, Item> pools([](const Item& item) { return std::make_shared<std::string>(*item + "'"); },
                             true);
    int32_t id = 0;
    EXPECT_FALSE(pools.Get(1, id));
    EXPECT_EQ(id, -1);
    pools.Add(1, Named("a"));
    pools.Add(1, Named("b"));

    const Item first = pools.Get(1, id);
    EXPECT_EQ(*first, "a");
    EXPECT_EQ(*pools.Get(1, id), "b'");
    EXPECT_EQ(*pools.Get(1, id), "b'");
    EXPECT_EQ(id, 3);
    EXPECT_EQ(pools.GetUsing(1, 1), first);
    EXPECT_TRUE(pools.Return(1, 1));
    EXPECT_FALSE(pools.Return(1, 1));
    EXPECT_FALSE(pools.Return(2, 1));

    std::vector<std::string> all;
    pools.ForeachAll([&](int32_t id, const Item& item) { all.push_back(std::to_string(id) + *item); });
    EXPECT_THAT(all, ElementsAre("-1b", "-1a", "2b'", "3b'"));
    pools.Reset();
    pools.Add(1, Named("c"));
    pools.Get(1, id);
    EXPECT_EQ(id, 1);

    Pool<Item> plain(nullptr, false);
    plain.Add(Named("d"));
    EXPECT_EQ(*plain.Get(id), "d");
    EXPECT_FALSE(plain.Get(id));
    EXPECT_EQ(id, -1);
}

}  // namespace
