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

using namespace std::string_literals;
using nlohmann::json;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

namespace biz = ::QELBase::Proto::BizObject;

constexpr uint64_t Square = 101, Garden = 102;
constexpr const char *World = "world", *SquareChannel = "space-101", *GardenChannel = "space-102";

using Lines = std::vector<std::string>;

/// Returns each message as "sender: text". The text of a voice message is the recording's address, followed
/// by its length in seconds.
Lines LinesOf(const proto::SCMsgPushChatMessageUpd& list) {
    Lines lines;
    for (const auto& message : list.messages())
        lines.push_back(message.fromrolename() + ": " + message.simpletext() + message.richtext());
    return lines;
}

/// A user in the world, with the same kind of connection as in the native library. The constructor signs the
/// user in, creates the user's role (a character in the world) if there's none, and enters the space.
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

    /// Sends a request and returns the response. `behind`: bytes that follow the request, such as a
    /// recording.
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

/// Fixture with a running server that has no residents and no messages yet. It refuses the word "Rude" in
/// messages. Residents, the characters that the server controls, come with Restart().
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

    /// Stops the server, and starts it with the same files: roles, messages and answers.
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

TEST_F(ChatTest, PrivateMessageIsReadOnlyByItsTwoSides) {
    Guest ann(*server, "Ann"), bob(*server, "Bob"), eve(*server, "Eve");
    bob.TakeEvents();
    eve.TakeEvents();

    EXPECT_EQ(ann.Write(bob, "a secret"), 0);

    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: a secret"));
    EXPECT_THAT(ann.History(bob.id), ElementsAre("Ann: a secret"));
    EXPECT_THAT(eve.TakeEvents(), IsEmpty());
    EXPECT_THAT(eve.History(ann.id), IsEmpty());

    // Eve also can't read channels that she isn't in: one without a name, one that is named like Ann's id,
    // and the one of another space.
    for (const std::string& channel : {std::string(), std::to_string(ann.id), std::string(GardenChannel)}) {
        EXPECT_EQ(eve.Ask("world_get_channel_history_message", {channel, 50, 0}).status,
                  proto::MessageUserNotInChannel)
            << channel;
    }

    // A message to oneself is refused.
    EXPECT_NE(ann.Write(ann, "to myself"), 0);
}

TEST_F(ChatTest, GoingToAnotherSpaceChangesTheSpaceChannel) {
    Guest ann(*server, "Ann", Square), bob(*server, "Bob", Square);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("enters world", "enters space-101"));
    bob.TakeEvents();

    ann.GoTo(Garden);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves space-101", "enters space-102"));

    // Ann can't write in the square's channel any more, and doesn't get its messages.
    EXPECT_EQ(ann.WriteIn(SquareChannel, "still here?"), proto::MessageUserNotInChannel);
    EXPECT_EQ(bob.WriteIn(SquareChannel, "hello, square"), 0);
    EXPECT_EQ(bob.WriteIn(World, "hello, world"), 0);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("Bob: hello, world"));
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Bob: hello, square", "Bob: hello, world"));
}

TEST_F(ChatTest, LeavingTheWorldChannelLastsUntilTheNextSpace) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    ann.GoTo(Garden);
    ann.TakeEvents();

    // Ann leaves the world's channel, and doesn't get Bob's message.
    EXPECT_EQ(ann.Ask("world_leave_channel", {World}).status, 0);
    EXPECT_EQ(bob.WriteIn(World, "anybody?"), 0);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves world"));

    // In the next space, she is in the world's channel again.
    ann.GoTo(Square);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves space-102", "enters world", "enters space-101"));
    const auto list = ann.Get<proto::SCMsgPullChannelListRes>("world_get_channel_list");
    ASSERT_EQ(list.channels_size(), 2);
    EXPECT_EQ(list.channels(0).channelid(), World);
    EXPECT_EQ(ann.Get<proto::SCMsgPullSystemChannelListRes>("world_get_system_channel_list").channels_size(),
              1);
}

