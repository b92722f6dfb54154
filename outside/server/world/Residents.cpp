#include "outside/server/world/Residents.h"

#include <cmath>
#include <nlohmann/json.hpp>

#include "outside/server/Clock.h"

namespace outside::world {

namespace {

constexpr const char* Men[] = {"阿澈", "林深", "Jonas", "星野", "Noah",
                               "子墨", "云舟", "景行",  "Leo",  "之恒"};
constexpr const char* Women[] = {"小满", "知夏", "白露", "Ada",  "Lena",
                                 "青禾", "若溪", "Mika", "晚晴", "一诺"};

// When the names in `Men` and `Women` are used up, residents get a surname and a given name from these lists.
constexpr const char* Surnames[] = {"陈", "周", "许", "沈", "顾", "苏", "江", "叶", "宋", "陆",
                                    "唐", "程", "何", "方", "温", "孟", "夏", "秦", "林", "谢",
                                    "姚", "傅", "钟", "韩", "潘", "杜", "戴", "贺", "尹", "乔"};
constexpr const char* NamesForMen[] = {"子墨", "云舟", "景行", "之恒", "星野",
                                       "明远", "书言", "嘉树", "亦辰", "思齐"};
constexpr const char* NamesForWomen[] = {"知夏", "白露", "青禾", "若溪", "晚晴",
                                         "一诺", "清和", "念安", "语桐", "南星"};

/// A resident's number determines the name and the look. For each gender, the residents who always stand have
/// the numbers from this one on, and walkers have all other numbers. So the same people stand, however many
/// residents walk.
constexpr size_t FirstStandingNumber = 6;

/// Values of the assistant's `look`.
constexpr const char *DayClothes = "0", *EveningClothes = "1";

/// How near residents pass somebody who is in their way, in metres.
constexpr float PassingDistance = 0.8f;

/// Callback for friend requests. Residents do nothing about those that fail.
void IgnoreStatus(int) {}

/// Returns the name of a resident, which is always the same for the same number. In a crowd of 300, no two
/// men have the same name, and no two women.
std::string NameOf(size_t number, bool isWoman) {
    const auto& wholeNames = isWoman ? Women : Men;
    if (number < std::size(wholeNames)) return wholeNames[number];

    const size_t combination = number - std::size(wholeNames);
    const size_t surname = combination % std::size(Surnames);
    const size_t round = combination / std::size(Surnames);
    // Add the surname's index, so that residents with successive numbers also get different given names.
    const auto& givenNames = isWoman ? NamesForWomen : NamesForMen;
    const size_t givenName = (round + surname) % std::size(givenNames);
    return std::string(Surnames[surname]) + givenNames[givenName];
}

/// Returns the direction of a movement in degrees, from 0 to 360: 0 is along z, and 90 along x.
float Heading(float x, float z) {
    constexpr float DegreesPerRadian = 57.29578f;
    const float degrees = std::atan2(x, z) * DegreesPerRadian;
    return degrees < 0 ? degrees + 360 : degrees;
}

float Distance(const Vector& a, const Vector& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

Vector Lerp(const Vector& a, const Vector& b, float share) {
    return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), std::lerp(a[2], b[2], share)};
}

/// Returns how far `position` is to the right of the line that leads from `start` in this direction. Negative
/// numbers mean the left. If the direction's length isn't 1, the result is multiplied by it.
float DistanceToTheRight(const Vector& position, const Vector& start, const Vector& direction) {
    return (position[0] - start[0]) * direction[2] - (position[2] - start[2]) * direction[0];
}

/// The same for how far `position` is ahead of `start`.
float DistanceAhead(const Vector& position, const Vector& start, const Vector& direction) {
    return (position[0] - start[0]) * direction[0] + (position[2] - start[2]) * direction[2];
}

/// Moves a position to the right of somebody who looks in the direction `ahead`, or to the left if `distance`
/// is negative.
Vector MoveToTheRight(const Vector& position, const Vector& ahead, float distance) {
    return {position[0] + ahead[2] * distance, position[1], position[2] - ahead[0] * distance};
}

}  // namespace

