#pragma once

#include <optional>
#include <random>
#include <vector>

#include "outside/server/world/Town.h"

namespace outside::world {

/// The residents of a space: characters that the server controls. Some walk on the paths, with pauses and
/// gentle turns. Others stand together and talk. A guide welcomes visitors, and changes clothes now and then.
class Residents {
public:
    /// `walking`: number of residents who walk. Others stand in the places that the scene's .places.json file
    /// lists.
    Residents(Town& town, const Space& space, int walking);

    /// Advances all residents by half a second.
    void Update();

    static constexpr double StepSeconds = 0.5;
    static constexpr uint32_t GuideStaticId = 1;

private:
    struct Resident {
        uint64_t id;
        size_t from, to;
        float speed;
        /// Number of steps, of half a second each, for which the resident still pauses.
        int pause;
        /// Only for residents who always stand in one place: the direction in which they look, in degrees.
        std::optional<float> turn;
    };
    uint64_t Add(uint64_t copy, size_t number, bool isWoman, const Vector& position, const Vector& direction);
    std::string PortraitOf(size_t number, bool isWoman) const;
    void AddGuide(uint64_t copy);
    /// Turns a resident to a user nearby who is talking with it. Returns false if there's no such user.
    bool FacePartner(Entity& entity);
    void TurnTo(Entity& entity, float degrees);
    void Walk(Resident& resident);
    void ChooseNextWaypoint(Resident& resident);
    /// Moves `next`, the end of the next step, to the side if somebody is in the way and the path has room
    /// there.
    void GiveWay(const Resident& resident, const Vector& ahead, Vector& next) const;
    bool CanStopAt(const Entity& entity, const Vector& place) const;

    Town& m_town;
    const Places& m_places;
    std::vector<Resident> m_residents;
    uint64_t m_guide = 0;
    int m_steps = 0;
    std::minstd_rand m_random{7};
};

/// Handles friend requests between residents and users. Residents answer requests, and some of them send one
/// to users who have written to them. The key "friend" in answers/people.json says what each resident does.
class ResidentFriendships {
public:
    explicit ResidentFriendships(Town& town) : m_town(town) {}

    /// Sends the answers and requests that are due. Residents wait a few seconds before each.
    void Update();

private:
    void AnswerRequests(Role& resident);
    void SendRequests(Role& resident);

    Town& m_town;
};

}  // namespace outside::world
