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
        uint64_t id = 0;
        /// Only for residents who walk: the waypoints between which they are, as indexes.
        size_t from = 0, to = 0;
        /// In metres per second.
        float speed = 0;
        /// Number of steps, of half a second each, for which the resident still pauses.
        int pause = 0;
        /// Only for residents who always stand in one place: the direction in which they look, in degrees.
        std::optional<float> fixedDirection;
    };
    void AddWalkers(uint64_t copy, int count);
    void AddStanding(uint64_t copy);
    void AddGuide(uint64_t copy);
    uint64_t Add(uint64_t copy, size_t number, bool isWoman, const Vector& position, const Vector& direction);
    std::string PortraitOf(size_t number, bool isWoman) const;
    void ChangeGuidesClothes();
    /// Counts down the time of the resident's talks with users by one step. Turns the resident to a user
    /// nearby who is talking with it, and returns false if there's no such user.
    bool ContinueTalks(Entity& resident);
    /// Returns the user to whom a resident turns: the one nearby whose talk with it has the most time left.
    /// Returns null if there's none.
    const Entity* FindPartner(const Entity& resident) const;
    void TurnTo(Entity& entity, float degrees);
    void Walk(Resident& resident);
    /// Returns where a resident is after a step of this length in which it passes its waypoint. Also chooses
    /// the next waypoint, and whether the resident pauses here.
    Vector PassWaypoint(Resident& resident, const Entity& entity, float stepLength);
    void ChooseNextWaypoint(Resident& resident);
    /// Returns the end of the next step. That's `next`, or a position beside it if somebody is in the way and
    /// the path has room there. `ahead`: the direction of the step, with the length 1.
    Vector GiveWay(const Resident& resident, const Vector& ahead, const Vector& next) const;
    const Entity* FindObstacle(const Entity& resident, const Vector& ahead) const;
    /// Returns whether the path that a resident follows has room at this position.
    bool HasRoomAt(const Resident& resident, const Vector& position) const;
    bool CanStopAt(const Entity& entity, const Vector& place) const;

    Town& m_town;
    const Places& m_places;
    std::vector<Resident> m_residents;
    uint64_t m_guideId = 0;
    /// Number of calls of Update().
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