Residents::Residents(Town& town, const Space& space, int walking)
    : m_town(town), m_places(town.places.at(space.scene)) {
    AddWalkers(space.CopyId(), walking);
    AddStanding(space.CopyId());
    AddAssistant(space.CopyId());

    // Let the first resident who stands accept calls, since somebody who stands is easier to tap than a
    // walker. If no resident stands, the first walker accepts calls.
    const auto stands = [](const Resident& resident) { return resident.fixedDirection.has_value(); };
    const auto firstWhoStands = std::ranges::find_if(m_residents, stands);
    if (firstWhoStands != m_residents.end())
        town.callableResident = firstWhoStands->id;
    else if (!m_residents.empty())
        town.callableResident = m_residents.front().id;
}

void Residents::AddWalkers(uint64_t copyId, int count) {
    const Places& places = m_places;
    for (int i = 0; i < count; ++i) {
        const bool isWoman = i % 2 == 1;
        size_t number = static_cast<size_t>(i) / 2;
        // The number determines the name and the look. Skip the numbers that AddStanding() uses.
        if (number >= FirstStandingNumber)
            number += std::ranges::count(places.standing, isWoman, &Places::Standing::isWoman);

        // Start seven waypoints apart, so that the walkers are everywhere in the scene. They have different
        // speeds, and don't all set off at once.
        const size_t start = static_cast<size_t>(i) * 7 % places.waypoints.size();
        const std::vector<size_t>& neighbours = places.neighbours[start];
        constexpr Vector StartDirection = {0, 0, 1};
        const uint64_t id = Add(copyId, number, isWoman, places.waypoints[start], StartDirection);
        m_residents.push_back({.id = id,
                               .from = start,
                               .to = neighbours.empty() ? start : neighbours.front(),
                               .speed = 2.0f + 0.1f * static_cast<float>(i % 5),
                               .pauseSteps = i % 6});
    }
}

/// Adds the residents who always stand in the same places. Men and women are numbered separately.
void Residents::AddStanding(uint64_t copyId) {
    size_t nextMan = FirstStandingNumber, nextWoman = FirstStandingNumber;
    for (const Places::Standing& place : m_places.standing) {
        size_t& number = place.isWoman ? nextWoman : nextMan;
        const uint64_t id = Add(copyId, number, place.isWoman, place.position, {0, place.turn, 0});
        m_residents.push_back({.id = id, .fixedDirection = place.turn});
        ++number;
    }
}

/// Adds a resident to the town and to the space. Returns the resident's id.
uint64_t Residents::Add(uint64_t copyId, size_t number, bool isWoman, const Vector& position,
                        const Vector& direction) {
    Role& role = m_town.AddResident(number, NameOf(number, isWoman), isWoman);
    const looks::Person person = m_town.looks.MakePerson(number, isWoman);
    role.staticId = isWoman ? Role::Woman : Role::Man;
    role.equipment = person.Equipment();
    role.surface = person.Surface();
    Entity entity;
    entity.id = role.id;
    entity.role = &role;
    entity.copy = copyId;
    entity.position = position;
    entity.direction = direction;
    m_town.Add(entity);
    m_town.portraits[role.id] = PortraitOf(number, isWoman);
    return role.id;
}

/// Returns the path of the picture of the resident with this number. If there's no picture, returns the name
/// of one of the client's icons.
std::string Residents::PortraitOf(size_t number, bool isWoman) const {
    const std::string own = "portraits/" + looks::LookGenerator::PictureName(number, isWoman) + ".png";
    if (std::filesystem::exists(m_town.content / own)) return "/content/" + own;
    // The client has the icons "head_1" to "head_8", which show men and women in turn.
    constexpr size_t Icons = 8;
    const size_t man = number * 2 % Icons + 1, woman = man + 1;
    return "head_" + std::to_string(isWoman ? woman : man);
}

