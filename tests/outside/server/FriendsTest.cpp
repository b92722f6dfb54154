#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/world/Residents.h"

#include <gmock/gmock.h>

namespace outside::world {

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr const char* People =
    R"({"阿澈": {"friend": "closed"}, "小满": {"friend": "asks"}, "林深": {"friend": "refuses"}})";

/// Fixture with a town that keeps its users after a restart. Four residents, characters that the server
/// controls, are on its square: 阿澈, 小满, 林深 and 知夏.
class FriendsTest : public testing::Test {
protected:
    FriendsTest() {
        std::string pattern = testing::TempDir() + "ostrel-friends-XXXXXX";
        folder = mkdtemp(pattern.data());
        WriteFile(folder / "people.json", People);
        Restart();
        town->AddRole("ann", "Ann", 1);
        bob = town->AddRole("bob", "Bob", 0).id;
    }
    ~FriendsTest() override { std::filesystem::remove_all(folder); }

    void Restart() {
        town.emplace(folder, folder / "roles.json");
        town->people = std::make_shared<LiveFile>(ServerOptions{.answersFolder = folder}, "people.json");
        Residents(*town, SpaceWithScene("Plaza"), 4);
    }
    Role& Find(const std::string& name) {
        for (auto& [id, role] : town->roles) {
            if (role.name == name) return role;
        }
        throw std::invalid_argument(name);
    }
    int Ask(const std::string& from, const std::string& to) {
        int result = -1;
        town->friendships.RequestFriendship(Find(from), Find(to), [&](int status) { result = status; });
        return result;
    }
    int Reply(const std::string& from, const std::string& to, bool accepts) {
        int result = -1;
        town->friendships.AnswerRequest(Find(from), Find(to), accepts, [&](int status) { result = status; });
        return result;
    }
    int End(const std::string& one, const std::string& other) {
        int result = -1;
        town->friendships.End(Find(one), Find(other), [&](int status) { result = status; });
        return result;
    }
    std::vector<std::string> FriendsOf(const std::string& name) {
        std::vector<std::string> names;
        const auto list = town->friendships.FriendsOf(Find(name));
        for (const auto& one : list.msglist().arrfriends()) names.push_back(one.strusername());
        return names;
    }
    std::vector<std::string> RequestsTo(const std::string& name) {
        std::vector<std::string> names;
        const auto list = town->friendships.ReceivedRequests(Find(name));
        for (const auto& one : list.msglist().arrapplys()) names.push_back(one.strusername());
        return names;
    }
    int StatusOf(const std::string& from, const std::string& to) {
        const auto list = town->friendships.SentRequests(Find(from));
        for (const auto& one : list.msglist()) {
            if (one.strusername() == to) return one.msgstatus();
        }
        return -1;
    }
    /// Makes all earlier friend requests and messages so old that the residents respond to them now.
    void Wait() {
        for (auto& [id, role] : town->roles) {
            for (auto& [from, request] : role.relations.received) request.time -= 10'000;
            for (auto& [from, time] : role.writers) time -= 10'000;
        }
        ResidentFriendships(*town).Update();
    }

