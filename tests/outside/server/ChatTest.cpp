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
using proto::Success;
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
        if (Ask("world_get_role_list").data.empty()) CreateRole(name);
        id = std::stoull(Ask("world_get_current_role_id").data);
        GoTo(space);
    }
    /// Continues a user's visit over a new connection.
    Guest(const LocalServer& server, const Guest& interrupted) : id(interrupted.id) {
        EXPECT_TRUE(m_socket.Connect(server.Url("/world"), Limit()));
        EXPECT_EQ(Ask("world_resume", {interrupted.resume}).status, Success);
        TakeEvents();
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
    void SendWithoutResponse(const std::string& call) { Send(call, json::array()); }
    /// Sends a request, and returns the message in the response.
    template <typename Message>
    Message Get(const std::string& call, const json& arguments = json::array()) {
        const Reply reply = Ask(call, arguments);
        EXPECT_EQ(reply.status, Success) << call;
        Message message;
        EXPECT_TRUE(message.ParseFromString(reply.data));
        return message;
    }

    /// Creates a role with this name, and without clothes and a face. Returns the status.
    int CreateRole(const std::string& name) {
        constexpr int AnyBody = 1, AnyGender = 1, AnyFace = 0;
        return Ask("world_create_role", {name, AnyBody, AnyGender, AnyFace, json::array(), "", ""}).status;
    }
    void GoTo(uint64_t space) {
        EXPECT_EQ(Ask("world_enter_world_space", {/*world=*/1, space, /*copy=*/0, ""}).status, Success);
        // After this response, the server sends events about the user's arrival in the space. They come
        // before the response to any later request, so send a request and wait for its response.
        Ask("world_get_current_role_id");
    }
    /// Sends a private message. Like the next function, returns the status.
    int Write(const Guest& to, const std::string& text) { return Write(to.id, text); }
    int Write(uint64_t role, const std::string& text) {
        return Ask("world_send_c2c_text_message", {role, text}).status;
    }
    int WriteIn(const char* channel, const std::string& text) {
        return Ask("world_send_channel_text_message", {channel, text}).status;
    }
    /// Sends a recording as a private message. `seconds`: its length, as the user's client measures it.
    Reply SendVoice(uint64_t role, int seconds, const std::string& recording) {
        return Ask("world_send_c2c_voice_message", {role, "/a.wav", seconds}, recording);
    }
    /// Returns the latest private messages from and to this role.
    proto::SCMsgPushChatMessageUpd GetHistory(uint64_t role) {
        constexpr int MostMessages = 50, BeforeNow = 0;
        return Get<proto::SCMsgPushChatMessageUpd>("world_get_c2c_history_message",
                                                   {role, MostMessages, BeforeNow});
    }
    Lines History(uint64_t role) { return LinesOf(GetHistory(role)); }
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
    /// Role ids of those who have left the space. The server reports them only after "world_active_role".
    std::vector<uint64_t> departed;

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
        if (head.value("event", "") == "world" && head.at("type") == Visit::NearbyUpd) {
            const auto nearby = proto::Parse<proto::SCMsgNearbyUpd>(data);
            for (const auto& gone : nearby->arrdelids()) departed.push_back(gone.nid());
        }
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

/// Fixture with a running server that has no residents and no messages yet. Residents, the characters that
/// the server controls, come with Restart().
class ChatTest : public testing::Test {
protected:
    ChatTest() {
        std::string pattern = testing::TempDir() + "ostrel-chat-XXXXXX";
        folder = mkdtemp(pattern.data());
        Restart();
    }
    ~ChatTest() override {
        server.reset();
        std::filesystem::remove_all(folder);
    }

    /// Stops the server, and starts it with the same files: roles, messages and answers.
    void Restart(int residents = 0) {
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

TEST_F(ChatTest, PrivateMessageIsForExactlyOneOtherUser) {
    Guest ann(*server, "Ann"), bob(*server, "Bob"), eve(*server, "Eve");
    bob.TakeEvents();
    eve.TakeEvents();

    EXPECT_EQ(ann.Write(bob, "a secret"), Success);

    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: a secret"));
    EXPECT_THAT(ann.History(bob.id), ElementsAre("Ann: a secret"));
    EXPECT_THAT(eve.TakeEvents(), IsEmpty());
    EXPECT_THAT(eve.History(ann.id), IsEmpty());

    // Eve can't read it as a channel's message either: she is in none of these channels.
    for (const std::string& channel : {std::string(), std::to_string(ann.id), std::string(GardenChannel)}) {
        EXPECT_EQ(eve.Ask("world_get_channel_history_message", {channel, /*size=*/50, /*before=*/0}).status,
                  proto::MessageUserNotInChannel)
            << channel;
    }

    EXPECT_NE(ann.Write(ann, "to myself"), Success);
}

TEST_F(ChatTest, GoingToAnotherSpaceChangesTheSpaceChannel) {
    Guest ann(*server, "Ann", Square), bob(*server, "Bob", Square);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("enters world", "enters space-101"));
    bob.TakeEvents();

    ann.GoTo(Garden);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves space-101", "enters space-102"));

    // Ann can't write in the square's channel any more, and doesn't get its messages.
    EXPECT_EQ(ann.WriteIn(SquareChannel, "still here?"), proto::MessageUserNotInChannel);
    EXPECT_EQ(bob.WriteIn(SquareChannel, "hello, square"), Success);
    EXPECT_EQ(bob.WriteIn(World, "hello, world"), Success);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("Bob: hello, world"));
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Bob: hello, square", "Bob: hello, world"));
}

TEST_F(ChatTest, UserWhoLeftTheWorldChannelIsInItAgainInTheNextSpace) {
    Guest ann(*server, "Ann", Garden), bob(*server, "Bob");
    ann.TakeEvents();

    EXPECT_EQ(ann.Ask("world_leave_channel", {World}).status, Success);
    EXPECT_EQ(bob.WriteIn(World, "anybody?"), Success);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves world"));

    ann.GoTo(Square);
    EXPECT_THAT(ann.TakeEvents(), ElementsAre("leaves space-102", "enters world", "enters space-101"));
    const auto list = ann.Get<proto::SCMsgPullChannelListRes>("world_get_channel_list");
    ASSERT_EQ(list.channels_size(), 2);
    EXPECT_EQ(list.channels(0).channelid(), World);

    // Only the world's channel is a system channel.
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
        {"500 characters", repeatCharacter(500), Success, {"Ann: " + repeatCharacter(500)}},
        {"501 characters", repeatCharacter(501), proto::MessageNotSupport},
        // Each control character becomes a space. The mark for the writing direction, U+202E, is removed.
        {"control characters", "two\r\nlines\u202E\x7F", Success, {"Ann: two  lines "}},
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

    // Upper and lower case don't matter.
    WriteFile(folder / "unsayable.json", R"(["Rude"])");
    EXPECT_TRUE(sendAndIsProhibited("how rUDe!"));

    // The edited list applies at once, and also to parts of words.
    WriteFile(folder / "unsayable.json", R"(["other"])");
    EXPECT_FALSE(sendAndIsProhibited("how rude!"));
    EXPECT_TRUE(sendAndIsProhibited("another"));

    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: how rude!"));
}

TEST_F(ChatTest, RichTextMessageKeepsItsMarkup) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_EQ(ann.Ask("world_send_c2c_rich_text_message", {bob.id, "<b>bold</b>"}).status, Success);
    const auto list = bob.GetHistory(ann.id);
    ASSERT_EQ(list.messages_size(), 1);
    EXPECT_EQ(list.messages(0).contenttype(), proto::EnumMessageContentType_RTF);
    EXPECT_EQ(list.messages(0).richtext(), "<b>bold</b>");
}