/// Adds the character who answers visitors' questions.
void Residents::AddAssistant(uint64_t copyId) {
    m_assistantId = m_town.NewId();
    Entity assistant;
    assistant.id = m_assistantId;
    assistant.staticId = AssistantStaticId;
    assistant.copy = copyId;
    assistant.name = "诺洛";
    assistant.look = DayClothes;
    // At this position, visitors see the assistant when they arrive, even if a panel is open on the right.
    assistant.position = {-4, 0, -14.4f};
    assistant.direction = {0, 130, 0};
    m_town.Add(assistant);
    m_town.portraits[m_assistantId] = PortraitOf(looks::LookGenerator::Guide, /*isWoman=*/true);
}

void Residents::Update() {
    ++m_steps;
    constexpr int StepsInTenMinutes = static_cast<int>(600 / StepSeconds);
    if (m_steps % StepsInTenMinutes == 0) ChangeAssistantsClothes();

    for (Resident& resident : m_residents) {
        Entity& entity = m_town.entities[resident.id];
        const bool isTalking = ContinueTalks(entity);
        if (isTalking) continue;
        if (resident.fixedDirection)
            TurnTo(entity, *resident.fixedDirection);
        else if (resident.pauseSteps > 0)
            --resident.pauseSteps;
        else
            Walk(resident);
    }
}

void Residents::ChangeAssistantsClothes() {
    const auto assistant = m_town.entities.find(m_assistantId);
    if (assistant == m_town.entities.end()) return;
    std::string& look = assistant->second.look;
    look = look == DayClothes ? EveningClothes : DayClothes;
    m_town.SendUpdate(assistant->second);
}

/// Counts down the time of the resident's talks with users by one step. Turns the resident to a user nearby
/// who is talking with it, and returns false if there's no such user.
bool Residents::ContinueTalks(Entity& resident) {
    std::map<uint64_t, int>& talkStepsLeft = resident.role->talkStepsLeft;
    std::erase_if(talkStepsLeft, [](const auto& talk) { return talk.second == 0; });
    const Entity* partner = FindPartner(resident);
    for (auto& [user, stepsLeft] : talkStepsLeft) --stepsLeft;
    if (!partner) return false;

    const Vector &here = resident.position, &there = partner->position;
    TurnTo(resident, Heading(there[0] - here[0], there[2] - here[2]));
    return true;
}

/// Returns the user to whom a resident turns: the one nearby whose talk with it has the most time left.
/// Returns null if there's none.
const Entity* Residents::FindPartner(const Entity& resident) const {
    // Greatest distance in metres at which a resident turns to a user. It's large enough for users who talk
    // to a resident from the place where they have arrived.
    constexpr float GreatestDistance = 15;
    const Entity* partner = nullptr;
    int mostSteps = 0;
    for (const auto& [id, stepsLeft] : resident.role->talkStepsLeft) {
        if (stepsLeft <= mostSteps) continue;
        const auto user = m_town.entities.find(id);
        if (user == m_town.entities.end() || !user->second.IsInSameSpaceAs(resident)) continue;
        const Vector &here = resident.position, &there = user->second.position;
        if (std::hypot(there[0] - here[0], there[2] - here[2]) > GreatestDistance) continue;
        partner = &user->second;
        mostSteps = stepsLeft;
    }
    return partner;
}

/// Turns a resident to a direction. Small differences are ignored, so that residents don't move all the time.
void Residents::TurnTo(Entity& entity, float degrees) {
    constexpr float SmallestTurnDegrees = 8;
    const float turn = std::remainder(degrees - entity.direction[1], 360.0f);
    if (std::abs(turn) > SmallestTurnDegrees) m_town.MoveEntity(entity, entity.position, {0, degrees, 0});
}

