#include "outside/server/world/SmallTalk.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "outside/server/Clock.h"
#include "outside/server/Text.h"
#include "outside/server/world/Messenger.h"

namespace outside::world {

namespace {

/// Shortest time between two greetings for a user in the same channel, in milliseconds.
constexpr uint64_t BetweenGreetings = 120'000;

/// Returns how long it takes a resident to read a message, and to type an answer with this many letters.
std::chrono::milliseconds TypingTime(size_t letters) {
    return std::chrono::milliseconds(std::min<size_t>(1000 + 60 * letters, 4000));
}

}  // namespace

void SmallTalk::Answer(Role& resident, const Role& user, const proto::ChatMessage& said) {
    m_town.NoteMessage(user, resident);
    proto::ChatMessage answer = Messenger::NewPrivateMessage(resident, user);
    if (said.contenttype() == proto::EnumMessageContentType_Voice && resident.id == m_town.callableResident) {
        answer.set_contenttype(said.contenttype());
        answer.set_simpletext(said.simpletext());
        answer.set_richtext(said.richtext());
        return SayLater(std::move(answer), [] {});
    }
    Talk& talk = m_talks[{resident.id, user.id}];
    if (talk.isAnswering || !ChooseSentence(answer, resident, "says", talk.answers, user)) return;
    talk.isAnswering = true;
    ++talk.answers;
    SayLater(std::move(answer), [&talk] { talk.isAnswering = false; });
}

void SmallTalk::Greet(const Role& user, const proto::ChatMessage& said) {
    uint64_t& greeted = m_greeted[{said.tochannelid(), user.id}];
    if (UtcMilliseconds() < greeted + BetweenGreetings) return;
    greeted = UtcMilliseconds();
    std::vector<const Role*> there;
    for (const auto& [id, entity] : m_town.entities) {
        if (entity.role && entity.role->IsResident() &&
            Messenger::ChannelsIn(entity.copy).contains(said.tochannelid()))
            there.push_back(entity.role);
    }
    if (there.empty()) return;
    const Role& resident = *there[m_random() % there.size()];
    proto::ChatMessage greeting = Messenger::NewChannelMessage(resident, said.tochannelid());
    if (!ChooseSentence(greeting, resident, "greets", m_random(), user)) return;
    SayLater(std::move(greeting), [] {});
}

bool SmallTalk::ChooseSentence(proto::ChatMessage& answer, const Role& resident, const char* kind,
                               size_t number, const Role& user) const {
    const auto sentences = m_town.BehaviourOf(resident, kind);
    if (!sentences.is_array() || sentences.empty()) return false;
    // The first answer in a conversation is the first sentence. Later answers use the others in turn.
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
    const size_t letters = CountCharacters(answer.simpletext());
    m_server.After(TypingTime(letters), [this, answer = std::move(answer), then = std::move(then)] {
        then();
        m_messenger.Send(answer);
    });
}

}  // namespace outside::world
