#include <thread>

#include "bench/Ratio.h"
#include "bench/session/Social.h"
#include "client/ui/Utils.h"
#include "client/world/protocol/IFriendService.h"
#include "client/world/protocol/IMessageService.h"
#include "outside/server/world/Messages.h"
#include "tests/session/PanelTest.h"

// What reading what others write costs, without drawing.

namespace {

using namespace Telvo::Zuzi::QEL;
using Hotfix::SocialPanel;
using outside::world::Messages;
using Telvo::APPFramework::ServiceManager;
namespace proto = ::QELBase::Proto;

constexpr uint64_t Me = 5, Friend = 9;
constexpr const char* Channel = "world";
constexpr double FrameTime = 1000.0 / 60;

/// The shipped panel, and a world that knows all that was said. Times are milliseconds of the client's own
/// work.
class Reader : Hotfix::PanelTest {
public:
    explicit Reader(int said) : PanelTest("desktop") {
        for (int i = 0; i < said; ++i) Say(i % 3 == 0 ? Me : Friend);
        friends->Init();
        messages->Init();
        bench::AddSocial(*boot);
        ChooseRole();
        Enter(1, 2);
        Tell(MetaCore::Message::CoreEventType::EnterWorldSpaceSuccessed);
        library.AnswerAll(0);
        proto::ChannelBaseInfo channel;
        channel.set_channelid(Channel);
        library.Event("world_set_message_event_callback", 2, channel);
        // Nobody gets here without having seen a word, for which fonts are opened.
        UI::Utils::ShowTips("你好");
        for (int i = 0; i < 60; ++i) {
            Frame();
            // Views are read by other threads.
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        longestFrame = 0;
    }
    ~Reader() override {
        messages->Uninit();
        friends->Uninit();
        PanelTest::TearDown();
    }

    double Frame(const FakeLibrary::Bytes& news = {}) {
        std::vector<std::pair<std::string, FakeLibrary::Bytes>> answers;
        for (const std::string& call : library.TakeCalls()) {
            const std::vector<std::string> words = engine::Split(call, " ");
            const bool isPrivate = words[0] == "world_get_c2c_history_message";
            if (!isPrivate && words[0] != "world_get_channel_history_message") continue;
            const size_t count = std::stoul(words[2]), before = std::stoul(words[3]);
            answers.emplace_back(words[0], Describe(isPrivate ? m_said.Between(Me, Friend, count, before)
                                                              : m_said.In(Channel, count, before)));
        }
        const double taken = 1000 * bench::SecondsFor([&] {
                                 for (const auto& [request, answer] : answers)
                                     library.Answer(request, 0, answer);
                                 if (news) library.Event("world_set_message_event_callback", 1, news);
                                 app.Step(1.0 / 60);
                             });
        longestFrame = std::max(longestFrame, taken);
        return taken;
    }

    /// As a user finds it who hasn't seen it yet.
    SocialPanel& Panel() {
        while (!SocialPanel::Find()) {
            if (!std::exchange(m_isOpening, true)) SocialPanel::Open();
            Frame();
        }
        return *SocialPanel::Find();
    }

    /// How long the reader waits for the last lines, at sixty frames a second.
    double Open(const Hotfix::Partner& partner) {
        double taken = 1000 * bench::SecondsFor([&] { Panel().ShowTalk(partner, "Wu"); }), waited = 0;
        for (; !Stands(); taken = 0) {
            taken += Frame();
            longestFrame = std::max(longestFrame, taken);
            waited += std::max(taken, FrameTime);
        }
        return waited;
    }

    /// The usual frame of scrolling up, and back where it ends. Those that make lines are longer, and have a
    /// goal of their own.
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

    /// A frame of a second in which people write to the channel, or nobody does.
    double Listen(int messages) {
        constexpr int Frames = 60;
        double sum = 0;
        for (int frame = 1, said = 0; frame <= Frames; ++frame) {
            proto::SCMsgPushChatMessageUpd news;
            for (; said < frame * messages / Frames; ++said)
                *news.add_messages() = Say(Friend + static_cast<uint64_t>(said % 20), true);
            sum += Frame(news.messages_size() ? FakeLibrary::Bytes(news) : FakeLibrary::Bytes());
        }
        return sum / Frames;
    }

    double longestFrame = 0;

private:
    void TestBody() override {}

    const Messages::Message& Say(uint64_t from, bool inChannel = false) {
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
        const Messages::Message& said = m_said.Add(std::move(message));
        m_last = said.id();
        return said;
    }
    static proto::SCMsgPushChatMessageUpd Describe(const Messages::Page& page) {
        proto::SCMsgPushChatMessageUpd list;
        for (const Messages::Message* message : page) *list.add_messages() = *message;
        return list;
    }
    /// The newest line is there, and above it as many as can be seen.
    bool Stands() {
        const engine::SceneObject& column = Panel().talk->column->Owner();
        const auto view = column.GetComponent<engine::ui::ScrollView>();
        if (view->Content()->Size().y < view->Viewport()->Size().y) return false;
        return std::ranges::any_of(
            column.GetComponentsBelow<Hotfix::MessageLine>(),
            [this](const auto* line) { return line->Owner().Active() && line->Shown()->id == m_last; });
    }

    std::shared_ptr<World::Protocol::IFriendService> friends =
        ServiceManager::Get<World::Protocol::IFriendService>();
    std::shared_ptr<World::Protocol::IMessageService> messages =
        ServiceManager::Get<World::Protocol::IMessageService>();
    Messages m_said;
    uint64_t m_last = 0;
    /// None that an earlier reader has seen: each is drawn when it first comes into sight.
    static constexpr char32_t Letters = 120;
    static inline char32_t s_unseen = U'一';
    const char32_t m_letters = std::exchange(s_unseen, s_unseen + Letters);
    char32_t m_next = 0;
    bool m_isOpening = false;
};

double Best(const std::function<double()>& measure) {
    double best = measure();
    for (int i = 1; i < 5; ++i) best = std::min(best, measure());
    return best;
}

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

/// What a hundred messages a second add to a frame in which nothing happens.
const bench::Benchmark channel("loud-channel", [] {
    Reader reader(0);
    const double quiet = Best([&] { return reader.Listen(0); });
    const auto cost = [&] { return Best([&] { return reader.Listen(100); }) - quiet; };
    bench::Report("loud-channel-closed-50-us", cost() / 0.05, 1);
    reader.Open({0, Channel});
    bench::Report("loud-channel-open-500-us", cost() / 0.5, 1);
});

}  // namespace
