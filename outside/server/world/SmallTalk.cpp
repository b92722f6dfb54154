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
    // In milliseconds.
    constexpr size_t Reading = 1000, EachLetter = 60, Longest = 4000;
    return std::chrono::milliseconds(std::min(Reading + EachLetter * letters, Longest));
}

}  // namespace

void SmallTalk::Answer(Role& resident, const Role& user, const proto::ChatMessage& said) {
    // The resident turns to the user, and may send a friend request later.
    m_town.NoteMessage(user, resident);
    proto::ChatMessage answer = Messenger::NewPrivateMessage(resident, user);
    const bool isVoice = said.contenttype() == proto::EnumMessageContentType_Voice;
    if (isVoice && resident.id == m_town.callableResident) {
        // The resident who accepts calls repeats what the user says, also in recordings. The first text is
        // the recording's file name, the second is its length.
        answer.set_contenttype(said.contenttype());
        answer.set_simpletext(said.simpletext());
        answer.set_richtext(said.richtext());
        SayLater(std::move(answer));
        return;
    }

    Talk& talk = m_talks[{resident.id, user.id}];
    if (talk.isAnswering) return;
    const std::optional<std::string> sentence = ChooseSentence(resident, "says", talk.answerCount, user);
    if (!sentence) return;
    answer.set_simpletext(*sentence);
    talk.isAnswering = true;
    ++talk.answerCount;
    SayLater(std::move(answer), [&talk] { talk.isAnswering = false; });
}

void SmallTalk::Greet(const Role& user, const proto::ChatMessage& said) {
    uint64_t& lastGreeting = m_lastGreetings[{said.tochannelid(), user.id}];
    const uint64_t now = UtcMilliseconds();
    if (now < lastGreeting + BetweenGreetings) return;
    lastGreeting = now;

    const std::vector<const Role*> residents = ResidentsIn(said.tochannelid());
    if (residents.empty()) return;
    const Role& resident = *residents[m_random() % residents.size()];
    const std::optional<std::string> sentence = ChooseSentence(resident, "greets", m_random(), user);
    if (!sentence) return;
    proto::ChatMessage greeting = Messenger::NewChannelMessage(resident, said.tochannelid());
    greeting.set_simpletext(*sentence);
    SayLater(std::move(greeting));
}

std::vector<const Role*> SmallTalk::ResidentsIn(const std::string& channel) const {
    std::vector<const Role*> residents;
    for (const auto& [id, entity] : m_town.entities) {
        const bool isResident = entity.role && entity.role->IsResident();
        if (isResident && Messenger::ChannelsIn(entity.copy).contains(channel))
            residents.push_back(entity.role);
    }
    return residents;
}

/// Returns one of the sentences that people.json has for the resident under the key `kind`, with the user's
/// name. `number`: 0 for the first sentence, which begins a conversation, and higher numbers for the others
/// in turn. Returns std::nullopt if there are no sentences.
std::optional<std::string> SmallTalk::ChooseSentence(const Role& resident, const char* kind, size_t number,
                                                     const Role& user) const {
    const auto sentences = m_town.BehaviourOf(resident, kind);
    if (!sentences.is_array() || sentences.empty()) return std::nullopt;

    size_t index = 0;
    const size_t others = sentences.size() - 1;
    if (number > 0 && others > 0) index = 1 + (number - 1) % others;
    if (!sentences[index].is_string()) return std::nullopt;

    std::string sentence = sentences[index];
    constexpr std::string_view Placeholder = "{name}";
    const size_t place = sentence.find(Placeholder);
    if (place != sentence.npos) sentence.replace(place, Placeholder.size(), user.name);
    return sentence;
}

/// Sends a resident's message after the time that it takes to type it.
void SmallTalk::SayLater(proto::ChatMessage message, std::function<void()> beforeSending) {
    const size_t letters = CountCharacters(message.simpletext());
    auto send = [this, message = std::move(message), beforeSending = std::move(beforeSending)] {
        beforeSending();
        m_messenger.Send(message);
    };
    m_server.After(TypingTime(letters), std::move(send));
}

}  // namespace outside::world