/// Makes one step on the way to the next waypoint.
void Residents::Walk(Resident& resident) {
    Entity& entity = m_town.entities[resident.id];
    const Vector here = entity.position, waypoint = m_places.waypoints[resident.to];
    const float distance = Distance(here, waypoint);
    const float stepLength = resident.speed * static_cast<float>(StepSeconds);
    Vector next;
    if (distance > stepLength)
        next = Lerp(here, waypoint, stepLength / distance);
    else
        next = PassWaypoint(resident, entity, stepLength);

    const float x = next[0] - here[0], z = next[2] - here[2], length = Distance(here, next);
    // Without a movement, there's no direction to which the resident could turn.
    const bool staysHere = length < 0.01f;
    if (staysHere) return;
    next = GiveWay(resident, {x / length, 0, z / length}, next);
    m_town.MoveEntity(entity, next, {0, Heading(x, z), 0});
}

/// Returns where a resident is after a step of this length in which it passes its waypoint. Also chooses the
/// next waypoint, and whether the resident pauses here.
Vector Residents::PassWaypoint(Resident& resident, const Entity& entity, float stepLength) {
    const Vector waypoint = m_places.waypoints[resident.to];
    // Stop at one of five waypoints, for 4 to 15 steps of half a second.
    const bool stops = m_random() % 5 == 0 && CanStopAt(entity, waypoint);
    if (stops) resident.pauseSteps = 4 + static_cast<int>(m_random() % 12);
    ChooseNextWaypoint(resident);
    if (stops) return waypoint;

    // A resident who ended a step at each corner would seem to stumble. Find the point behind the corner that
    // is a whole step away from here.
    Vector next = waypoint;
    for (float share = 0; share < 1 && Distance(entity.position, next) < stepLength; share += 0.01f)
        next = Lerp(waypoint, m_places.waypoints[resident.to], share);
    return next;
}

/// Call this when a resident has reached the waypoint `to`.
void Residents::ChooseNextWaypoint(Resident& resident) {
    const std::vector<size_t>& neighbours = m_places.neighbours[resident.to];
    size_t next = resident.to;
    if (!neighbours.empty()) {
        size_t choice = m_random() % neighbours.size();
        // Turn back only in a dead end. Elsewhere, take the next neighbour in the list instead.
        if (neighbours[choice] == resident.from) choice = (choice + 1) % neighbours.size();
        next = neighbours[choice];
    }
    resident.from = resident.to;
    resident.to = next;
}

// --- Walking around others

/// Makes a resident walk around people and objects in the way, not through them. Returns the end of the next
/// step: `next`, or a position beside it. `ahead`: the direction of the step, with the length 1.
Vector Residents::GiveWay(const Resident& resident, const Vector& ahead, const Vector& next) const {
    const Entity& entity = m_town.entities.at(resident.id);
    const Entity* obstacle = FindObstacle(entity, ahead);
    if (!obstacle) return next;

    // Pass on the left of somebody who stands on the right, and the other way round. If there's no room on
    // that side, try the other one.
    const float obstacleToTheRight = DistanceToTheRight(obstacle->position, entity.position, ahead);
    // The positions on both sides of the obstacle.
    const Vector left = MoveToTheRight(next, ahead, obstacleToTheRight - PassingDistance);
    const Vector right = MoveToTheRight(next, ahead, obstacleToTheRight + PassingDistance);
    const bool isOnTheRight = obstacleToTheRight > 0;
    const Vector &preferred = isOnTheRight ? left : right, &other = isOnTheRight ? right : left;
    if (HasRoomAt(resident, preferred)) return preferred;
    if (HasRoomAt(resident, other)) return other;
    return next;
}

/// Returns the player, resident or object that is in the way of a resident who walks in the direction
/// `ahead`. Returns null if there's none.
const Entity* Residents::FindObstacle(const Entity& resident, const Vector& ahead) const {
    // How far residents look ahead, in metres.
    constexpr float Foresight = 1.6f;
    for (const auto& [id, other] : m_town.entities) {
        if (id == resident.id || !other.IsInSameSpaceAs(resident)) continue;
        const float metresAhead = DistanceAhead(other.position, resident.position, ahead);
        const float metresToTheRight = DistanceToTheRight(other.position, resident.position, ahead);
        const bool isOutOfTheWay =
            metresAhead < 0 || metresAhead > Foresight || std::abs(metresToTheRight) >= PassingDistance;
        if (!isOutOfTheWay) return &other;
    }
    return nullptr;
}

