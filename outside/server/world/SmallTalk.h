#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <utility>

#include "outside/server/LocalServer.h"
#include "outside/server/world/Town.h"

namespace outside::world {

class Messenger;

/// What those who live here answer when a user has written, after a moment. answers/people.json has their
/// sentences.
class SmallTalk {
public:
    SmallTalk(Town& town, const LocalServer& server, Messenger& messenger)
        : m_town(town), m_server(server), m_messenger(messenger) {}

    /// Once for several lines. Who takes calls also says voice messages back.
    void Answer(Role& resident, const Role& user, const proto::ChatMessage& said);
    /// One of those who are in the channel greets back, and not at each line.
    void Greet(const Role& user, const proto::ChatMessage& said);

private:
    struct Talk {
        size_t answers = 0;
        bool isDue = false;
    };

    /// Gives the answer its text. False when people.json has none.
    bool Find(proto::ChatMessage& answer, const Role& resident, const char* kind, size_t number,
              const Role& user) const;
    void SayLater(proto::ChatMessage answer, std::function<void()> then);

    Town& m_town;
    const LocalServer& m_server;
    Messenger& m_messenger;
    /// By resident and user.
    std::map<std::pair<uint64_t, uint64_t>, Talk> m_talks;
    /// By channel and user: when somebody greeted them, in milliseconds since 1970.
    std::map<std::pair<std::string, uint64_t>, uint64_t> m_greeted;
    std::minstd_rand m_random{11};
};

}  // namespace outside::world
