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

/// Values of the guide's `look`.
constexpr const char *GuidesDayClothes = "0", *GuidesEveningClothes = "1";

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
    AddGuide(space.CopyId());

    // Let the first resident who stands accept calls, since somebody who stands is easier to tap than a
    // walker. If no resident stands, the first walker accepts calls.
    const auto stands = [](const Resident& resident) { return resident.fixedDirection.has_value(); };
    const auto firstWhoStands = std::ranges::find_if(m_residents, stands);
    if (firstWhoStands != m_residents.end())
        town.callableResident = firstWhoStands->id;
    else if (!m_residents.empty())
        town.callableResident = m_residents.front().id;
}

void Residents::AddWalkers(uint64_t copy, int count) {
    const Places& places = m_places;
    for (int i = 0; i < count; ++i) {
        const bool isWoman = i % 2 == 1;
        size_t number = static_cast<size_t>(i) / 2;
        // The number determines the name and the look. Skip the numbers that AddStanding() uses.
        if (number >= FirstStandingNumber)
            number += std::ranges::count(places.standing, isWoman, &Places::Standing::isWoman);

        // Distribute the walkers over the scene. They have different speeds, and don't all set off at once.
        const size_t start = static_cast<size_t>(i) * 7 % places.waypoints.size();
        const std::vector<size_t>& neighbours = places.neighbours[start];
        constexpr Vector StartDirection = {0, 0, 1};
        const uint64_t id = Add(copy, number, isWoman, places.waypoints[start], StartDirection);
        m_residents.push_back({.id = id,
                               .from = start,
                               .to = neighbours.empty() ? start : neighbours.front(),
                               .speed = 2.0f + 0.1f * static_cast<float>(i % 5),
                               .pause = i % 6});
    }
}

void Residents::AddStanding(uint64_t copy) {
    size_t nextMan = FirstStandingNumber, nextWoman = FirstStandingNumber;
    for (const Places::Standing& place : m_places.standing) {
        size_t& number = place.isWoman ? nextWoman : nextMan;
        const uint64_t id = Add(copy, number, place.isWoman, place.position, {0, place.turn, 0});
        m_residents.push_back({.id = id, .fixedDirection = place.turn});
        ++number;
    }
}

uint64_t Residents::Add(uint64_t copy, size_t number, bool isWoman, const Vector& position,
                        const Vector& direction) {
    Role& role = m_town.AddResident(number, NameOf(number, isWoman), isWoman);
    const looks::Person person = m_town.looks.MakePerson(number, isWoman);
    role.staticId = isWoman ? Role::Woman : Role::Man;
    role.equipment = person.Equipment();
    role.surface = person.Surface();
    Entity entity;
    entity.id = role.id;
    entity.role = &role;
    entity.copy = copy;
    entity.position = position;
    entity.direction = direction;
    m_town.Add(entity);
    m_town.portraits[role.id] = PortraitOf(number, isWoman);
    return role.id;
}

/// Returns the path of the resident's own picture, or the name of one of the client's icons if there's no
/// picture.
std::string Residents::PortraitOf(size_t number, bool isWoman) const {
    const std::string own = "portraits/" + looks::LookGenerator::PictureName(number, isWoman) + ".png";
    if (std::filesystem::exists(m_town.content / own)) return "/content/" + own;
    // The client has the icons "head_1" to "head_8", which show men and women in turn.
    constexpr size_t Icons = 8;
    const size_t firstOfPair = number * 2 % Icons + 1;
    return "head_" + std::to_string(isWoman ? firstOfPair + 1 : firstOfPair);
}

void Residents::AddGuide(uint64_t copy) {
    m_guideId = m_town.NewId();
    Entity guide;
    guide.id = m_guideId;
    guide.staticId = GuideStaticId;
    guide.copy = copy;
    guide.name = "诺洛";
    guide.look = GuidesDayClothes;
    // At this position, visitors see the guide when they arrive, even if a panel is open on the right.
    guide.position = {-4, 0, -14.4f};
    guide.direction = {0, 130, 0};
    m_town.Add(guide);
    m_town.portraits[m_guideId] = PortraitOf(looks::LookGenerator::Guide, /*isWoman=*/true);
}

void Residents::Update() {
    ++m_steps;
    constexpr int StepsInTenMinutes = static_cast<int>(600 / StepSeconds);
    if (m_steps % StepsInTenMinutes == 0) ChangeGuidesClothes();

    for (Resident& resident : m_residents) {
        Entity& entity = m_town.entities[resident.id];
        const bool isTalking = ContinueTalks(entity);
        if (isTalking) continue;
        if (resident.fixedDirection)
            TurnTo(entity, *resident.fixedDirection);
        else if (resident.pause > 0)
            --resident.pause;
        else
            Walk(resident);
    }
}

void Residents::ChangeGuidesClothes() {
    const auto guide = m_town.entities.find(m_guideId);
    if (guide == m_town.entities.end()) return;
    std::string& look = guide->second.look;
    look = look == GuidesDayClothes ? GuidesEveningClothes : GuidesDayClothes;
    m_town.SendUpdate(guide->second);
}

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

const Entity* Residents::FindPartner(const Entity& resident) const {
    // Greatest distance in metres at which a resident turns to a user. It's large enough for users who talk
    // to a resident from the place where they have arrived.
    constexpr float Near = 15;
    const Entity* partner = nullptr;
    int mostSteps = 0;
    for (const auto& [id, stepsLeft] : resident.role->talkStepsLeft) {
        if (stepsLeft <= mostSteps) continue;
        const auto user = m_town.entities.find(id);
        if (user == m_town.entities.end() || user->second.copy != resident.copy) continue;
        const Vector &here = resident.position, &there = user->second.position;
        if (std::hypot(there[0] - here[0], there[2] - here[2]) > Near) continue;
        partner = &user->second;
        mostSteps = stepsLeft;
    }
    return partner;
}

