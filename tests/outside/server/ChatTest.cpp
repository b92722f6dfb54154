#include "client/protocol/Messages.h"
#include "client/protocol/world_biz_object.pb.h"
#include "outside/libs/frame/WebSocketClient.h"
#include "outside/server/Clock.h"
#include "outside/server/File.h"
#include "outside/server/routes/Routes.h"
#include "outside/server/world/Messages.h"
#include "outside/server/world/Visit.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

namespace outside::world {

using nlohmann::json;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

namespace biz = ::QELBase::Proto::BizObject;

constexpr uint64_t Square = 101, Garden = 102;
constexpr const char *World = "world", *SquareChannel = "space-101", *GardenChannel = "space-102";

using Lines = std::vector<std::string>;

Lines LinesOf(const proto::SCMsgPushChatMessageUpd& list) {
    Lines lines;
    for (const auto& message : list.messages())
        lines.push_back(message.fromrolename() + ": " + message.simpletext() + message.richtext());
    return lines;
}

/// A user in the world, with the same kind of connection as in the native library.
class Guest {
public:
    struct Reply {
        int status;
        std::string data;
    };

    Guest(const LocalServer& server, const std::string& name, uint64_t space = Square) {
        server.Options().accounts->Set(name, "token");
        EXPECT_TRUE(m_socket.Connect(server.Url("/world"), Limit()));
        Send("world_login", {"direct", name, "token", 0, ""});
        if (Ask("world_get_role_list").data.empty())
            Ask("world_create_role", {name, 1, 1, 0, json::array(), "", ""});
        id = std::stoull(Ask("world_get_current_role_id").data);
        GoTo(space);
    }

    Reply Ask(const std::string& call, const json& arguments = json::array(),
              const std::string& behind = "") {
        Send(call, arguments, behind);
        for (;;) {
            auto [head, data] = Receive();
            if (head.value("id", 0) == m_last) return {head.at("status"), data};
        }
    }
    /// Sends a request that gets no response.
    void Tell(const std::string& call) { Send(call, json::array()); }
    template <typename Message>
    Message Get(const std::string& call, const json& arguments = json::array()) {
        const Reply reply = Ask(call, arguments);
        EXPECT_EQ(reply.status, 0) << call;
        Message message;
        EXPECT_TRUE(message.ParseFromString(reply.data));
        return message;
    }

    void GoTo(uint64_t space) {
        EXPECT_EQ(Ask("world_enter_world_space", {1, space, 0, ""}).status, 0);
        // After this response, the server sends events about the user's arrival in the space. They come
        // before the response to any later request, so send a request and wait for its response.
        Ask("world_get_current_role_id");
    }
    int Write(const Guest& to, const std::string& text) {
        return Ask("world_send_c2c_text_message", {to.id, text}).status;
    }
    int WriteIn(const char* channel, const std::string& text) {
        return Ask("world_send_channel_text_message", {channel, text}).status;
    }
    Lines History(uint64_t with, int size = 50, uint64_t before = 0) {
        return LinesOf(
            Get<proto::SCMsgPushChatMessageUpd>("world_get_c2c_history_message", {with, size, before}));
    }
    int CountUnread() {
        return Get<biz::QELUnReadChatMessageCount>("world_get_unread_c2c_message_count").count();
    }

    /// Returns what the server has sent by itself since the last call: chat messages, and the channels that
    /// the user has entered or left.
    Lines TakeEvents() {
        Ask("world_get_current_role_id");
        return std::exchange(m_news, {});
    }
    /// Waits for the next line of TakeEvents(), and returns it.
    std::string AwaitEvent() {
        while (m_news.empty()) Receive();
        const std::string first = m_news.front();
        m_news.erase(m_news.begin());
        return first;
    }

    uint64_t id = 0;
    /// Token with which a new connection can continue this user's visit after the old connection has broken.
    std::string resume;
    /// End of the user's ban in seconds since 1970, as the server has sent it at the last entry into a space.
    /// 0 without a ban.
    int64_t bannedUntil = -1;

private:
    static WebSocketClient::Time Limit() {
        return std::chrono::steady_clock::now() + std::chrono::seconds(10);
    }

