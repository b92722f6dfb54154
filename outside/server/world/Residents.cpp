#include "outside/server/world/Residents.h"

#include <cmath>

namespace outside::world {

namespace {

constexpr const char* Names[] = {"小满",  "林深", "Ada",  "阿澈", "Mika", "知夏",
                                 "Jonas", "白露", "Noor", "星野", "Lena", "青禾"};

}  // namespace

Residents::Residents(Town& town, uint64_t copy, int count) : m_town(town) {
    for (int i = 0; i < count; ++i) {
        const size_t names = std::size(Names);
        const std::string number =
            i < static_cast<int>(names) ? "" : " " + std::to_string(i / static_cast<int>(names) + 1);
        Role& role = town.AddRole("", Names[static_cast<size_t>(i) % names] + number, i % 2);
        // The avatars 1 to 8 are men and women in turn.
        role.staticId = static_cast<uint64_t>(i) % 8 + 1;
        const size_t place = static_cast<size_t>(i) * 7 % town.places.places.size();
        const size_t next =
            town.places.neighbours[place].empty() ? place : town.places.neighbours[place].front();
        Being being;
        being.id = role.id;
        being.role = &role;
        being.copy = copy;
        being.position = town.places.places[place];
        being.direction = {0, 0, 1};
        town.Enter(being);
        m_residents.push_back({role.id, place, next, 2.0f + 0.1f * static_cast<float>(i % 5), i % 6});
    }
    Being guide;
    guide.id = m_guide = town.NewId();
    guide.staticId = GuideStaticId;
    guide.copy = copy;
    guide.look = "0";
    guide.position = {3, 0, -8.5f};
    guide.direction = {0, 195, 0};
    town.Enter(guide);
}

void Residents::Step() {
    constexpr int StepsBetweenClothes = 40;
    if (const auto guide = m_town.beings.find(m_guide);
        ++m_steps % StepsBetweenClothes == 0 && guide != m_town.beings.end()) {
        guide->second.look = guide->second.look == "0" ? "1" : "0";
        m_town.Changed(guide->second);
    }
    for (Resident& resident : m_residents) {
        if (resident.pause > 0)
            --resident.pause;
        else
            Walk(resident);
    }
}

void Residents::Walk(Resident& resident) {
    Being& being = m_town.beings[resident.id];
    const Vector& goal = m_town.places.places[resident.to];
    Vector way{}, next = being.position;
    float rest = 0;
    for (size_t i = 0; i < 3; ++i) {
        way[i] = goal[i] - being.position[i];
        rest += way[i] * way[i];
    }
    rest = std::sqrt(rest);
    const float step = resident.speed * static_cast<float>(StepSeconds);
    const bool arrives = rest <= step;
    for (size_t i = 0; i < 3; ++i) next[i] = arrives ? goal[i] : being.position[i] + way[i] * step / rest;
    const float turn = rest > 0 ? std::atan2(way[0], way[2]) * 57.29578f : being.direction[1];
    if (rest > 0.01f) m_town.Walk(being, next, {0, turn < 0 ? turn + 360 : turn, 0});
    if (!arrives) return;

    const std::vector<size_t>& ways = m_town.places.neighbours[resident.to];
    if (m_random() % 5 == 0) resident.pause = 4 + static_cast<int>(m_random() % 12);
    size_t choice = ways.empty() ? resident.to : ways[m_random() % ways.size()];
    // Turning back is for dead ends.
    if (choice == resident.from && ways.size() > 1)
        choice = ways[(std::find(ways.begin(), ways.end(), choice) - ways.begin() + 1) %
                      static_cast<long>(ways.size())];
    resident.from = resident.to;
    resident.to = choice;
}

}  // namespace outside::world