TEST_F(ChatTest, MessageTextIsLimitedAndCleaned) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    bob.TakeEvents();
    const auto repeatCharacter = [](size_t count) {
        std::string text;
        while (count-- > 0) text += "好";
        return text;
    };
    struct Case {
        const char* name;
        std::string text;
        int status;
        /// What Bob gets: nothing if the message is refused.
        Lines delivered = {};
    };
    const Case cases[] = {
        {"500 characters", repeatCharacter(500), 0, {"Ann: " + repeatCharacter(500)}},
        {"501 characters", repeatCharacter(501), proto::MessageNotSupport},
        {"control characters", "two\r\nlines\u202E\x7F", 0, {"Ann: two  lines "}},
        {"no text", "", proto::MessageChatEmpty},
        {"space, line break, tab and wide space", " \n\t　", proto::MessageChatEmpty},
        {"word joiner", "\u2060", proto::MessageChatEmpty},
        {"byte order mark", "\uFEFF", proto::MessageChatEmpty},
        {"Hangul filler", "\u3164", proto::MessageChatEmpty},
        {"soft hyphen", "\u00AD", proto::MessageChatEmpty},
        {"marks for the writing direction", "\u202E\u200F", proto::MessageChatEmpty},
        {"em space and empty Braille cell", "\u2003 \u2800", proto::MessageChatEmpty},
    };
    for (const auto& [name, text, status, delivered] : cases) {
        EXPECT_EQ(ann.Write(bob, text), status) << name;
        EXPECT_EQ(bob.TakeEvents(), delivered) << name;
    }
}

TEST_F(ChatTest, MessageWithProhibitedWordIsNotDelivered) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    bob.TakeEvents();
    const auto sendAndIsProhibited = [&](const char* text) {
        return ann.Get<biz::QELSendChatMessageRes>("world_send_c2c_text_message", {bob.id, text})
            .issensitive();
    };

    // The fixture's unsayable.json has the word "Rude". Upper and lower case don't matter.
    EXPECT_TRUE(sendAndIsProhibited("how rUDe!"));

    // An edited list applies at once, and also to parts of words.
    WriteFile(folder / "unsayable.json", R"(["other"])");
    EXPECT_FALSE(sendAndIsProhibited("how rude!"));
    EXPECT_TRUE(sendAndIsProhibited("another"));

    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: how rude!"));
}

TEST_F(ChatTest, RichTextMessageKeepsItsMarkup) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_EQ(ann.Ask("world_send_c2c_rich_text_message", {bob.id, "<b>bold</b>"}).status, 0);
    const auto list =
        bob.Get<proto::SCMsgPushChatMessageUpd>("world_get_c2c_history_message", {ann.id, 1, 0});
    EXPECT_EQ(list.messages(0).contenttype(), proto::EnumMessageContentType_RTF);
    EXPECT_EQ(list.messages(0).richtext(), "<b>bold</b>");
}

TEST_F(ChatTest, BannedUserCanWriteOnlyPrivateMessages) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_EQ(ann.WriteIn(World, "hello"), 0);

    // Ann's client has found prohibited words in her messages, and asks for the ban itself.
    EXPECT_EQ(ann.Ask("world_chat_forbid", {"words"}).status, 0);
    for (const char* channel : {World, SquareChannel})
        EXPECT_EQ(ann.WriteIn(channel, "hello"), proto::MessageUserAlreadyNoSpeaking) << channel;
    EXPECT_EQ(ann.Write(bob, "they don't hear me"), 0);

    // The end of the ban is sent when she arrives in the next space.
    EXPECT_EQ(ann.bannedUntil, 0);
    ann.GoTo(Garden);
    EXPECT_GT(ann.bannedUntil, static_cast<int64_t>(UtcMilliseconds() / 1000));

    EXPECT_EQ(bob.WriteIn(World, "hello"), 0);
}

/// A WAV file with two bytes of sound, "ah", after another part of the file ("LIST"). The size of each part
/// is before its content.
const std::string WavWithTwoParts = "RIFF....WAVELIST\1\0\0\0..data\2\0\0\0ah"s;