TEST_F(ChatTest, BannedUserCanWriteOnlyPrivateMessages) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    EXPECT_EQ(ann.WriteIn(World, "hello"), Success);

    // Ann has said prohibited words, so her client asks for the ban.
    EXPECT_EQ(ann.Ask("world_chat_forbid", {"words"}).status, Success);
    for (const char* channel : {World, SquareChannel})
        EXPECT_EQ(ann.WriteIn(channel, "hello"), proto::MessageUserAlreadyNoSpeaking) << channel;
    EXPECT_EQ(ann.Write(bob, "they don't hear me"), Success);
    EXPECT_EQ(bob.WriteIn(World, "hello"), Success);

    // Users learn the end of their ban when they enter a space.
    EXPECT_EQ(ann.bannedUntil, 0);
    ann.GoTo(Garden);
    const auto now = static_cast<int64_t>(UtcMilliseconds() / 1000);
    EXPECT_GT(ann.bannedUntil, now);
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
        EXPECT_EQ(ann.SendVoice(bob.id, seconds, recording).status, proto::VoiceTypeNotSupport) << name;
    }
    EXPECT_THAT(bob.History(ann.id), IsEmpty());
}

TEST_F(ChatTest, VoiceMessageCanBeFetchedButOtherFilesAreProtected) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");

    const auto sent = ann.SendVoice(bob.id, /*seconds=*/3, WavWithTwoParts);
    biz::QELSendChatMessageRes answer;
    EXPECT_TRUE(answer.ParseFromString(sent.data));
    EXPECT_EQ(answer.localpath(), "/a.wav");  // the file on Ann's device
    EXPECT_EQ(Fetch(answer.voiceurl()).body, WavWithTwoParts);

    // All messages are in a file above the folder with the recordings.
    ASSERT_TRUE(std::filesystem::exists(folder / "messages.txt"));
    EXPECT_EQ(Fetch(server->Url("/voices/../messages.txt")).status, 404);
    EXPECT_EQ(std::filesystem::status(folder / "messages").permissions(), std::filesystem::perms::owner_all);
}

