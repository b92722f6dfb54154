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

// For a crowd: surname and given name.
constexpr const char* Families[] = {"陈", "周", "许", "沈", "顾", "苏", "江", "叶", "宋", "陆",
                                    "唐", "程", "何", "方", "温", "孟", "夏", "秦", "林", "谢",
                                    "姚", "傅", "钟", "韩", "潘", "杜", "戴", "贺", "尹", "乔"};
constexpr const char* Sons[] = {"子墨", "云舟", "景行", "之恒", "星野",
                                "明远", "书言", "嘉树", "亦辰", "思齐"};
constexpr const char* Daughters[] = {"知夏", "白露", "青禾", "若溪", "晚晴",
                                     "一诺", "清和", "念安", "语桐", "南星"};

/// The same for the same number. Of 300 in a crowd no two men have one name, nor two women.
std::string NameOf(bool woman, size_t number) {
    const auto& known = woman ? Women : Men;
    if (number < std::size(known)) return known[number];
    number -= std::size(known);
    const auto& given = woman ? Daughters : Sons;
    // The first names of neighbours differ too.
    const size_t family = number % std::size(Families);
    return std::string(Families[family]) + given[(number / std::size(Families) + family) % std::size(given)];
}

/// Degrees.
float Heading(float x, float z) {
    const float degrees = std::atan2(x, z) * 57.29578f;
    return degrees < 0 ? degrees + 360 : degrees;
}

float Distance(const Vector& a, const Vector& b) { return std::hypot(a[0] - b[0], a[1] - b[1], a[2] - b[2]); }

Vector Between(const Vector& a, const Vector& b, float share) {
    return {std::lerp(a[0], b[0], share), std::lerp(a[1], b[1], share), std::lerp(a[2], b[2], share)};
}

}  // namespace

Residents::Residents(Town& town, const Space& space, int walking)
    : m_town(town), m_places(town.places.at(space.scene)) {
    const Places& places = m_places;
    const uint64_t copy = space.Copy();
    // By gender. Those who stand have the next numbers after the first walkers, so they are the same people
    // however many walk.
    constexpr size_t FirstWalkers = 6;
    size_t standing[2] = {};
    for (const Places::Standing& one : places.standing) ++standing[one.isWoman];
    for (int i = 0; i < walking; ++i) {
        const bool isWoman = i % 2 == 1;
        size_t number = static_cast<size_t>(i) / 2;
        if (number >= FirstWalkers) number += standing[isWoman];
        const size_t place = static_cast<size_t>(i) * 7 % places.places.size();
        const size_t next = places.neighbours[place].empty() ? place : places.neighbours[place].front();
        const uint64_t id = Add(copy, number, isWoman, places.places[place], {0, 0, 1});
        m_residents.push_back({id, place, next, 2.0f + 0.1f * static_cast<float>(i % 5), i % 6, {}});
    }
    // One who stands is easier to tap.
    if (!m_residents.empty()) town.answersCalls = m_residents.front().id;
    size_t next[2] = {FirstWalkers, FirstWalkers};
    for (size_t i = 0; i < places.standing.size(); ++i) {
        const Places::Standing& one = places.standing[i];
        const uint64_t id = Add(copy, next[one.isWoman]++, one.isWoman, one.position, {0, one.turn, 0});
        m_residents.push_back({id, 0, 0, 0, 0, one.turn});
        if (i == 0) town.answersCalls = id;
    }
    AddGuide(copy);
}

uint64_t Residents::Add(uint64_t copy, size_t number, bool isWoman, const Vector& position,
                        const Vector& direction) {
    Role& role = m_town.AddResident(number, NameOf(isWoman, number), isWoman);
    const looks::Person person = m_town.looks.Make(number, isWoman);
    role.staticId = isWoman ? Role::Woman : Role::Man;
    role.equipment = person.Equipment();
    role.surface = person.Surface();
    Being being;
    being.id = role.id;
    being.role = &role;
    being.copy = copy;
    being.position = position;
    being.direction = direction;
    m_town.Enter(being);
    m_town.portraits[role.id] = PortraitOf(number, isWoman);
    return role.id;
}

/// The path of a picture of their own, or the icon of somebody else.
std::string Residents::PortraitOf(size_t number, bool isWoman) const {
    const std::string own = "portraits/" + looks::Composer::NameOf(number, isWoman) + ".png";
    if (std::filesystem::exists(m_town.content / own)) return "/content/" + own;
    // Men and women in turn.
    constexpr size_t Icons = 8;
    return "head_" + std::to_string(number * 2 % Icons + isWoman + 1);
}

void Residents::AddGuide(uint64_t copy) {
    Being guide;
    guide.id = m_guide = m_town.NewId();
    guide.staticId = GuideStaticId;
    guide.copy = copy;
    guide.name = "诺洛";
    guide.look = "0";
    // Where those who arrive see her, also beside a panel on the right.
    guide.position = {-4, 0, -14.4f};
    guide.direction = {0, 130, 0};
    m_town.Enter(guide);
    m_town.portraits[m_guide] = PortraitOf(looks::Composer::Guide, true);
}

void Residents::Step() {
    // Ten minutes.
    constexpr int StepsBetweenClothes = 1200;
    if (const auto guide = m_town.beings.find(m_guide);
        ++m_steps % StepsBetweenClothes == 0 && guide != m_town.beings.end()) {
        guide->second.look = guide->second.look == "0" ? "1" : "0";
        m_town.Changed(guide->second);
    }
    for (Resident& resident : m_residents) {
        Being& being = m_town.beings[resident.id];
        if (Listen(being)) continue;
        if (resident.turn)
            TurnTo(being, *resident.turn);
        else if (resident.pause > 0)
            --resident.pause;
        else
            Walk(resident);
    }
}

