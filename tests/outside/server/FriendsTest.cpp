#include "outside/server/File.h"
#include "outside/server/LiveFile.h"
#include "outside/server/world/Residents.h"

#include <gmock/gmock.h>

namespace outside::world {

using proto::Success;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// How the residents treat friend requests: 阿澈 gets none, 小满 sends one to users who write to her, and
/// 林深 refuses them. 知夏 isn't in the list and accepts them.
constexpr const char* People =
    R"({"阿澈": {"friend": "closed"}, "小满": {"friend": "asks"}, "林深": {"friend": "refuses"}})";

/// Fixture with a town that keeps its users after a restart. It has the users Ann and Bob, who aren't friends
/// and have sent no requests. Four residents, characters that the server controls, are on its square: 阿澈,
/// 小满, 林深 and 知夏.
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

    /// Creates the town anew from the files, as at the server's next start.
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

    // The next three functions return the status that the client gets: Success, or why nothing changed.

    int SendRequest(const std::string& from, const std::string& to) {
        int result = -1;
        town->friendships.RequestFriendship(Find(from), Find(to), [&](int status) { result = status; });
        return result;
    }
    /// Lets `name` answer the request of `asker`. `accepts`: Accept or Refuse.
    int AnswerRequest(const std::string& name, const std::string& asker, bool accepts) {
        int result = -1;
        town->friendships.AnswerRequest(Find(name), Find(asker), accepts,
                                        [&](int status) { result = status; });
        return result;
    }
    int EndFriendship(const std::string& one, const std::string& other) {
        int result = -1;
        town->friendships.End(Find(one), Find(other), [&](int status) { result = status; });
        return result;
    }

    void MakeFriends(const std::string& one, const std::string& other) {
        SendRequest(one, other);
        AnswerRequest(other, one, Accept);
    }
    std::vector<std::string> FriendsOf(const std::string& name) {
        std::vector<std::string> names;
        const auto list = town->friendships.FriendsOf(Find(name));
        for (const auto& one : list.msglist().arrfriends()) names.push_back(one.strusername());
        return names;
    }
    /// Returns who has sent a request to this user that isn't answered yet.
    std::vector<std::string> RequestsTo(const std::string& name) {
        std::vector<std::string> names;
        const auto list = town->friendships.ReceivedRequests(Find(name));
        for (const auto& one : list.msglist().arrapplys()) names.push_back(one.strusername());
        return names;
    }
    /// Returns the status of the last request from one user to another, as the sender sees it.
    int RequestStatus(const std::string& from, const std::string& to) {
        const auto list = town->friendships.SentRequests(Find(from));
        for (const auto& one : list.msglist()) {
            if (one.strusername() == to) return one.msgstatus();
        }
        return NoRequest;
    }
    /// Makes all earlier friend requests and messages 10 s older, and lets the residents respond to them.
    /// They take up to 4 s for this.
    void LetResidentsRespond() {
        for (auto& [id, role] : town->roles) {
            for (auto& [from, request] : role.relations.received) request.time -= 10'000;
            for (auto& [from, time] : role.writers) time -= 10'000;
        }
        ResidentFriendships(*town).Update();
    }

    static constexpr bool Accept = true, Refuse = false;
    /// The result of RequestStatus() if there is no request.
    static constexpr int NoRequest = -1;
    std::filesystem::path folder;
    std::optional<Town> town;
    /// Bob's role id.
    uint64_t bob = 0;
};

TEST_F(FriendsTest, RefusedRequestCanBeRepeatedAndAcceptedByAskingBack) {
    // Ann asks twice, but Bob sees one request. He refuses it, and can't accept it any more.
    EXPECT_EQ(SendRequest("Ann", "Bob"), Success);
    EXPECT_EQ(SendRequest("Ann", "Bob"), Success);
    EXPECT_THAT(RequestsTo("Bob"), ElementsAre("Ann"));
    EXPECT_EQ(AnswerRequest("Bob", "Ann", Refuse), Success);
    EXPECT_EQ(RequestStatus("Ann", "Bob"), proto::ApplyRefuse);
    EXPECT_THAT(RequestsTo("Bob"), IsEmpty());
    EXPECT_EQ(AnswerRequest("Bob", "Ann", Accept), proto::FriendApplyNotExisted);

    // Ann asks again. Bob accepts by asking her.
    EXPECT_EQ(SendRequest("Ann", "Bob"), Success);
    EXPECT_EQ(RequestStatus("Ann", "Bob"), proto::ApplyTodo);
    EXPECT_EQ(SendRequest("Bob", "Ann"), Success);
    EXPECT_EQ(RequestStatus("Ann", "Bob"), proto::ApplyAccept);
    EXPECT_EQ(RequestStatus("Bob", "Ann"), NoRequest);
    EXPECT_EQ(SendRequest("Ann", "Bob"), proto::AlreadyFriends);
}

