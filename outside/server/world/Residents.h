#pragma once

#include <optional>
#include <random>
#include <vector>

#include "outside/server/world/Town.h"

namespace outside::world {

/// People who live in a space. Some walk its paths, with pauses and soft turns, some stand together and talk,
/// and a guide welcomes visitors and changes clothes now and then.
class Residents {
public:
    /// `walking` of them walk; how many stand is up to the space.
    Residents(Town& town, const Space& space, int walking);

    /// Half a second's walk for each.
    void Step();

    static constexpr double StepSeconds = 0.5;
    static constexpr uint32_t GuideStaticId = 1;

private:
    struct Resident {
        uint64_t id;
        size_t from, to;
        float speed;
        /// Steps that it still stands.
        int pause;
        /// Of one who always stands there: degrees.
        std::optional<float> turn;
    };
    uint64_t Add(uint64_t copy, size_t number, bool isWoman, const Vector& position, const Vector& direction);
    std::string PortraitOf(size_t number, bool isWoman) const;
    void AddGuide(uint64_t copy);
    /// False when nobody who is near talks with it.
    bool Listen(Being& being);
    void TurnTo(Being& being, float degrees);
    void Walk(Resident& resident);
    void ChooseWay(Resident& resident);
    /// Moves the next step aside where somebody is in the way, and there is room.
    void GiveWay(const Resident& resident, const Vector& ahead, Vector& next) const;
    bool HasRoom(const Being& being, const Vector& place) const;

    Town& m_town;
    const Places& m_places;
    std::vector<Resident> m_residents;
    uint64_t m_guide = 0;
    int m_steps = 0;
    std::minstd_rand m_random{7};
};

/// How those who live here meet users: they answer requests, and some would like to be friends with who
/// writes to them. answers/people.json says who does what, under "friend".
class Neighbours {
public:
    explicit Neighbours(Town& town) : m_town(town) {}

    /// Does what is due: nobody answers at once.
    void Step();

private:
    void AnswerRequests(Role& resident);
    void AskWriters(Role& resident);

    Town& m_town;
};

}  // namespace outside::world