    void Send(const std::string& call, const json& arguments, const std::string& behind = "") {
        const std::string request = json{{"id", ++m_last}, {"call", call}, {"args", arguments}}.dump();
        m_socket.Send(behind.empty() ? request : request + "\n" + behind);
    }
    std::pair<json, std::string> Receive() {
        std::string message;
        if (!m_socket.Receive(message, Limit())) throw std::runtime_error("the server says nothing");
        const size_t end = message.find('\n');
        const json head = json::parse(message.substr(0, end));
        const std::string data = message.substr(end + 1);
        resume = head.value("resume", resume);
        if (head.value("event", "") == "message") Note(head.at("type"), data);
        if (head.value("event", "") == "world" && head.at("type") == Visit::Entered) NoteBan(data);
        if (head.value("event", "") == "world" && head.at("type") == Visit::Interaction)
            m_news.push_back(proto::Parse<proto::SCInteractionUpd>(data)->strcmd());
        return {head, data};
    }
    void Note(int type, const std::string& data) {
        proto::ChannelBaseInfo channel;
        proto::SCMsgPushChatMessageUpd list;
        if (type == 1 && list.ParseFromString(data)) {
            for (const std::string& line : LinesOf(list)) m_news.push_back(line);
        } else if (channel.ParseFromString(data)) {
            m_news.push_back((type == 2 ? "enters " : "leaves ") + channel.channelid());
        }
    }

    void NoteBan(const std::string& data) {
        proto::SCEnterWordSpaceUpd entered;
        object::MsgVarNumber until;
        EXPECT_TRUE(entered.ParseFromString(data));
        const auto& own = entered.msgplayer().msgplayer().msgchar().msgmapobj().msgobject().varpool();
        EXPECT_TRUE(
            until.ParseFromString(own.mapallvars().at("user.forbidchat.unforbid_time").anyvar().byval()));
        bannedUntil = until.i64val();
    }

    WebSocketClient m_socket;
    int m_last = 0;
    Lines m_news;
};

class ChatTest : public testing::Test {
protected:
    ChatTest() {
        std::string pattern = testing::TempDir() + "ostrel-chat-XXXXXX";
        folder = mkdtemp(pattern.data());
        WriteFile(folder / "unsayable.json", R"(["Rude"])");
        WriteFile(folder / "people.json",
                  R"({"others":{"says":["Hello, {name}!","Yes.","No."],"greets":["Welcome, {name}!"]}})");
        Restart(0);
    }
    ~ChatTest() override {
        server.reset();
        std::filesystem::remove_all(folder);
    }

    void Restart(int residents) {
        server.reset();
        server.emplace(ServerOptions{.answersFolder = folder,
                                     .rolesFile = folder / "roles.json",
                                     .messagesFile = folder / "messages.txt",
                                     .residents = residents});
        AddRoutes(*server);
        server->Start();
    }

    std::filesystem::path folder;
    std::optional<LocalServer> server;
};

TEST_F(ChatTest, OnlyTheTwoSidesReadAPrivateTalk) {
    Guest ann(*server, "Ann"), bob(*server, "Bob"), eve(*server, "Eve");
    bob.TakeEvents();
    eve.TakeEvents();
    EXPECT_EQ(ann.Write(bob, "a secret"), 0);
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: a secret"));
    EXPECT_THAT(ann.History(bob.id), ElementsAre("Ann: a secret"));
    EXPECT_THAT(eve.TakeEvents(), IsEmpty());
    EXPECT_THAT(eve.History(ann.id), IsEmpty());
    for (const std::string& channel : {std::string(), std::to_string(ann.id), std::string(GardenChannel)})
        EXPECT_EQ(eve.Ask("world_get_channel_history_message", {channel, 50, 0}).status,
                  proto::MessageUserNotInChannel);
    EXPECT_NE(ann.Write(ann, "to myself"), 0);
}

TEST_F(ChatTest, ChannelsFollowWhoGoesToAnotherSpace) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("enters world", "enters space-101"));
    bob.TakeEvents();
    ann.GoTo(Garden);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves space-101", "enters space-102"));
    EXPECT_EQ(ann.WriteIn(SquareChannel, "still here?"), proto::MessageUserNotInChannel);
    EXPECT_EQ(bob.WriteIn(SquareChannel, "hello, square"), 0);
    EXPECT_EQ(bob.WriteIn(World, "hello, world"), 0);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("Bob: hello, world"));
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Bob: hello, square", "Bob: hello, world"));

    EXPECT_EQ(ann.Ask("world_leave_channel", {World}).status, 0);
    EXPECT_EQ(bob.WriteIn(World, "anybody?"), 0);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves world"));
    ann.GoTo(Square);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves space-102", "enters world", "enters space-101"));
    const auto list = ann.Get<proto::SCMsgPullChannelListRes>("world_get_channel_list");
    ASSERT_EQ(list.channels_size(), 2);
    EXPECT_EQ(list.channels(0).channelid(), World);
    EXPECT_EQ(ann.Get<proto::SCMsgPullSystemChannelListRes>("world_get_system_channel_list").channels_size(),
              1);
}