TEST_F(FriendsTest, FormerFriendCanRefuseOrAcceptAllRequests) {
    MakeFriends("Ann", "Bob");
    EXPECT_EQ(EndFriendship("Bob", "Ann"), Success);
    EXPECT_EQ(EndFriendship("Ann", "Bob"), proto::FriendNotExisted);
    EXPECT_EQ(RequestStatus("Ann", "Bob"), proto::ApplyAccept) << "the old request must still be listed";

    town->friendships.SetWhoMayAsk(Find("Bob"), "refuse");
    EXPECT_EQ(SendRequest("Ann", "Bob"), proto::RoleConfigFriendDisableAdd);

    // Now Bob's client accepts requests without asking him.
    town->friendships.SetWhoMayAsk(Find("Bob"), "no_verify");
    EXPECT_EQ(SendRequest("Ann", "Bob"), Success);
    EXPECT_EQ(RequestStatus("Ann", "Bob"), proto::ApplyAutoAccept);
    EXPECT_THAT(FriendsOf("Bob"), ElementsAre("Ann"));
}

TEST_F(FriendsTest, NoteAboutAFriendIsCutToOneLineOf30Characters) {
    MakeFriends("Ann", "Bob");

    town->friendships.SetNote(Find("Ann"), bob, "Bob\nfrom work" + std::string(40, '!'));

    // "Bob from work" has 13 characters, so 17 are left.
    EXPECT_THAT(town->friendships.FriendsOf(Find("Ann")).DebugString(),
                testing::HasSubstr("\"Bob from work" + std::string(17, '!') + "\""));
}

TEST_F(FriendsTest, FriendsRequestsAndSettingsSurviveARestart) {
    // Ann's friends are Bob and the resident 知夏. Cem asks her, and she asks the resident 林深.
    MakeFriends("Ann", "Bob");
    town->friendships.SetNote(Find("Ann"), bob, "Bob from work");
    town->AddRole("cem", "Cem", 0);
    SendRequest("Cem", "Ann");
    SendRequest("Ann", "知夏");
    LetResidentsRespond();
    SendRequest("Ann", "林深");
    const auto describeAnnsLists = [&] {
        const Role& ann = Find("Ann");
        return town->friendships.FriendsOf(ann).DebugString() +
               town->friendships.ReceivedRequests(ann).DebugString() +
               town->friendships.SentRequests(ann).DebugString();
    };
    const std::string listsBefore = describeAnnsLists();
    town->friendships.SetWhoMayAsk(Find("Bob"), "refuse");

    Restart();

    EXPECT_EQ(describeAnnsLists(), listsBefore);
    EXPECT_EQ(SendRequest("Cem", "Bob"), proto::RoleConfigFriendDisableAdd);

    // The residents also remember their friend and their request.
    EXPECT_EQ(SendRequest("知夏", "Ann"), proto::AlreadyFriends);
    LetResidentsRespond();
    EXPECT_EQ(RequestStatus("Ann", "林深"), proto::ApplyRefuse);
}