void Residents::TurnTo(Entity& entity, float degrees) {
    constexpr float SmallestTurn = 8;
    const float turn = std::remainder(degrees - entity.direction[1], 360.0f);
    if (std::abs(turn) > SmallestTurn) m_town.MoveEntity(entity, entity.position, {0, degrees, 0});
}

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
    const bool staysHere = length < 0.01f;
    if (staysHere) return;
    next = GiveWay(resident, {x / length, 0, z / length}, next);
    m_town.MoveEntity(entity, next, {0, Heading(x, z), 0});
}

Vector Residents::PassWaypoint(Resident& resident, const Entity& entity, float stepLength) {
    const Vector waypoint = m_places.waypoints[resident.to];
    // Stop at one of five waypoints, for 2 to 7.5 seconds.
    const bool stops = m_random() % 5 == 0 && CanStopAt(entity, waypoint);
    if (stops) resident.pause = 4 + static_cast<int>(m_random() % 12);
    ChooseNextWaypoint(resident);
    if (stops) return waypoint;

    // Go on around the corner for the rest of the step. A resident who stopped at each corner would seem to
    // stumble.
    Vector next = waypoint;
    for (float share = 0; share < 1 && Distance(entity.position, next) < stepLength; share += 0.01f)
        next = Lerp(waypoint, m_places.waypoints[resident.to], share);
    return next;
}

void Residents::ChooseNextWaypoint(Resident& resident) {
    const std::vector<size_t>& neighbours = m_places.neighbours[resident.to];
    size_t next = resident.to;
    if (!neighbours.empty()) {
        size_t choice = m_random() % neighbours.size();
        // Turn back only in dead ends: elsewhere, take the neighbour after that one.
        if (neighbours[choice] == resident.from) choice = (choice + 1) % neighbours.size();
        next = neighbours[choice];
    }
    resident.from = resident.to;
    resident.to = next;
}

// --- Walking around others

/// Makes a resident walk around people and objects in the way, not through them.
Vector Residents::GiveWay(const Resident& resident, const Vector& ahead, const Vector& next) const {
    const Entity& entity = m_town.entities.at(resident.id);
    const Entity* obstacle = FindObstacle(entity, ahead);
    if (!obstacle) return next;

    // Pass on the left of somebody who stands on the right, and the other way round. If there's no room on
    // that side, try the other one.
    const float side = DistanceToTheRight(obstacle->position, entity.position, ahead);
    // The positions beside the obstacle, as far from it as residents pass somebody.
    const Vector left = MoveToTheRight(next, ahead, side - PassingDistance);
    const Vector right = MoveToTheRight(next, ahead, side + PassingDistance);
    const bool isOnTheRight = side > 0;
    const Vector &preferred = isOnTheRight ? left : right, &other = isOnTheRight ? right : left;
    if (HasRoomAt(resident, preferred)) return preferred;
    if (HasRoomAt(resident, other)) return other;
    return next;
}

/// Returns the player, resident or object that is in the way, or null if there's none.
const Entity* Residents::FindObstacle(const Entity& resident, const Vector& ahead) const {
    // How far residents look ahead, in metres.
    constexpr float Foresight = 1.6f;
    for (const auto& [id, other] : m_town.entities) {
        if (id == resident.id || other.copy != resident.copy) continue;
        const float distance = DistanceAhead(other.position, resident.position, ahead);
        const float side = DistanceToTheRight(other.position, resident.position, ahead);
        const bool isOutOfTheWay = distance < 0 || distance > Foresight || std::abs(side) >= PassingDistance;
        if (!isOutOfTheWay) return &other;
    }
    return nullptr;
}

bool Residents::HasRoomAt(const Resident& resident, const Vector& position) const {
    // In metres. `UsualRoom`: free space on each side of a path that isn't narrow.
    constexpr float UsualRoom = 0.8f, Rounding = 0.01f;
    const Vector &start = m_places.waypoints[resident.from], &end = m_places.waypoints[resident.to];
    const Vector path{end[0] - start[0], 0, end[2] - start[2]};
    // The length is never 0, even if no path leads away from a waypoint, so that both are the same.
    const float length = std::max(std::hypot(path[0], path[2]), 0.1f);
    // Where the position is, in metres: to the right of the path (negative: to the left), and beyond its end.
    const float side = DistanceToTheRight(position, start, path) / length;
    const float beyondEnd = DistanceAhead(position, end, path) / length;

    // `narrow` has the room on the right. The left side is on the right of those who walk back.
    const auto narrow = m_places.narrow.find(side > 0 ? std::pair(resident.from, resident.to)
                                                      : std::pair(resident.to, resident.from));
    const float room = narrow == m_places.narrow.end() ? UsualRoom : narrow->second;
    return std::abs(side) <= room + Rounding && beyondEnd <= Rounding;
}

/// Returns whether a resident can stop at `place`: nobody else may be within a metre. Otherwise, the two
/// would overlap, or seem to talk with each other.
bool Residents::CanStopAt(const Entity& entity, const Vector& place) const {
    constexpr float Apart = 1;
    for (const auto& [id, other] : m_town.entities) {
        if (id == entity.id || other.copy != entity.copy) continue;
        const float distance = std::hypot(other.position[0] - place[0], other.position[2] - place[2]);
        if (distance < Apart) return false;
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

void ResidentFriendships::SendRequests(Role& resident) {
    constexpr uint64_t HesitationMilliseconds = 4000;
    auto writer = resident.writers.begin();
    while (writer != resident.writers.end()) {
        const auto [id, time] = *writer;
        if (time + HesitationMilliseconds > UtcMilliseconds()) {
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
