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
constexpr const char* Families[] = {"陈", "周", "许", "沈", "顾", "苏", "江", "叶", "宋", "陆",
                                    "唐", "程", "何", "方", "温", "孟", "夏", "秦", "林", "谢",
                                    "姚", "傅", "钟", "韩", "潘", "杜", "戴", "贺", "尹", "乔"};
constexpr const char* Sons[] = {"子墨", "云舟", "景行", "之恒", "星野",
                                "明远", "书言", "嘉树", "亦辰", "思齐"};
constexpr const char* Daughters[] = {"知夏", "白露", "青禾", "若溪", "晚晴",
                                     "一诺", "清和", "念安", "语桐", "南星"};

/// Returns the name of a resident, which is always the same for the same number. In a crowd of 300, no two
/// men have the same name, and no two women.
std::string NameOf(bool woman, size_t number) {
    const auto& known = woman ? Women : Men;
    if (number < std::size(known)) return known[number];
    number -= std::size(known);
    const auto& given = woman ? Daughters : Sons;
    // Residents with successive numbers get different given names, not only different surnames.
    const size_t family = number % std::size(Families);
    return std::string(Families[family]) + given[(number / std::size(Families) + family) % std::size(given)];
}

/// Returns the direction of a movement in degrees, from 0 to 360: 0 is along z, and 90 along x.
float Heading(float x, float z) {
    const float degrees = std::atan2(x, z) * 57.29578f;
    return degrees < 0 ? degrees + 360 : degrees;
}

float Distance(const Vector& a, const Vector& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

Vector Lerp(const Vector& a, const Vector& b, float share) {
    return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), std::lerp(a[2], b[2], share)};
}

}  // namespace

Residents::Residents(Town& town, const Space& space, int walking)
    : m_town(town), m_places(town.places.at(space.scene)) {
    const Places& places = m_places;
    const uint64_t copy = space.CopyId();
    // A resident's number determines the name and the look. For each gender, the residents who always stand
    // have the numbers from `FirstWalkers` on, and walkers have all other numbers. So the same people stand,
    // however many residents walk. `standing`: number of residents who always stand, by gender.
    constexpr size_t FirstWalkers = 6;
    size_t standing[2] = {};
    for (const Places::Standing& one : places.standing) ++standing[one.isWoman];
    for (int i = 0; i < walking; ++i) {
        const bool isWoman = i % 2 == 1;
        size_t number = static_cast<size_t>(i) / 2;
        if (number >= FirstWalkers) number += standing[isWoman];
        const size_t place = static_cast<size_t>(i) * 7 % places.waypoints.size();
        const size_t next = places.neighbours[place].empty() ? place : places.neighbours[place].front();
        const uint64_t id = Add(copy, number, isWoman, places.waypoints[place], {0, 0, 1});
        m_residents.push_back({id, place, next, 2.0f + 0.1f * static_cast<float>(i % 5), i % 6, {}});
    }
    // Let the first resident who stands accept calls, since somebody who stands is easier to tap than a
    // walker. If no resident stands, the first walker accepts calls.
    if (!m_residents.empty()) town.callableResident = m_residents.front().id;
    size_t next[2] = {FirstWalkers, FirstWalkers};
    for (size_t i = 0; i < places.standing.size(); ++i) {
        const Places::Standing& one = places.standing[i];
        const uint64_t id = Add(copy, next[one.isWoman]++, one.isWoman, one.position, {0, one.turn, 0});
        m_residents.push_back({id, 0, 0, 0, 0, one.turn});
        if (i == 0) town.callableResident = id;
    }
    AddGuide(copy);
}

uint64_t Residents::Add(uint64_t copy, size_t number, bool isWoman, const Vector& position,
                        const Vector& direction) {
    Role& role = m_town.AddResident(number, NameOf(isWoman, number), isWoman);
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
    // The icons show men and women in turn.
    constexpr size_t Icons = 8;
    return "head_" + std::to_string(number * 2 % Icons + isWoman + 1);
}