TEST_F(FriendsTest, DamagedRolesFileIsCopiedAndItsIdsStayTaken) {
    SendRequest("Ann", "Bob");  // saves the file
    const std::filesystem::path file = folder / "roles.json", firstCopy = folder / "roles.json.damaged1",
                                secondCopy = folder / "roles.json.damaged2";
    const std::string whole = ReadFile(file), cutOff = whole.substr(0, whole.size() - 20);
    std::string withoutBobsName = whole;
    withoutBobsName.replace(withoutBobsName.find("\"Bob\""), 5, "12345");

    // Without a name, Bob's role can't be read. The file is copied once, even after two starts.
    WriteFile(file, withoutBobsName);
    for (int run = 0; run < 2; ++run) Restart();
    EXPECT_EQ(ReadFile(firstCopy), withoutBobsName);
    EXPECT_FALSE(std::filesystem::exists(secondCopy));
    EXPECT_THROW(Find("Bob"), std::invalid_argument);

    // This saves the file without Bob's role, so only the copy still has his id.
    town->friendships.SetWhoMayAsk(Find("Ann"), "refuse");
    Restart();
    EXPECT_GT(town->AddRole("eve", "Eve", 1).id, bob);

    // The next damaged file gets another copy.
    WriteFile(file, cutOff);
    Restart();
    EXPECT_EQ(ReadFile(secondCopy), cutOff);
    EXPECT_GT(town->AddRole("eve", "Eve", 1).id, bob);
}

TEST_F(FriendsTest, EachResidentAcceptsRefusesOrForbidsRequests) {
    for (const char* name : {"知夏", "林深", "小满"}) EXPECT_EQ(SendRequest("Ann", name), Success);
    EXPECT_EQ(SendRequest("Ann", "阿澈"), proto::RoleConfigFriendDisableAdd);

    // Residents take 2 s or more before they answer.
    ResidentFriendships(*town).Update();
    EXPECT_THAT(FriendsOf("Ann"), IsEmpty());

    LetResidentsRespond();
    EXPECT_THAT(FriendsOf("Ann"), testing::UnorderedElementsAre("知夏", "小满"));
    EXPECT_EQ(RequestStatus("Ann", "林深"), proto::ApplyRefuse);
}

TEST_F(FriendsTest, ResidentAsksForFriendshipOnceAfterAMessage) {
    // Bob writes to all residents. Only 小满 then asks for his friendship.
    for (const char* name : {"知夏", "林深", "小满", "阿澈"}) town->NoteMessage(Find("Bob"), Find(name));
    LetResidentsRespond();
    EXPECT_THAT(RequestsTo("Bob"), ElementsAre("小满"));

    // Bob refuses, and writes to her again.
    AnswerRequest("Bob", "小满", Refuse);
    town->NoteMessage(Find("Bob"), Find("小满"));
    LetResidentsRespond();
    EXPECT_THAT(RequestsTo("Bob"), IsEmpty());
}

TEST_F(FriendsTest, RequestThatCannotBeSavedIsUndone) {
    // Without its folder, the roles file can't be written.
    std::filesystem::remove_all(folder);

    EXPECT_THROW(SendRequest("Ann", "Bob"), std::runtime_error);

    EXPECT_THAT(RequestsTo("Bob"), IsEmpty());
    EXPECT_EQ(RequestStatus("Ann", "Bob"), NoRequest);
}

TEST_F(FriendsTest, FullRequestListTakesNoMoreUntilOneIsAnswered) {
    for (size_t i = 0; i < Friendships::MostRequests; ++i) {
        const std::string name = "fan " + std::to_string(i);
        town->AddRole(name, name, 0);
        EXPECT_EQ(SendRequest(name, "Bob"), Success);
    }
    EXPECT_EQ(SendRequest("Ann", "Bob"), proto::FriendRequestListLimit);

    EXPECT_EQ(AnswerRequest("Bob", "fan 7", Refuse), Success);
    EXPECT_EQ(SendRequest("Ann", "Bob"), Success);
}

TEST_F(FriendsTest, RequestStaysOpenIfTheFriendListIsFull) {
    SendRequest("Ann", "Bob");
    // Fill Bob's list with ids that belong to nobody.
    auto& bobsFriends = Find("Bob").relations.friends;
    for (uint64_t id = 1; bobsFriends.size() < Friendships::MostFriends; ++id) bobsFriends[id];

    EXPECT_EQ(AnswerRequest("Bob", "Ann", Accept), proto::FriendSrcListLimit);

    EXPECT_THAT(RequestsTo("Bob"), testing::Contains("Ann"));
}

}  // namespace

}  // namespace outside::world