/// Returns whether the path that a resident follows has room at this position.
bool Residents::HasRoomAt(const Resident& resident, const Vector& position) const {
    // In metres. `UsualRoom`: free space on each side of a path that isn't narrow.
    constexpr float UsualRoom = 0.8f, Rounding = 0.01f;
    const Vector &start = m_places.waypoints[resident.from], &end = m_places.waypoints[resident.to];
    const Vector path{end[0] - start[0], 0, end[2] - start[2]};
    // If no path leads away from a waypoint, `start` and `end` are the same. Don't divide by 0 then.
    const float length = std::max(std::hypot(path[0], path[2]), 0.1f);
    // A negative number means the left of the path.
    const float metresToTheRight = DistanceToTheRight(position, start, path) / length;
    const float metresBeyondEnd = DistanceAhead(position, end, path) / length;

    // Only narrow paths are in this map. Their left side is on the right of those who walk back.
    const auto& narrowPaths = m_places.roomOnTheRight;
    const auto narrow = narrowPaths.find(metresToTheRight > 0 ? std::pair(resident.from, resident.to)
                                                              : std::pair(resident.to, resident.from));
    const float room = narrow == narrowPaths.end() ? UsualRoom : narrow->second;
    return std::abs(metresToTheRight) <= room + Rounding && metresBeyondEnd <= Rounding;
}

/// Returns whether a resident can stop at `place`: nobody else may be within a metre. Otherwise, the two
/// would overlap, or seem to talk with each other.
bool Residents::CanStopAt(const Entity& entity, const Vector& place) const {
    constexpr float LeastDistance = 1;
    for (const auto& [id, other] : m_town.entities) {
        if (id == entity.id || !other.IsInSameSpaceAs(entity)) continue;
        const float distance = std::hypot(other.position[0] - place[0], other.position[2] - place[2]);
        if (distance < LeastDistance) return false;
    }
    return true;
}

// --- Friends

void ResidentFriendships::Update() {
    for (auto& [id, role] : m_town.roles) {
        if (!role.IsResident()) continue;
        AnswerRequests(role);
        SendRequests(role);
    }
}

/// Answers the friend requests that users have sent to a resident at least two seconds ago.
void ResidentFriendships::AnswerRequests(Role& resident) {
    constexpr uint64_t ThinkingMilliseconds = 2000;
    for (const auto& [id, request] : resident.relations.received) {
        Role* user = m_town.FindRole(id);
        const bool isOpen = user && request.status == proto::ApplyTodo;
        if (!isOpen || request.time + ThinkingMilliseconds > UtcMilliseconds()) continue;
        const bool accepts = m_town.BehaviourOf(resident, "friend") != "refuses";
        m_town.friendships.AnswerRequest(resident, *user, accepts, IgnoreStatus);
    }
}

/// Lets a resident send friend requests to the users who have written to it, four seconds after each user's
/// message. Only residents whose behaviour is "asks" do this.
void ResidentFriendships::SendRequests(Role& resident) {
    constexpr uint64_t HesitationMilliseconds = 4000;
    auto writer = resident.writers.begin();
    while (writer != resident.writers.end()) {
        const auto [id, time] = *writer;
        const bool isTooEarly = time + HesitationMilliseconds > UtcMilliseconds();
        if (isTooEarly) {
            ++writer;
            continue;
        }
        // Ask each user only once: if they have refused, don't ask again.
        Role* user = m_town.FindRole(id);
        const bool mayAsk = user && !resident.relations.sent.contains(id);
        if (mayAsk && m_town.BehaviourOf(resident, "friend") == "asks")
            m_town.friendships.RequestFriendship(resident, *user, IgnoreStatus);
        writer = resident.writers.erase(writer);
    }
}

}  // namespace outside::world