TEST_F(ChatTest, WhatMayNotBeSaidReachesNobody) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    bob.TakeEvents();
    const auto letters = [](size_t count) {
        std::string text;
        while (count-- > 0) text += "好";
        return text;
    };
    EXPECT_EQ(ann.Write(bob, letters(500)), 0);
    EXPECT_EQ(ann.Write(bob, letters(501)), proto::MessageNotSupport);
    EXPECT_EQ(ann.Write(bob, " \n\t　"), proto::MessageChatEmpty);
    for (const char* blank : {"", "\u2060", "\uFEFF", "\u3164", "\u00AD", "\u202E\u200F", "\u2003 \u2800"})
        EXPECT_EQ(ann.Write(bob, blank), proto::MessageChatEmpty);
    EXPECT_EQ(ann.Write(bob, "two\r\nlines\u202E\x7F"), 0);
    const auto isRefused = [&](const char* text) {
        return ann.Get<biz::QELSendChatMessageRes>("world_send_c2c_text_message", {bob.id, text})
            .issensitive();
    };
    EXPECT_TRUE(isRefused("how rUDe!"));
    WriteFile(folder / "unsayable.json", R"(["other"])");
    EXPECT_FALSE(isRefused("how rude!"));
    EXPECT_TRUE(isRefused("another"));
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: " + letters(500), "Ann: two  lines ", "Ann: how rude!"));

    EXPECT_EQ(ann.Ask("world_send_c2c_rich_text_message", {bob.id, "<b>bold</b>"}).status, 0);
    const auto list =
        bob.Get<proto::SCMsgPushChatMessageUpd>("world_get_c2c_history_message", {ann.id, 1, 0});
    EXPECT_EQ(list.messages(0).contenttype(), proto::EnumMessageContentType_RTF);
    EXPECT_EQ(list.messages(0).richtext(), "<b>bold</b>");
}

TEST_F(ChatTest, ABanClosesTheChannelsOnly) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_EQ(ann.WriteIn(World, "hello"), 0);
    EXPECT_EQ(ann.Ask("world_chat_forbid", {"words"}).status, 0);
    for (const char* channel : {World, SquareChannel})
        EXPECT_EQ(ann.WriteIn(channel, "hello"), proto::MessageUserAlreadyNoSpeaking);
    EXPECT_EQ(ann.Write(bob, "they don't hear me"), 0);
    EXPECT_EQ(ann.bannedUntil, 0);
    ann.GoTo(Garden);
    EXPECT_GT(ann.bannedUntil, static_cast<int64_t>(UtcMilliseconds() / 1000));
    EXPECT_EQ(bob.WriteIn(World, "hello"), 0);
}