void Residents::AddGuide(uint64_t copy) {
    Entity guide;
    guide.id = m_guide = m_town.NewId();
    guide.staticId = GuideStaticId;
    guide.copy = copy;
    guide.name = "诺洛";
    guide.look = "0";
    // At this position, visitors see the guide when they arrive, even if a panel is open on the right.
    guide.position = {-4, 0, -14.4f};
    guide.direction = {0, 130, 0};
    m_town.Add(guide);
    m_town.portraits[m_guide] = PortraitOf(looks::LookGenerator::Guide, true);
}

void Residents::Update() {
    // The guide changes clothes every ten minutes. Each call of Update() is a step of half a second.
    constexpr int StepsBetweenClothes = 1200;
    if (const auto guide = m_town.entities.find(m_guide);
        ++m_steps % StepsBetweenClothes == 0 && guide != m_town.entities.end()) {
        guide->second.look = guide->second.look == "0" ? "1" : "0";
        m_town.SendUpdate(guide->second);
    }
    for (Resident& resident : m_residents) {
        Entity& entity = m_town.entities[resident.id];
        if (FacePartner(entity)) continue;
        if (resident.turn)
            TurnTo(entity, *resident.turn);
        else if (resident.pause > 0)
            --resident.pause;
        else
            Walk(resident);
    }
}

bool Residents::FacePartner(Entity& entity) {
    // Greatest distance in metres at which a resident turns to a user. It's large enough for users who talk
    // to a resident from the place where they have arrived.
    constexpr float Near = 15;
    std::map<uint64_t, int>& partners = entity.role->partners;
    std::erase_if(partners, [](const auto& partner) { return partner.second == 0; });
    int longest = 0;
    float heading = 0;
    for (auto& [id, steps] : partners) {
        const int left = steps--;
        const auto partner = m_town.entities.find(id);
        if (left <= longest || partner == m_town.entities.end() || partner->second.copy != entity.copy)
            continue;
        const float x = partner->second.position[0] - entity.position[0],
                    z = partner->second.position[2] - entity.position[2];
        if (std::hypot(x, z) > Near) continue;
        longest = left;
        heading = Heading(x, z);
    }
    if (longest > 0) TurnTo(entity, heading);
    return longest > 0;
}

void Residents::TurnTo(Entity& entity, float degrees) {
    constexpr float Least = 8;
    if (std::abs(std::remainder(degrees - entity.direction[1], 360.0f)) > Least)
        m_town.MoveEntity(entity, entity.position, {0, degrees, 0});
}

void Residents::Walk(Resident& resident) {
    Entity& entity = m_town.entities[resident.id];
    const Vector here = entity.position, goal = m_places.waypoints[resident.to];
    const float rest = Distance(here, goal), step = resident.speed * static_cast<float>(StepSeconds);
    Vector next = goal;
    if (rest > step) {
        next = Lerp(here, goal, step / rest);
    } else {
        if (m_random() % 5 == 0 && CanStopAt(entity, goal))
            resident.pause = 4 + static_cast<int>(m_random() % 12);
        ChooseNextWaypoint(resident);
        // Go on around the corner for the rest of the step. A resident who stopped at each corner would seem
        // to stumble.
        for (float share = 0; resident.pause == 0 && share < 1 && Distance(here, next) < step; share += 0.01f)
            next = Lerp(goal, m_places.waypoints[resident.to], share);
    }
    const float length = Distance(here, next), x = next[0] - here[0], z = next[2] - here[2];
    if (length < 0.01f) return;
    GiveWay(resident, {x / length, 0, z / length}, next);
    m_town.MoveEntity(entity, next, {0, Heading(x, z), 0});
}

void Residents::ChooseNextWaypoint(Resident& resident) {
    const std::vector<size_t>& ways = m_places.neighbours[resident.to];
    size_t choice = ways.empty() ? resident.to : ways[m_random() % ways.size()];
    // Turn back only in dead ends.
    if (choice == resident.from && ways.size() > 1)
        choice = ways[(std::find(ways.begin(), ways.end(), choice) - ways.begin() + 1) %
                      static_cast<long>(ways.size())];
    resident.from = resident.to;
    resident.to = choice;
}

