#include "outside/server/world/SmallTalk.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "outside/server/Clock.h"
#include "outside/server/Text.h"
#include "outside/server/world/Messenger.h"

namespace outside::world {

namespace {

/// In milliseconds.
constexpr uint64_t BetweenGreetings = 120'000;

/// So long somebody reads, and types an answer of so many letters.
std::chrono::milliseconds TimeFor(size_t letters) {
    return std::chrono::milliseconds(std::min<size_t>(1000 + 60 * letters, 4000));
}

}  // namespace

void SmallTalk::Answer(Role& resident, const Role& user, const proto::ChatMessage& said) {
    m_town.Wrote(user, resident);
    proto::ChatMessage answer = Messenger::Private(resident, user);
    if (said.contenttype() == proto::EnumMessageContentType_Voice && resident.id == m_town.answersCalls) {
        answer.set_contenttype(said.contenttype());
        answer.set_simpletext(said.simpletext());
        answer.set_richtext(said.richtext());
        return SayLater(std::move(answer), [] {});
    }
    Talk& talk = m_talks[{resident.id, user.id}];
    if (talk.isDue || !Find(answer, resident, "says", talk.answers, user)) return;
    talk.isDue = true;
    ++talk.answers;
    SayLater(std::move(answer), [&talk] { talk.isDue = false; });
}

void SmallTalk::Greet(const Role& user, const proto::ChatMessage& said) {
    uint64_t& greeted = m_greeted[{said.tochannelid(), user.id}];
    if (UtcMilliseconds() < greeted + BetweenGreetings) return;
    greeted = UtcMilliseconds();
    std::vector<const Role*> there;
    for (const auto& [id, being] : m_town.beings) {
        if (being.role && being.role->LivesHere() &&
            Messenger::ChannelsIn(being.copy).contains(said.tochannelid()))
            there.push_back(being.role);
    }
    if (there.empty()) return;
    const Role& resident = *there[m_random() % there.size()];
    proto::ChatMessage greeting = Messenger::InChannel(resident, said.tochannelid());
    if (!Find(greeting, resident, "greets", m_random(), user)) return;
    SayLater(std::move(greeting), [] {});
}

bool SmallTalk::Find(proto::ChatMessage& answer, const Role& resident, const char* kind, size_t number,
                     const Role& user) const {
    const auto sentences = m_town.Manner(resident, kind);
    if (!sentences.is_array() || sentences.empty()) return false;
    // A talk begins with the first one, and no later answer repeats it.
    const size_t others = std::max<size_t>(sentences.size() - 1, 1);
    const auto& sentence = sentences[(number == 0 ? 0 : 1 + (number - 1) % others) % sentences.size()];
    if (!sentence.is_string()) return false;
    std::string text = sentence;
    constexpr std::string_view Name = "{name}";
    if (const size_t at = text.find(Name); at != text.npos) text.replace(at, Name.size(), user.name);
    answer.set_simpletext(text);
    return true;
}

void SmallTalk::SayLater(proto::ChatMessage answer, std::function<void()> then) {
    const size_t letters = CountLetters(answer.simpletext());
    m_server.After(TimeFor(letters), [this, answer = std::move(answer), then = std::move(then)] {
        then();
        m_messenger.Send(answer);
    });
}

}  // namespace outside::world