TEST_F(ChatTest, TalksOutliveTheServer) {
    using namespace std::string_literals;
    const std::string empty = "RIFF....WAVEdata\0\0\0\0"s, wav = "RIFF....WAVELIST\1\0\0\0..data\2\0\0\0ah"s;
    {
        Guest ann(*server, "Ann"), bob(*server, "Bob");
        for (const char* text : {"1", "2", "3", "4"}) EXPECT_EQ(ann.Write(bob, text), 0);
        const auto list =
            bob.Get<proto::SCMsgPushChatMessageUpd>("world_get_c2c_history_message", {ann.id, 50, 0});
        bob.Ask("world_mark_c2c_message_as_read_by_ids", {ann.id, {list.messages(2).id()}});
        bob.Ask("world_mark_c2c_message_as_read_by_timestamp", {ann.id, list.messages(0).timestamp()});
        EXPECT_EQ(bob.CountUnread(), 2);
        const std::vector<std::pair<int, std::string>> refused = {
            {3, "no sound"}, {3, empty}, {3, wav + std::string(2 << 20, ' ')}, {0, wav}, {61, wav}};
        for (const auto& [seconds, sound] : refused)
            EXPECT_EQ(ann.Ask("world_send_c2c_voice_message", {bob.id, "/a.wav", seconds}, sound).status,
                      proto::VoiceTypeNotSupport);
        const auto sent = ann.Ask("world_send_c2c_voice_message", {bob.id, "/a.wav", 3}, wav);
        biz::QELSendChatMessageRes answer;
        EXPECT_TRUE(answer.ParseFromString(sent.data));
        EXPECT_EQ(answer.localpath(), "/a.wav");
        EXPECT_EQ(Fetch(answer.voiceurl()).body, wav);
        EXPECT_EQ(Fetch(server->Url("/voices/../messages.txt")).status, 404);
        EXPECT_EQ(std::filesystem::status(folder / "messages").permissions(),
                  std::filesystem::perms::owner_all);
    }
    // The server's machine crashed while a message was being written to the file.
    AppendToFile(folder / "messages.txt", "\nCAEQAhgBIAEo");
    for (int run = 0; run < 2; ++run) {
        Restart(0);
        Guest bob(*server, "Bob"), ann(*server, "Ann");
        EXPECT_EQ(bob.CountUnread(), 3 + run);
        EXPECT_EQ(ann.Write(bob, "later"), 0);
        const std::string voice = bob.History(ann.id)[4].substr(std::string("Ann: ").size());
        EXPECT_EQ(Fetch(voice.substr(0, voice.size() - 1)).body, wav);
        bob.TakeEvents();
        bob.Tell("world_pull_c2c_offline_message");
        const Lines later(1 + run, "Ann: later");
        Lines unread = {"Ann: 2", "Ann: 4", "Ann: " + voice};
        unread.insert(unread.end(), later.begin(), later.end());
        EXPECT_EQ(bob.TakeEvents(), unread);
    }
}

TEST_F(ChatTest, NobodyNewReadsWhatTheLostRolesHaveSaid) {
    uint64_t last = 0;
    {
        Guest ann(*server, "Ann"), bob(*server, "Bob");
        ann.Write(bob, "a secret");
        last = bob.id;
    }
    server.reset();
    std::filesystem::remove(folder / "roles.json");
    Restart(0);
    EXPECT_GT(Guest(*server, "Eve").id, last);
}

TEST_F(ChatTest, NobodyTakesTheNameOfAnother) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    bob.TakeEvents();
    constexpr int Refused = 1038;
    const auto change = [](Guest& guest, const json& name) {
        return guest
            .Ask("world_change_role", {name, nullptr, nullptr, nullptr, json::array(), nullptr, nullptr})
            .status;
    };
    using namespace std::string_literals;
    for (const std::string& name : {"Bob"s, "B\u200Bob "s, "Bob\U0001D173"s, ""s, "\u3164"s, "thirteenlette"s,
                                    "\u202EboB"s, "Eve\0"s, "E\u2028ve"s, "诺洛"s, "向导阿远"s}) {
        EXPECT_EQ(ann.Ask("world_check_role_name", {name}).status, Refused) << name;
        EXPECT_EQ(ann.Ask("world_create_role", {name, 1, 1, 0, json::array(), "", ""}).status, Refused);
        EXPECT_EQ(change(ann, name), Refused) << name;
    }
    EXPECT_EQ(change(ann, nullptr), 0);
    ann.Write(bob, "it's me");
    EXPECT_EQ(change(ann, "twelveletter"), 0);
    ann.Write(bob, "still me");
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: it's me", "twelveletter: still me"));

    // Names that already exist stay valid, even if they would be refused now.
    server.reset();
    std::string roles = ReadFile(folder / "roles.json");
    WriteFile(folder / "roles.json", roles.replace(roles.find("twelveletter"), 12, "\u202Eold"));
    Restart(0);
    Guest later(*server, "Ann");
    EXPECT_EQ(later.id, ann.id);
    EXPECT_EQ(change(later, "\u202Eold"), 0);
}

