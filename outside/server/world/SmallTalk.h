#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "outside/server/LocalServer.h"
#include "outside/server/world/Town.h"

namespace outside::world {

class Messenger;

/// Lets residents, the characters that the server controls, answer users' chat messages after a moment. The
/// file answers/people.json has their sentences.
class SmallTalk {
public:
    SmallTalk(Town& town, const LocalServer& server, Messenger& messenger)
        : m_town(town), m_server(server), m_messenger(messenger) {}

    /// Answers a private message. If a user sends several messages quickly, the resident answers only once.
    /// The resident who accepts calls answers a voice message with the same recording.
    void Answer(Role& resident, const Role& user, const proto::ChatMessage& said);
    /// Lets one of the residents in a channel greet the user who has written there, but not after each
    /// message.
    void Greet(const Role& user, const proto::ChatMessage& said);

private:
    struct Talk {
        /// Number of the resident's answers so far.
        size_t answerCount = 0;
        /// Whether the resident is typing an answer.
        bool isAnswering = false;
    };

    std::optional<std::string> ChooseSentence(const Role& resident, const char* kind, size_t number,
                                              const Role& user) const;
    std::vector<const Role*> ResidentsIn(const std::string& channel) const;
    void SayLater(
        proto::ChatMessage message, std::function<void()> beforeSending = [] {});

    Town& m_town;
    const LocalServer& m_server;
    Messenger& m_messenger;
    /// State of the conversations between residents and users, by the ids of both.
    std::map<std::pair<uint64_t, uint64_t>, Talk> m_talks;
    /// Time at which a resident last greeted a user, by channel and user, in milliseconds since 1970.
    std::map<std::pair<std::string, uint64_t>, uint64_t> m_lastGreetings;
    std::minstd_rand m_random{11};
};

}  // namespace outside::world