TEST_F(ChatTest, UnusableVoiceMessageIsRefused) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    struct Case {
        const char* name;
        int seconds;
        std::string recording;
    };
    const Case cases[] = {
        {"not a WAV file", 3, "no sound"},
        {"WAV file without sound", 3, "RIFF....WAVEdata\0\0\0\0"s},
        {"more than 2 MB", 3, WavWithTwoParts + std::string(2 << 20, ' ')},
        {"shorter than 1 s", 0, WavWithTwoParts},
        {"longer than 60 s", 61, WavWithTwoParts},
    };
    for (const auto& [name, seconds, recording] : cases) {
        EXPECT_EQ(ann.Ask("world_send_c2c_voice_message", {bob.id, "/a.wav", seconds}, recording).status,
                  proto::VoiceTypeNotSupport)
            << name;
    }
    EXPECT_THAT(bob.History(ann.id), IsEmpty());
}

TEST_F(ChatTest, VoiceMessageIsServedWithoutAccessToOtherFiles) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_EQ(ann.Write(bob, "this creates messages.txt"), 0);

    const auto sent = ann.Ask("world_send_c2c_voice_message", {bob.id, "/a.wav", 3}, WavWithTwoParts);
    biz::QELSendChatMessageRes answer;
    EXPECT_TRUE(answer.ParseFromString(sent.data));
    EXPECT_EQ(answer.localpath(), "/a.wav");
    EXPECT_EQ(Fetch(answer.voiceurl()).body, WavWithTwoParts);

    // The file with all messages is in the folder above the recordings.
    EXPECT_EQ(Fetch(server->Url("/voices/../messages.txt")).status, 404);
    EXPECT_EQ(std::filesystem::status(folder / "messages").permissions(), std::filesystem::perms::owner_all);
}

TEST_F(ChatTest, UnreadMessagesSurviveACrashAndRestarts) {
    {
        Guest ann(*server, "Ann"), bob(*server, "Bob");
        for (const char* text : {"1", "2", "3", "4"}) EXPECT_EQ(ann.Write(bob, text), 0);

        // Bob reads "3", which he names by its id, and all messages up to the time of "1".
        const auto list =
            bob.Get<proto::SCMsgPushChatMessageUpd>("world_get_c2c_history_message", {ann.id, 50, 0});
        bob.Ask("world_mark_c2c_message_as_read_by_ids", {ann.id, {list.messages(2).id()}});
        bob.Ask("world_mark_c2c_message_as_read_by_timestamp", {ann.id, list.messages(0).timestamp()});
        EXPECT_EQ(bob.CountUnread(), 2);

        ann.Ask("world_send_c2c_voice_message", {bob.id, "/a.wav", 3}, WavWithTwoParts);
    }

    // The server's machine crashed while a message was being written to the file.
    AppendToFile(folder / "messages.txt", "\nCAEQAhgBIAEo");

    // The second restart shows that the message which was written after the damaged line is kept, too.
    for (int run = 0; run < 2; ++run) {
        Restart(0);
        Guest bob(*server, "Bob"), ann(*server, "Ann");
        // "2", "4" and the voice message, and in the second run also "later" from the first one.
        EXPECT_EQ(bob.CountUnread(), 3 + run);
        EXPECT_EQ(ann.Write(bob, "later"), 0);

        // The voice message comes after the four texts. Its line ends with its length, the digit 3.
        const std::string voice = bob.History(ann.id)[4].substr(std::string("Ann: ").size());
        const std::string address = voice.substr(0, voice.size() - 1);
        EXPECT_EQ(Fetch(address).body, WavWithTwoParts);

        bob.TakeEvents();
        bob.Tell("world_pull_c2c_offline_message");
        const Lines later(1 + run, "Ann: later");
        Lines unread = {"Ann: 2", "Ann: 4", "Ann: " + voice};
        unread.insert(unread.end(), later.begin(), later.end());
        EXPECT_EQ(bob.TakeEvents(), unread);
    }
}

/// Messages are stored by role id. A new user with the id of a lost role could read that role's messages.
TEST_F(ChatTest, NewRoleGetsAnUnusedIdAfterTheRolesFileIsLost) {
    uint64_t highestId = 0;
    {
        Guest ann(*server, "Ann"), bob(*server, "Bob");
        ann.Write(bob, "a secret");
        highestId = bob.id;
    }

    server.reset();
    std::filesystem::remove(folder / "roles.json");
    Restart(0);

    EXPECT_GT(Guest(*server, "Eve").id, highestId);
}

