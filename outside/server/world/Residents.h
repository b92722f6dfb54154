#pragma once

#include <optional>
#include <random>
#include <vector>

#include "outside/server/world/Town.h"

namespace outside::world {

/// The residents of a space: characters that the server controls. Some walk on the paths, with pauses and
/// gentle turns. Others stand together and talk. The assistant, who answers visitors' questions, changes
/// clothes now and then.
class Residents {
public:
    /// `walking`: number of residents who walk. Others stand in the places that the scene's .places.json file
    /// lists.
    Residents(Town& town, const Space& space, int walking);

    /// Advances all residents by half a second.
    void Update();

    static constexpr double StepSeconds = 0.5;
    static constexpr uint32_t AssistantStaticId = 1;

private:
    struct Resident {
        uint64_t id = 0;
        /// Only for residents who walk: the waypoints between which they are, as indexes.
        size_t from = 0, to = 0;
        /// In metres per second.
        float speed = 0;
        /// Number of steps, of half a second each, for which the resident still pauses.
        int pauseSteps = 0;
        /// Only for residents who always stand in one place: the direction in which they look, in degrees.
        std::optional<float> fixedDirection;
    };
    void AddWalkers(uint64_t copyId, int count);
    void AddStanding(uint64_t copyId);
    void AddAssistant(uint64_t copyId);
    uint64_t Add(uint64_t copyId, size_t number, bool isWoman, const Vector& position,
                 const Vector& direction);
    std::string PortraitOf(size_t number, bool isWoman) const;
    void ChangeAssistantsClothes();
    bool ContinueTalks(Entity& resident);
    const Entity* FindPartner(const Entity& resident) const;
    void TurnTo(Entity& entity, float degrees);
    void Walk(Resident& resident);
    Vector PassWaypoint(Resident& resident, const Entity& entity, float stepLength);
    void ChooseNextWaypoint(Resident& resident);
    Vector GiveWay(const Resident& resident, const Vector& ahead, const Vector& next) const;
    const Entity* FindObstacle(const Entity& resident, const Vector& ahead) const;
    bool HasRoomAt(const Resident& resident, const Vector& position) const;
    bool CanStopAt(const Entity& entity, const Vector& place) const;

    Town& m_town;
    const Places& m_places;
    std::vector<Resident> m_residents;
    uint64_t m_assistantId = 0;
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