TEST_F(ChatTest, ARoleIsPlayedByTheLastWhoSignedIn) {
    Guest bob(*server, "Bob");
    const uint64_t first = [&] {
        Guest ann(*server, "Ann");
        EXPECT_EQ(ann.Ask("world_create_role", {"Anna", 1, 1, 0, json::array(), "", ""}).status, 0);
        return ann.id;
    }();
    const auto write = [&] { return bob.Ask("world_send_c2c_text_message", {first, "hello"}).status; };
    EXPECT_EQ(write(), 0) << "nobody plays the role";

    Guest phone(*server, "Ann");
    phone.TakeEvents();
    {
        Guest desktop(*server, "Ann");
        EXPECT_EQ(phone.AwaitEvent(), "$replace_logout");
        desktop.TakeEvents();
        write();
        EXPECT_THAT(desktop.TakeEvents(), ElementsAre("Bob: hello"));
    }
    EXPECT_NE(phone.Ask("world_get_role_list").status, 0) << "it has signed out";
    EXPECT_EQ(write(), 0);
}

TEST_F(ChatTest, WhoReturnsHearsWhoHasLeftAndEndsTheOldConnection) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    ann.Ask("world_active_role");
    // On a connection that has silently broken, Ann wouldn't hear of this.
    bob.GoTo(Garden);
    {
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        std::string answer;
        WebSocketClient late;
        ASSERT_TRUE(late.Connect(server->Url("/world"), limit));
        late.Send(json{{"id", 1}, {"call", "world_resume"}, {"args", {ann.resume}}}.dump());
        ASSERT_TRUE(late.Receive(answer, limit));
        const auto isNearby = [&] {
            const json head = json::parse(answer.substr(0, answer.find('\n')));
            return head.value("event", "") == "world" && head.at("type") == Visit::NearbyUpd;
        };
        while (!isNearby()) ASSERT_TRUE(late.Receive(answer, limit));
        const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(answer.substr(answer.find('\n') + 1));
        ASSERT_EQ(nearby->arrdelids_size(), 1);
        EXPECT_EQ(nearby->arrdelids(0).nid(), bob.id);
    }
    EXPECT_THROW(ann.Ask("world_get_role_list"), std::runtime_error) << "she would stand there unseen";
}

TEST_F(ChatTest, ThoseWhoLiveHereAnswerOnceForSeveralLines) {
    Restart(2);
    Guest ann(*server, "Ann");
    ann.TakeEvents();
    const uint64_t first = 100'001;
    const auto write = [&] { return ann.Ask("world_send_c2c_text_message", {first, "hi"}).status; };
    for (int i = 0; i < 300; ++i) ASSERT_EQ(write(), 0);
    EXPECT_EQ(ann.AwaitEvent(), "阿澈: Hello, Ann!");
    write();
    EXPECT_EQ(ann.AwaitEvent(), "阿澈: Yes.");
    // The resident, a character that the server controls, answers with a voice message of the same length.
    using namespace std::string_literals;
    ann.Ask("world_send_c2c_voice_message", {first, "/a.wav", 3}, "RIFF....WAVEdata\2\0\0\0ah"s);
    EXPECT_THAT(ann.AwaitEvent(), testing::EndsWith(".wav3"));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(ann.WriteIn(SquareChannel, "good evening"), 0);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("Ann: good evening", "Ann: good evening", "Ann: good evening"));
    EXPECT_THAT(ann.AwaitEvent(), testing::EndsWith(": Welcome, Ann!"));
}

TEST(Messages, PagesLoseNothing) {
    Messages messages;
    const auto say = [&](uint64_t from, uint64_t to) {
        proto::ChatMessage message;
        message.set_fromroleid(from);
        message.set_touserroleid(to);
        return messages.Add(message).id();
    };
    for (int i = 0; i < 30; ++i) say(i % 2 ? 1 : 2, i % 2 ? 2 : 1), say(1, 3);
    std::vector<uint64_t> ids;
    for (uint64_t before = 0;;) {
        const Messages::Page page = messages.PrivateMessages(2, 1, 7, before);
        if (page.empty()) break;
        before = page.front()->timestamp();
        for (size_t i = page.size(); i-- > 0;) ids.push_back(page[i]->id());
    }
    EXPECT_EQ(ids.size(), 30u);
    EXPECT_TRUE(std::ranges::is_sorted(ids, std::greater<>()));

    // UnreadMessages() returns the newest messages of all senders together.
    const uint64_t last[] = {say(1, 3), say(2, 3)};
    EXPECT_TRUE(std::ranges::equal(messages.UnreadMessages(3, 2), last, {}, &proto::ChatMessage::id));
}

}  // namespace

}  // namespace outside::world