/// Asks the server to change only the name of the user's role. Null keeps the name. Returns the status.
int ChangeName(Guest& guest, const json& name) {
    return guest.Ask("world_change_role", {name, nullptr, nullptr, nullptr, json::array(), nullptr, nullptr})
        .status;
}

TEST_F(ChatTest, NameStaysUntilAFreeAndValidOneIsChosen) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    bob.TakeEvents();

    const std::pair<const char*, std::string> cases[] = {
        {"another user's name", "Bob"},
        {"the same with an invisible character and a space", "B\u200Bob "},
        {"the same with an invisible musical sign", "Bob\U0001D173"},
        {"no name", ""},
        {"only an invisible letter", "\u3164"},
        {"13 letters, one more than allowed", "thirteenlette"},
        {"Bob when written from right to left", "\u202EboB"},
        {"a null character", "Eve\0"s},
        {"a line separator", "E\u2028ve"},
        {"the name of the guide on the square", "诺洛"},
        {"the name of another guide", "向导阿远"},
    };
    for (const auto& [what, name] : cases) {
        EXPECT_EQ(ann.Ask("world_check_role_name", {name}).status, proto::NAME_CHECK_ERR) << what;
        EXPECT_EQ(ann.Ask("world_create_role", {name, 1, 1, 0, json::array(), "", ""}).status,
                  proto::NAME_CHECK_ERR)
            << what;
        EXPECT_EQ(ChangeName(ann, name), proto::NAME_CHECK_ERR) << what;
    }

    // Null changes nothing. Twelve letters are allowed.
    EXPECT_EQ(ChangeName(ann, nullptr), 0);
    ann.Write(bob, "it's me");
    EXPECT_EQ(ChangeName(ann, "twelveletter"), 0);
    ann.Write(bob, "still me");
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: it's me", "twelveletter: still me"));
}

TEST_F(ChatTest, ExistingNameStaysValidEvenIfItWouldBeRefusedNow) {
    uint64_t id = 0;
    {
        Guest ann(*server, "Ann");
        EXPECT_EQ(ChangeName(ann, "twelveletter"), 0);
        id = ann.id;
    }

    // Put a name into the file that the server refuses for new roles, because of its first character.
    server.reset();
    std::string roles = ReadFile(folder / "roles.json");
    WriteFile(folder / "roles.json", roles.replace(roles.find("twelveletter"), 12, "\u202Eold"));
    Restart(0);

    Guest later(*server, "Ann");
    EXPECT_EQ(later.id, id);
    EXPECT_EQ(ChangeName(later, "\u202Eold"), 0);
}

TEST_F(ChatTest, SecondSignInReplacesTheFirst) {
    Guest bob(*server, "Bob");
    uint64_t annsFirstRole = 0;
    {
        // Ann has two roles. When she signs in, she plays the first one.
        Guest ann(*server, "Ann");
        EXPECT_EQ(ann.Ask("world_create_role", {"Anna", 1, 1, 0, json::array(), "", ""}).status, 0);
        annsFirstRole = ann.id;
    }
    const auto writeToAnn = [&] {
        return bob.Ask("world_send_c2c_text_message", {annsFirstRole, "hello"}).status;
    };
    // While Ann is offline, the message is accepted, too.
    EXPECT_EQ(writeToAnn(), 0);

    Guest phone(*server, "Ann");
    phone.TakeEvents();
    {
        // Ann signs in on a second device. This signs out the phone, and only the new device gets messages.
        Guest desktop(*server, "Ann");
        EXPECT_EQ(phone.AwaitEvent(), "$replace_logout");
        desktop.TakeEvents();
        writeToAnn();
        EXPECT_THAT(desktop.TakeEvents(), ElementsAre("Bob: hello"));
    }

    // The phone stays signed out, even when the second device is offline again.
    EXPECT_NE(phone.Ask("world_get_role_list").status, 0);
    EXPECT_EQ(writeToAnn(), 0);
}

