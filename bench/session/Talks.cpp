#include <thread>

#include "bench/Benchmark.h"
#include "bench/session/Social.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "outside/server/world/Messages.h"
#include "tests/session/PanelTest.h"

// Measures what it costs to show the messages of other users. Nothing is drawn.

namespace {

using namespace Telvo::Zuzi::QEL;
using Hotfix::SocialPanel;
using outside::world::Messages;
using Telvo::APPFramework::ServiceManager;
namespace proto = ::QELBase::Proto;

constexpr uint64_t Me = 5, Friend = 9;
constexpr const char* Channel = "world";
constexpr double FrameTime = 1000.0 / 60;
/// Numbers of the world library's message events.
constexpr int MessageReceived = 1, EnterChannel = 2;

/// The shipped social panel, and a fake world server with the whole message history. The times of frames are
/// CPU times in milliseconds.
class Reader : Hotfix::PanelTest {
public:
    /// `messageCount`: number of messages in the private conversation.
    explicit Reader(int messageCount) : PanelTest("desktop") {
        for (int i = 0; i < messageCount; ++i) AddMessage(i % 3 == 0 ? Me : Friend);
        friends->Init();
        messages->Init();
        bench::AddSocial(*boot);
        ChooseRole();
        EnterSpace(1, 2);
        SendCoreEvent(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        library.AnswerAll(0);
        proto::ChannelBaseInfo channel;
        channel.set_channelid(Channel);
        library.SendEvent("world_set_message_event_callback", EnterChannel, channel);
        // Show a text, so that the fonts are loaded. Users have always seen texts before they open the panel.
        UI::Utils::ShowTips("你好");
        for (int i = 0; i < 60; ++i) {
            Frame();
            // Give the threads that read files time to run.
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        longestFrame = 0;
    }
    ~Reader() override {
        messages->Uninit();
        friends->Uninit();
        PanelTest::TearDown();
    }

    /// Runs a frame and returns its time. `news`: new messages that the server reports in this frame, if any.
    double Frame(const FakeLibrary::Bytes& news = {}) {
        // Prepare the server's responses to the client's requests for messages. This isn't measured.
        std::vector<std::pair<std::string, FakeLibrary::Bytes>> answers;
        for (const std::string& call : library.TakeCalls()) {
            const std::vector<std::string> words = engine::Split(call, " ");
            const bool isPrivate = words[0] == "world_get_c2c_history_message";
            if (!isPrivate && words[0] != "world_get_channel_history_message") continue;
            const size_t count = std::stoul(words[2]), before = std::stoul(words[3]);
            answers.emplace_back(words[0],
                                 Describe(isPrivate ? m_history.PrivateMessages(Me, Friend, count, before)
                                                    : m_history.ChannelMessages(Channel, count, before)));
        }
        const double taken = 1000 * bench::SecondsFor([&] {
                                 for (const auto& [request, answer] : answers)
                                     library.Answer(request, 0, answer);
                                 if (news)
                                     library.SendEvent("world_set_message_event_callback", MessageReceived,
                                                       news);
                                 app.RunFrame(1.0 / 60);
                             });
        longestFrame = std::max(longestFrame, taken);
        return taken;
    }

    /// Returns the social panel. The first call opens it, and runs frames until it's there.
    SocialPanel& Panel() {
        while (!SocialPanel::Find()) {
            if (!std::exchange(m_isOpening, true)) SocialPanel::Open();
            Frame();
        }
        return *SocialPanel::Find();
    }

    /// Opens a conversation. Returns how long a user would wait for its last messages at 60 frames per
    /// second, in milliseconds.
    double Open(const Hotfix::Partner& partner) {
        double taken = 1000 * bench::SecondsFor([&] { Panel().ShowTalk(partner, "Wu"); }), waited = 0;
        for (; !IsShown(); taken = 0) {
            taken += Frame();
            longestFrame = std::max(longestFrame, taken);
            waited += std::max(taken, FrameTime);
        }
        return waited;
    }

    /// Scrolls through the conversation, and turns round at both ends. Returns the median time of a frame.
    /// Frames that create message lines take longer: `longestFrame` covers those.
    double Scroll() {
        constexpr int Frames = 600;
        engine::ui::ScrollView& view = *Panel().talk->column->GetComponent<engine::ui::ScrollView>();
        engine::ui::PointerData wheel;
        wheel.scroll = {0, 1};
        std::vector<double> taken;
        for (int i = 0; i < Frames; ++i) {
            const engine::Vector2 place = view.Content()->AnchoredPosition();
            view.OnScroll(wheel);
            if (view.Content()->AnchoredPosition() == place) wheel.scroll.y *= -1;
            taken.push_back(Frame());
        }
        std::ranges::nth_element(taken, taken.begin() + Frames / 2);
        return taken[Frames / 2];
    }

    /// Runs one second of frames, in which other users send `messages` messages to the chat channel. Returns
    /// the average time of a frame.
    double ReceiveMessages(int messages) {
        constexpr int Frames = 60;
        double sum = 0;
        for (int frame = 1, said = 0; frame <= Frames; ++frame) {
            proto::SCMsgPushChatMessageUpd news;
            for (; said < frame * messages / Frames; ++said)
                *news.add_messages() =
                    AddMessage(Friend + static_cast<uint64_t>(said % 20), /*inChannel=*/true);
            sum += Frame(news.messages_size() ? FakeLibrary::Bytes(news) : FakeLibrary::Bytes());
        }
        return sum / Frames;
    }

    /// Time of the longest frame until now.
    double longestFrame = 0;

private:
    void TestBody() override {}

    /// Adds a message to the server's history. Without `inChannel`, it belongs to the private conversation.
    const Messages::Message& AddMessage(uint64_t from, bool inChannel = false) {
        Messages::Message message;
        message.set_fromroleid(from);
        message.set_fromrolename("Wu" + std::to_string(from));
        if (inChannel) {
            message.set_type(proto::EnumMessageType_Channel);
            message.set_tochannelid(Channel);
        } else {
            message.set_touserroleid(from == Me ? Friend : Me);
        }
        std::u32string text;
        for (int i = 0; i < 15; ++i) text += m_letters + m_next++ % Letters;
        message.set_simpletext(engine::ToUtf8(text));
        const Messages::Message& said = m_history.Add(std::move(message));
        m_newest = said.id();
        return said;
    }
    /// Returns the messages in the format of the server's responses.
    static proto::SCMsgPushChatMessageUpd Describe(const Messages::Page& page) {
        proto::SCMsgPushChatMessageUpd list;
        for (const Messages::Message* message : page) *list.add_messages() = *message;
        return list;
    }
    /// Returns whether the newest message is shown, and enough older ones to fill the viewport.
    bool IsShown() {
        const engine::SceneObject& column = Panel().talk->column->Owner();
        const auto view = column.GetComponent<engine::ui::ScrollView>();
        if (view->Content()->Size().y < view->Viewport()->Size().y) return false;
        return std::ranges::any_of(
            column.GetComponentsBelow<Hotfix::MessageLine>(),
            [this](const auto* line) { return line->Owner().Active() && line->ShownLine()->id == m_newest; });
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        ServiceManager::Get<World::Protocol::IFriendService>();
    std::shared_ptr<World::Protocol::IMessageService> messages =
        ServiceManager::Get<World::Protocol::IMessageService>();
    /// The server's message history, and the id of its newest message.
    Messages m_history;
    uint64_t m_newest = 0;
    /// Each Reader writes its messages with 120 characters that no other Reader uses. A glyph is drawn only
    /// when its character is first shown, so known characters would take less time.
    static constexpr char32_t Letters = 120;
    static inline char32_t s_unseen = U'一';
    const char32_t m_letters = std::exchange(s_unseen, s_unseen + Letters);
    char32_t m_next = 0;
    bool m_isOpening = false;
};

/// Calls `measure` five times and returns the lowest result. Other programs can only make it higher.
double Best(const std::function<double()>& measure) {
    double best = measure();
    for (int i = 1; i < 5; ++i) best = std::min(best, measure());
    return best;
}

/// Measures opening and scrolling a conversation with 10,000 messages. Scrolling shouldn't cost more than
/// with 200.
const bench::Benchmark talk("long-talk", [] {
    const Hotfix::Partner partner{Friend, ""};
    double waited = INFINITY, longest = INFINITY, scrolling = INFINITY;
    for (int i = 0; i < 3; ++i) {
        Reader reader(10'000);
        waited = std::min(waited, reader.Open(partner));
        scrolling = std::min(scrolling, Best([&] { return reader.Scroll(); }));
        longest = std::min(longest, reader.longestFrame);
    }
    bench::Report("long-talk-opening-50-ms", waited / 50, 1);
    bench::Report("long-talk-longest-frame-16-ms", longest / 16, 1);
    Reader reader(200);
    reader.Open(partner);
    bench::Report("long-talk-scrolling", scrolling / Best([&] { return reader.Scroll(); }), 1.5);
});

/// Measures what 100 messages per second add to a frame in which nothing else happens.
const bench::Benchmark channel("loud-channel", [] {
    Reader reader(0);
    const double quiet = Best([&] { return reader.ReceiveMessages(0); });
    const auto cost = [&] { return Best([&] { return reader.ReceiveMessages(100); }) - quiet; };
    bench::Report("loud-channel-closed-50-us", cost() / 0.05, 1);
    reader.Open({0, Channel});
    bench::Report("loud-channel-open-500-us", cost() / 0.5, 1);
});

}  // namespace
