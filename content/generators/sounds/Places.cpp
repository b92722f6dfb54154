#include "content/generators/sounds/Places.h"

#include <cmath>
#include <vector>

#include "content/generators/sounds/Loop.h"
#include "content/generators/sounds/Music.h"
#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

/// Four jets fall into a basin.
std::vector<float> Fountain() {
    Loop water(8);
    water.Rush(1, 350, 1500);
    water.Rush(0.12, 1500, 5000);
    for (int i = 0; i < 1400; ++i) {
        const double pitch = 450 * std::pow(6, water.Any()), small = 450 / pitch;
        water.Drop(water.Any() * water.Seconds(), pitch, 0.35 * water.Any() * water.Any() * (0.4 + small),
                   0.004 + 0.02 * small * water.Any());
    }
    return water.Finish(0.10);
}

/// Two in one tree, and one that answers from farther away.
std::vector<float> Birds() {
    struct Note {
        double begins, lasts, from, to;
    };
    static const std::vector<Note> Songs[] = {
        {{0, 0.16, 2250, 2480}, {0.2, 0.13, 2700, 2560}, {0.37, 0.24, 2150, 2320}},
        {{0, 0.12, 2900, 3350}, {0.15, 0.18, 3300, 2650}, {0.4, 0.12, 2900, 3350}, {0.55, 0.2, 3300, 2500}},
        {{0, 0.07, 4100, 3600}, {0.1, 0.07, 4100, 3600}, {0.2, 0.07, 4200, 3650}, {0.3, 0.09, 4300, 3500}},
        {{0, 0.3, 2050, 2150}, {0.36, 0.1, 2750, 3050}}};
    Loop tree(14);
    double time = 0.3;
    for (int i = 0; time < tree.Seconds() - 0.8; ++i) {
        const double height = 0.95 + 0.1 * tree.Any(), loudness = i % 3 == 2 ? 0.25 : 0.6 + 0.4 * tree.Any();
        for (const Note& note : Songs[(i * 3 + i / 4) % 4])
            tree.Chirp(time + note.begins, note.lasts, note.from * height, note.to * height, loudness);
        time += 0.9 + 1.3 * tree.Any();
    }
    tree.Echo(0.5);
    return tree.Finish(0.05);
}

/// Small waves at a wall, and sometimes a bubble.
std::vector<float> Lake() {
    Loop water(10);
    water.Rush(0.25, 150, 600);
    for (double time = 0; time < water.Seconds(); time += 0.5 + 0.9 * water.Any())
        water.Lap(time, 1.1 + 0.9 * water.Any(), 0.7 + 0.9 * water.Any());
    for (int i = 0; i < 40; ++i)
        water.Drop(water.Any() * water.Seconds(), 350 + 500 * water.Any(), 0.05 * water.Any(), 0.02);
    return water.Finish(0.06);
}

/// Some who sit together: each talks for a while and then listens.
void Converse(Loop& place, int people, double loudness) {
    for (int i = 0; i < people; ++i) {
        const double pitch = i % 2 == 0 ? 105 + 35 * place.Any() : 185 + 50 * place.Any();
        const double near = loudness * (0.35 + 0.65 * place.Any());
        for (double time = 3 * place.Any(); time < place.Seconds();) {
            const double lasts = 0.8 + 1.6 * place.Any();
            place.Talk(time, lasts, pitch * (0.94 + 0.12 * place.Any()), near);
            time += lasts + 0.3 + 2.5 * place.Any();
        }
    }
}

/// Talk at the tables, cups and spoons.
std::vector<float> Cafe() {
    Loop tables(12);
    Converse(tables, 8, 0.5);
    for (int i = 0; i < 9; ++i) {
        const double time = tables.Any() * tables.Seconds();
        const int note = 97 + static_cast<int>(7 * tables.Any());
        tables.Strike(time, note, 0.10 + 0.10 * tables.Any(), 0.07);
        if (i % 2 == 0) tables.Strike(time + 0.11, note + 2, 0.08, 0.05);
    }
    tables.Echo(0.35);
    return tables.Finish(0.05);
}

/// Many people at some distance, and chimes that hang at the stalls.
std::vector<float> Market() {
    constexpr int Chimes[] = {86, 90, 93, 95, 98};
    Loop stalls(15);
    Converse(stalls, 14, 0.4);
    for (double time = 1; time < stalls.Seconds() - 1; time += 2.2 + 2.6 * stalls.Any()) {
        double stroke = time;
        for (int i = 0; i < 4; ++i, stroke += 0.09 + 0.22 * stalls.Any())
            stalls.Strike(stroke, Chimes[static_cast<size_t>(5 * stalls.Any())], 0.12 + 0.10 * stalls.Any(),
                          0.8);
    }
    stalls.Echo(0.6);
    return stalls.Finish(0.05);
}

}  // namespace

void WritePlaceSounds(const std::string& assets) {
    const std::string folder = assets + "/Sounds/Places/";
    const auto write = [&](const char* name, const std::vector<float>& samples) {
        WriteSound(folder + name, samples, Loop::Rate);
    };
    write("Birds", Birds());
    write("Cafe", Cafe());
    write("Evening", EveningMusic());
    write("Fountain", Fountain());
    write("Lake", Lake());
    write("Market", Market());
}

}  // namespace content