TEST_F(ChatTest, ResumedVisitLearnsWhoHasLeftAndClosesTheOldConnection) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    // From now on, Ann's client gets all changes in her space.
    ann.Ask("world_active_role");
    // On a connection that has silently broken, Ann wouldn't hear of this.
    bob.GoTo(Garden);

    {
        // Ann's client continues her visit on a new connection.
        const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        std::string answer;
        WebSocketClient newConnection;
        ASSERT_TRUE(newConnection.Connect(server->Url("/world"), limit));
        newConnection.Send(json{{"id", 1}, {"call", "world_resume"}, {"args", {ann.resume}}}.dump());
        ASSERT_TRUE(newConnection.Receive(answer, limit));

        // Skip other messages until the list of changes arrives. It says that Bob has left.
        const auto hasNearbyChanges = [&] {
            const json head = json::parse(answer.substr(0, answer.find('\n')));
            return head.value("event", "") == "world" && head.at("type") == Visit::NearbyUpd;
        };
        while (!hasNearbyChanges()) ASSERT_TRUE(newConnection.Receive(answer, limit));
        const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(answer.substr(answer.find('\n') + 1));
        ASSERT_EQ(nearby->arrdelids_size(), 1);
        EXPECT_EQ(nearby->arrdelids(0).nid(), bob.id);
    }

    EXPECT_THROW(ann.Ask("world_get_role_list"), std::runtime_error) << "the old connection must be closed";
}

TEST_F(ChatTest, ResidentsAnswerOnceToSeveralQuickMessages) {
    Restart(2);
    Guest ann(*server, "Ann");
    ann.TakeEvents();
    constexpr uint64_t FirstResident = 100'001;
    const auto writeToResident = [&] {
        return ann.Ask("world_send_c2c_text_message", {FirstResident, "hi"}).status;
    };

    // The answers are the sentences under "says" in the fixture's people.json. After the first one comes the
    // second, so there was no other answer in between.
    for (int i = 0; i < 300; ++i) ASSERT_EQ(writeToResident(), 0);
    EXPECT_EQ(ann.AwaitEvent(), "阿澈: Hello, Ann!");
    writeToResident();
    EXPECT_EQ(ann.AwaitEvent(), "阿澈: Yes.");

    // A recording of three seconds is answered with one of the same length.
    ann.Ask("world_send_c2c_voice_message", {FirstResident, "/a.wav", 3}, "RIFF....WAVEdata\2\0\0\0ah"s);
    EXPECT_THAT(ann.AwaitEvent(), testing::EndsWith(".wav3"));

    // In the space's channel, a resident greets the user.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(ann.WriteIn(SquareChannel, "good evening"), 0);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("Ann: good evening", "Ann: good evening", "Ann: good evening"));
    EXPECT_THAT(ann.AwaitEvent(), testing::EndsWith(": Welcome, Ann!"));
}

/// Adds a message between two roles, and returns its id.
uint64_t AddMessage(Messages& messages, uint64_t from, uint64_t to) {
    proto::ChatMessage message;
    message.set_fromroleid(from);
    message.set_touserroleid(to);
    return messages.Add(message).id();
}

/// Adds 30 messages between the roles 1 and 2, in turn from each side. After each of them comes one from role
/// 1 to role 3.
void AddTwoConversations(Messages& messages) {
    for (int i = 0; i < 30; ++i) {
        const uint64_t from = i % 2 ? 1 : 2, to = i % 2 ? 2 : 1;
        AddMessage(messages, from, to);
        AddMessage(messages, 1, 3);
    }
}

TEST(Messages, PagesContainEachMessageOfAConversationOnce) {
    Messages messages;
    AddTwoConversations(messages);

    // Read pages of seven messages, from the newest to the oldest.
    std::vector<uint64_t> ids;
    for (uint64_t before = 0;;) {
        const Messages::Page page = messages.PrivateMessages(2, 1, 7, before);
        if (page.empty()) break;
        before = page.front()->timestamp();
        for (size_t i = page.size(); i-- > 0;) ids.push_back(page[i]->id());
    }

    EXPECT_EQ(ids.size(), 30u);
    EXPECT_TRUE(std::ranges::is_sorted(ids, std::greater<>()));
}

TEST(Messages, UnreadMessagesAreTheNewestOfAllSenders) {
    Messages messages;
    AddTwoConversations(messages);
    const uint64_t newest[] = {AddMessage(messages, 1, 3), AddMessage(messages, 2, 3)};
    EXPECT_TRUE(std::ranges::equal(messages.UnreadMessages(3, 2), newest, {}, &proto::ChatMessage::id));
}

}  // namespace

}  // namespace outside::world