/// Makes a resident walk around people and objects in the way, not through them.
void Residents::GiveWay(const Resident& resident, const Vector& ahead, Vector& next) const {
    constexpr float Apart = 0.8f, Foresight = 1.6f, UsualRoom = 0.8f, Rounding = 0.01f;
    const Entity& entity = m_town.entities.at(resident.id);
    const auto toTheRight = [](const Vector& place, const Vector& of, const Vector& way) {
        return (place[0] - of[0]) * way[2] - (place[2] - of[2]) * way[0];
    };
    const Vector &start = m_places.waypoints[resident.from], &goal = m_places.waypoints[resident.to];
    const auto aside = [&](float shift) {
        return Vector{next[0] + ahead[2] * shift, next[1], next[2] - ahead[0] * shift};
    };
    const auto hasRoom = [&](float shift) {
        const Vector way{goal[0] - start[0], 0, goal[2] - start[2]}, place = aside(shift);
        const float length = std::max(std::hypot(way[0], way[2]), 0.1f),
                    beside = toTheRight(place, start, way) / length,
                    past = ((place[0] - goal[0]) * way[0] + (place[2] - goal[2]) * way[2]) / length;
        const auto narrow = m_places.narrow.find(beside > 0 ? std::pair(resident.from, resident.to)
                                                            : std::pair(resident.to, resident.from));
        const float room = narrow == m_places.narrow.end() ? UsualRoom : narrow->second;
        return std::abs(beside) <= room + Rounding && past <= Rounding;
    };
    for (const auto& [id, other] : m_town.entities) {
        if (id == entity.id || other.copy != entity.copy) continue;
        const float distance = (other.position[0] - entity.position[0]) * ahead[0] +
                               (other.position[2] - entity.position[2]) * ahead[2],
                    side = toTheRight(other.position, entity.position, ahead);
        if (distance < 0 || distance > Foresight || std::abs(side) >= Apart) continue;
        // Pass on the left of somebody who stands on the right, and the other way round. If there's no room
        // on that side, try the other one.
        float shift = side > 0 ? side - Apart : side + Apart;
        if (!hasRoom(shift)) shift = side > 0 ? side + Apart : side - Apart;
        if (hasRoom(shift)) next = aside(shift);
        return;
    }
}

/// Returns whether a resident can stop at `place`: nobody else may be within a metre. Otherwise, the two
/// would overlap, or seem to talk with each other.
bool Residents::CanStopAt(const Entity& entity, const Vector& place) const {
    constexpr float Apart = 1;
    return std::ranges::none_of(m_town.entities, [&](const auto& entry) {
        const Entity& other = entry.second;
        return other.id != entity.id && other.copy == entity.copy &&
               std::hypot(other.position[0] - place[0], other.position[2] - place[2]) < Apart;
    });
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
    constexpr uint64_t Thinks = 2000;
    for (const auto& [id, request] : resident.relations.received) {
        Role* user = m_town.FindRole(id);
        if (!user || request.status != proto::ApplyTodo || request.time + Thinks > UtcMilliseconds())
            continue;
        const bool accepts = m_town.BehaviourOf(resident, "friend") != "refuses";
        m_town.friendships.AnswerRequest(resident, *user, accepts, [](int) {});
    }
}

void ResidentFriendships::SendRequests(Role& resident) {
    constexpr uint64_t Hesitates = 4000;
    std::erase_if(resident.writers, [&](const auto& writer) {
        const auto [id, since] = writer;
        if (since + Hesitates > UtcMilliseconds()) return false;
        // Ask each user only once: if they have refused, don't ask again.
        Role* user = m_town.FindRole(id);
        if (user && !resident.relations.sent.contains(id) && m_town.BehaviourOf(resident, "friend") == "asks")
            m_town.friendships.RequestFriendship(resident, *user, [](int) {});
        return true;
    });
}

}  // namespace outside::world