    std::filesystem::path folder;
    std::optional<Town> town;
    uint64_t bob = 0;
};

TEST_F(FriendsTest, ARequestSaysHowItWent) {
    EXPECT_EQ(Ask("Ann", "Bob"), 0);
    EXPECT_EQ(Ask("Ann", "Bob"), 0) << "it waits already";
    EXPECT_THAT(RequestsTo("Bob"), ElementsAre("Ann"));
    EXPECT_EQ(Reply("Bob", "Ann", false), 0);
    EXPECT_EQ(StatusOf("Ann", "Bob"), proto::ApplyRefuse);
    EXPECT_THAT(RequestsTo("Bob"), IsEmpty());
    EXPECT_EQ(Reply("Bob", "Ann", true), proto::FriendApplyNotExisted);

    EXPECT_EQ(Ask("Ann", "Bob"), 0);
    EXPECT_EQ(StatusOf("Ann", "Bob"), proto::ApplyTodo);
    EXPECT_EQ(Ask("Bob", "Ann"), 0) << "who asks back accepts";
    EXPECT_EQ(StatusOf("Ann", "Bob"), proto::ApplyAccept);
    EXPECT_EQ(StatusOf("Bob", "Ann"), -1);
    EXPECT_EQ(Ask("Ann", "Bob"), proto::AlreadyFriends);

    EXPECT_EQ(End("Bob", "Ann"), 0);
    EXPECT_EQ(End("Ann", "Bob"), proto::FriendNotExisted);
    EXPECT_EQ(StatusOf("Ann", "Bob"), proto::ApplyAccept);

    town->friendships.SetWhoMayAsk(Find("Bob"), "refuse");
    EXPECT_EQ(Ask("Ann", "Bob"), proto::RoleConfigFriendDisableAdd);
    town->friendships.SetWhoMayAsk(Find("Bob"), "no_verify");
    EXPECT_EQ(Ask("Ann", "Bob"), 0);
    EXPECT_EQ(StatusOf("Ann", "Bob"), proto::ApplyAutoAccept);
    EXPECT_THAT(FriendsOf("Bob"), ElementsAre("Ann"));
}

TEST_F(FriendsTest, EverythingOutlivesTheServer) {
    town->AddRole("cem", "Cem", 0);
    Ask("Ann", "Bob");
    Reply("Bob", "Ann", true);
    town->friendships.SetNote(Find("Ann"), bob, "Bob\nfrom work" + std::string(40, '!'));
    town->friendships.SetWhoMayAsk(Find("Bob"), "refuse");
    Ask("Cem", "Ann");
    Ask("Ann", "知夏");
    Wait();
    Ask("Ann", "林深");
    const std::string friends = town->friendships.FriendsOf(Find("Ann")).DebugString();
    const std::string requests = town->friendships.ReceivedRequests(Find("Ann")).DebugString();
    const std::string sent = town->friendships.SentRequests(Find("Ann")).DebugString();
    EXPECT_THAT(friends, testing::HasSubstr("\"Bob from work" + std::string(17, '!') + "\""));

    Restart();
    EXPECT_EQ(town->friendships.FriendsOf(Find("Ann")).DebugString(), friends);
    EXPECT_EQ(town->friendships.ReceivedRequests(Find("Ann")).DebugString(), requests);
    EXPECT_EQ(town->friendships.SentRequests(Find("Ann")).DebugString(), sent);
    EXPECT_EQ(Ask("Cem", "Bob"), proto::RoleConfigFriendDisableAdd);
    EXPECT_EQ(Ask("知夏", "Ann"), proto::AlreadyFriends);
    Wait();
    EXPECT_EQ(StatusOf("Ann", "林深"), proto::ApplyRefuse) << "he was asked before the restart";
}

TEST_F(FriendsTest, ADamagedFileIsKeptAndItsIdsStayTaken) {
    Ask("Ann", "Bob");
    const std::filesystem::path file = folder / "roles.json",
                                copies[] = {folder / "roles.json.damaged1", folder / "roles.json.damaged2"};
    const std::string whole = ReadFile(file), half = whole.substr(0, whole.size() - 20);
    std::string edited = whole;
    edited.replace(edited.find("\"Bob\""), 5, "12345");

    WriteFile(file, edited);
    for (int run = 0; run < 2; ++run) Restart();
    EXPECT_EQ(ReadFile(copies[0]), edited);
    EXPECT_FALSE(std::filesystem::exists(copies[1])) << "once is enough";
    EXPECT_THROW(Find("Bob"), std::invalid_argument);
    town->friendships.SetWhoMayAsk(Find("Ann"), "refuse");
    Restart();
    EXPECT_GT(town->AddRole("eve", "Eve", 1).id, bob);

    WriteFile(file, half);
    Restart();
    EXPECT_EQ(ReadFile(copies[1]), half);
    EXPECT_GT(town->AddRole("eve", "Eve", 1).id, bob);
}

TEST_F(FriendsTest, ResidentsHaveTheirOwnManners) {
    for (const char* name : {"知夏", "林深", "小满"}) EXPECT_EQ(Ask("Ann", name), 0);
    EXPECT_EQ(Ask("Ann", "阿澈"), proto::RoleConfigFriendDisableAdd);
    ResidentFriendships(*town).Update();
    EXPECT_THAT(FriendsOf("Ann"), IsEmpty()) << "nobody answers at once";
    Wait();
    EXPECT_THAT(FriendsOf("Ann"), testing::UnorderedElementsAre("知夏", "小满"));
    EXPECT_EQ(StatusOf("Ann", "林深"), proto::ApplyRefuse);

    for (const char* name : {"知夏", "林深", "小满", "阿澈"}) town->NoteMessage(Find("Bob"), Find(name));
    Wait();
    EXPECT_THAT(RequestsTo("Bob"), ElementsAre("小满"));
    Reply("Bob", "小满", false);
    town->NoteMessage(Find("Bob"), Find("小满"));
    Wait();
    EXPECT_THAT(RequestsTo("Bob"), IsEmpty()) << "she asks once";
}

TEST_F(FriendsTest, WhatCannotBeKeptDoesNotCount) {
    std::filesystem::remove_all(folder);
    EXPECT_THROW(Ask("Ann", "Bob"), std::runtime_error);
    EXPECT_THAT(RequestsTo("Bob"), IsEmpty());
    EXPECT_EQ(StatusOf("Ann", "Bob"), -1);
}

TEST_F(FriendsTest, ListsStaySmall) {
    Role& bobs = Find("Bob");
    for (size_t i = 0; i < Friendships::MostRequests; ++i) {
        const std::string name = "fan " + std::to_string(i);
        town->AddRole(name, name, 0);
        EXPECT_EQ(Ask(name, "Bob"), 0);
    }
    EXPECT_EQ(Ask("Ann", "Bob"), proto::FriendRequestListLimit);
    EXPECT_EQ(Reply("Bob", "fan 7", false), 0);
    EXPECT_EQ(Ask("Ann", "Bob"), 0);
    for (uint64_t id = 1; bobs.relations.friends.size() < Friendships::MostFriends; ++id)
        bobs.relations.friends[id];
    EXPECT_EQ(Reply("Bob", "Ann", true), proto::FriendSrcListLimit);
    EXPECT_THAT(RequestsTo("Bob"), testing::Contains("Ann"));
}

}  // namespace

}  // namespace outside::world