bool Residents::Listen(Being& being) {
    // As far as from where people arrive.
    constexpr float Near = 15;
    std::map<uint64_t, int>& partners = being.role->partners;
    std::erase_if(partners, [](const auto& partner) { return partner.second == 0; });
    int longest = 0;
    float heading = 0;
    for (auto& [id, steps] : partners) {
        const int left = steps--;
        const auto partner = m_town.beings.find(id);
        if (left <= longest || partner == m_town.beings.end() || partner->second.copy != being.copy) continue;
        const float x = partner->second.position[0] - being.position[0],
                    z = partner->second.position[2] - being.position[2];
        if (std::hypot(x, z) > Near) continue;
        longest = left;
        heading = Heading(x, z);
    }
    if (longest > 0) TurnTo(being, heading);
    return longest > 0;
}

void Residents::TurnTo(Being& being, float degrees) {
    constexpr float Least = 8;
    if (std::abs(std::remainder(degrees - being.direction[1], 360.0f)) > Least)
        m_town.Walk(being, being.position, {0, degrees, 0});
}

void Residents::Walk(Resident& resident) {
    Being& being = m_town.beings[resident.id];
    const Vector here = being.position, goal = m_places.places[resident.to];
    const float rest = Distance(here, goal), step = resident.speed * static_cast<float>(StepSeconds);
    Vector next = goal;
    if (rest > step) {
        next = Between(here, goal, step / rest);
    } else {
        if (m_random() % 5 == 0 && HasRoom(being, goal))
            resident.pause = 4 + static_cast<int>(m_random() % 12);
        ChooseWay(resident);
        // Whoever went only as far as the corner would halt there, and seem to stumble.
        for (float share = 0; resident.pause == 0 && share < 1 && Distance(here, next) < step; share += 0.01f)
            next = Between(goal, m_places.places[resident.to], share);
    }
    const float length = Distance(here, next), x = next[0] - here[0], z = next[2] - here[2];
    if (length < 0.01f) return;
    GiveWay(resident, {x / length, 0, z / length}, next);
    m_town.Walk(being, next, {0, Heading(x, z), 0});
}

void Residents::ChooseWay(Resident& resident) {
    const std::vector<size_t>& ways = m_places.neighbours[resident.to];
    size_t choice = ways.empty() ? resident.to : ways[m_random() % ways.size()];
    // Turning back is for dead ends.
    if (choice == resident.from && ways.size() > 1)
        choice = ways[(std::find(ways.begin(), ways.end(), choice) - ways.begin() + 1) %
                      static_cast<long>(ways.size())];
    resident.from = resident.to;
    resident.to = choice;
}

/// Two who stand and talk aren't walked through.
void Residents::GiveWay(const Resident& resident, const Vector& ahead, Vector& next) const {
    constexpr float Apart = 0.8f, Foresight = 1.6f, UsualRoom = 0.8f, Rounding = 0.01f;
    const Being& being = m_town.beings.at(resident.id);
    const auto toTheRight = [](const Vector& place, const Vector& of, const Vector& way) {
        return (place[0] - of[0]) * way[2] - (place[2] - of[2]) * way[0];
    };
    const Vector &start = m_places.places[resident.from], &goal = m_places.places[resident.to];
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
    for (const auto& [id, other] : m_town.beings) {
        if (id == being.id || other.copy != being.copy) continue;
        const float distance = (other.position[0] - being.position[0]) * ahead[0] +
                               (other.position[2] - being.position[2]) * ahead[2],
                    side = toTheRight(other.position, being.position, ahead);
        if (distance < 0 || distance > Foresight || std::abs(side) >= Apart) continue;
        // To the left of who stands on the right, or else around the other side.
        float shift = side > 0 ? side - Apart : side + Apart;
        if (!hasRoom(shift)) shift = side > 0 ? side + Apart : side - Apart;
        if (hasRoom(shift)) next = aside(shift);
        return;
    }
}

/// Whoever stopped where somebody stands would share a body with them, or join their talk.
bool Residents::HasRoom(const Being& being, const Vector& place) const {
    constexpr float Apart = 1;
    return std::ranges::none_of(m_town.beings, [&](const auto& entry) {
        const Being& other = entry.second;
        return other.id != being.id && other.copy == being.copy &&
               std::hypot(other.position[0] - place[0], other.position[2] - place[2]) < Apart;
    });
}

// --- Friends

void Neighbours::Step() {
    for (auto& [id, role] : m_town.roles) {
        if (!role.LivesHere()) continue;
        AnswerRequests(role);
        AskWriters(role);
    }
}

void Neighbours::AnswerRequests(Role& resident) {
    constexpr uint64_t Thinks = 2000;
    for (const auto& [id, request] : resident.relations.received) {
        Role* user = m_town.FindRole(id);
        if (!user || request.status != proto::ApplyTodo || request.time + Thinks > UtcMilliseconds())
            continue;
        const bool accepts = m_town.Manner(resident, "friend") != "refuses";
        m_town.friendships.Reply(resident, *user, accepts, [](int) {});
    }
}

void Neighbours::AskWriters(Role& resident) {
    constexpr uint64_t Hesitates = 4000;
    std::erase_if(resident.writers, [&](const auto& writer) {
        const auto [id, since] = writer;
        if (since + Hesitates > UtcMilliseconds()) return false;
        // Once: whoever refuses isn't asked again.
        Role* user = m_town.FindRole(id);
        if (user && !resident.relations.sent.contains(id) && m_town.Manner(resident, "friend") == "asks")
            m_town.friendships.Ask(resident, *user, [](int) {});
        return true;
    });
}

}  // namespace outside::world