TEST_F(ChatTest, UnreadMessagesSurviveACrashAndRestarts) {
    {
        Guest ann(*server, "Ann"), bob(*server, "Bob");
        for (const char* text : {"1", "2", "3", "4"}) EXPECT_EQ(ann.Write(bob, text), Success);

        // Bob reads "3", which he names by its id, and all messages up to the time of "1".
        const auto list = bob.GetHistory(ann.id);
        bob.Ask("world_mark_c2c_message_as_read_by_ids", {ann.id, {list.messages(2).id()}});
        bob.Ask("world_mark_c2c_message_as_read_by_timestamp", {ann.id, list.messages(0).timestamp()});
        EXPECT_EQ(bob.CountUnread(), 2);

        ann.SendVoice(bob.id, /*seconds=*/3, WavWithTwoParts);
    }

    // The server's machine crashed while a message was being written to the file.
    AppendToFile(folder / "messages.txt", "\nCAEQAhgBIAEo");

    // After each restart, Ann writes another message.
    for (int earlierRestarts : {0, 1}) {
        Restart();
        Guest bob(*server, "Bob"), ann(*server, "Ann");
        EXPECT_EQ(bob.CountUnread(), 3 + earlierRestarts);
        EXPECT_EQ(ann.Write(bob, "later"), Success);

        // The voice message comes after the four texts.
        const std::string recording = bob.GetHistory(ann.id).messages(4).simpletext();
        EXPECT_EQ(Fetch(recording).body, WavWithTwoParts);

        bob.TakeEvents();
        bob.SendWithoutResponse("world_pull_c2c_offline_message");
        Lines unread = {"Ann: 2", "Ann: 4", "Ann: " + recording + "3", "Ann: later"};
        if (earlierRestarts == 1) unread.push_back("Ann: later");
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
    Restart();

    EXPECT_GT(Guest(*server, "Eve").id, highestId);
}

/// Asks the server to change only the name of the user's role. Null keeps the name. Returns the status.
int ChangeName(Guest& guest, const json& name) {
    return guest.Ask("world_change_role", {name, nullptr, nullptr, nullptr, json::array(), nullptr, nullptr})
        .status;
}

TEST_F(ChatTest, OnlyAFreeAndValidNameIsAccepted) {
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
        EXPECT_EQ(ann.CreateRole(name), proto::NAME_CHECK_ERR) << what;
        EXPECT_EQ(ChangeName(ann, name), proto::NAME_CHECK_ERR) << what;
    }

    // Null keeps the name.
    EXPECT_EQ(ChangeName(ann, nullptr), Success);
    ann.Write(bob, "it's me");
    EXPECT_EQ(ChangeName(ann, "twelveletter"), Success);
    ann.Write(bob, "still me");
    EXPECT_THAT(bob.TakeEvents(), ElementsAre("Ann: it's me", "twelveletter: still me"));
}

TEST_F(ChatTest, ExistingNameStaysValidEvenIfItWouldBeRefusedNow) {
    uint64_t id = 0;
    {
        Guest ann(*server, "Ann");
        EXPECT_EQ(ChangeName(ann, "twelveletter"), Success);
        id = ann.id;
    }

    // Give Ann's role a name that no new role can have, because its first character is invisible.
    server.reset();
    std::string roles = ReadFile(folder / "roles.json");
    WriteFile(folder / "roles.json", roles.replace(roles.find("twelveletter"), 12, "\u202Eold"));
    Restart();

    Guest ann(*server, "Ann");
    EXPECT_EQ(ann.id, id);
    EXPECT_EQ(ChangeName(ann, "\u202Eold"), Success);
}

TEST_F(ChatTest, SecondSignInReplacesTheFirst) {
    Guest bob(*server, "Bob");
    uint64_t annsFirstRole = 0;
    {
        Guest ann(*server, "Ann");
        EXPECT_EQ(ann.CreateRole("Anna"), Success);
        annsFirstRole = ann.id;
    }
    const auto writeToAnn = [&] { return bob.Write(annsFirstRole, "hello"); };
    EXPECT_EQ(writeToAnn(), Success) << "messages must be accepted while she is offline";

    // Users sign in with their first role.
    Guest phone(*server, "Ann");
    phone.TakeEvents();
    {
        Guest desktop(*server, "Ann");
        EXPECT_EQ(phone.AwaitEvent(), "$replace_logout");
        desktop.TakeEvents();
        writeToAnn();
        EXPECT_THAT(desktop.TakeEvents(), ElementsAre("Bob: hello"));
    }

    // The phone stays signed out, even when the desktop is offline again.
    EXPECT_NE(phone.Ask("world_get_role_list").status, Success);
    EXPECT_EQ(writeToAnn(), Success);
}

TEST_F(ChatTest, ResumedVisitLearnsWhoHasLeftAndClosesTheOldConnection) {
    Guest ann(*server, "Ann"), bob(*server, "Bob");
    ann.Ask("world_active_role");  // from now on, her client knows who is near her
    bob.GoTo(Garden);

    const Guest resumed(*server, /*interrupted=*/ann);
    EXPECT_THAT(resumed.departed, ElementsAre(bob.id));

    EXPECT_THROW(ann.Ask("world_get_role_list"), std::runtime_error) << "the old connection must be closed";
}

TEST_F(ChatTest, ResidentsAnswerQuickMessagesOnceAndGreetUsersInTheirSpace) {
    WriteFile(folder / "people.json",
              R"({"others":{"says":["Hello, {name}!","Yes.","No."],"greets":["Welcome, {name}!"]}})");
    Restart(/*residents=*/2);
    constexpr uint64_t FirstResident = 100'001;
    Guest ann(*server, "Ann");
    ann.TakeEvents();

    // All quick messages get the first answer, so the next message gets the second one.
    for (int i = 0; i < 300; ++i) ASSERT_EQ(ann.Write(FirstResident, "hi"), Success);
    EXPECT_EQ(ann.AwaitEvent(), "阿澈: Hello, Ann!");
    ann.Write(FirstResident, "hi");
    EXPECT_EQ(ann.AwaitEvent(), "阿澈: Yes.");

    // A recording of three seconds is answered with one of the same length.
    ann.SendVoice(FirstResident, /*seconds=*/3, WavWithTwoParts);
    EXPECT_THAT(ann.AwaitEvent(), testing::EndsWith(".wav3"));

    // One greeting answers all messages in the space's channel.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(ann.WriteIn(SquareChannel, "good evening"), Success);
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

/// Adds 30 messages between the roles 1 and 2, in turn from each side, and returns their ids. After each of
/// them comes one from role 1 to role 3.
std::vector<uint64_t> AddTwoConversations(Messages& messages) {
    std::vector<uint64_t> ids;
    for (int i = 0; i < 30; ++i) {
        const uint64_t from = i % 2 ? 1 : 2, to = i % 2 ? 2 : 1;
        ids.push_back(AddMessage(messages, from, to));
        AddMessage(messages, 1, 3);
    }
    return ids;
}

TEST(Messages, PagesContainEachMessageOfAConversationOnce) {
    Messages messages;
    std::vector<uint64_t> expected = AddTwoConversations(messages);

    // Read the messages between the roles 1 and 2 in pages of seven, from the newest to the oldest.
    std::vector<uint64_t> ids;
    for (uint64_t before = 0;;) {
        const Messages::Page page = messages.PrivateMessages(2, 1, /*most=*/7, before);
        if (page.empty()) break;
        before = page.front()->timestamp();
        for (size_t i = page.size(); i-- > 0;) ids.push_back(page[i]->id());
    }

    std::ranges::reverse(expected);
    EXPECT_EQ(ids, expected);
}

TEST(Messages, UnreadMessagesAreTheNewestOfAllSenders) {
    Messages messages;
    AddTwoConversations(messages);
    const uint64_t newest[] = {AddMessage(messages, /*from=*/1, /*to=*/3),
                               AddMessage(messages, /*from=*/2, /*to=*/3)};
    const Messages::Page unread = messages.UnreadMessages(/*reader=*/3, /*most=*/2);
    EXPECT_TRUE(std::ranges::equal(unread, newest, {}, &proto::ChatMessage::id));
}

}  // namespace

}  // namespace outside::world
