#include "content/generators/sounds/Places.h"

#include <cmath>
#include <vector>

#include "content/generators/sounds/LoopingSound.h"
#include "content/generators/sounds/Music.h"
#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

/// Returns the sound of a fountain: rushing water, with many small bubbles.
std::vector<float> FountainSound() {
    LoopingSound water(/*seconds=*/8);
    water.AddNoise(/*loudness=*/1, /*deepest=*/350, /*sharpest=*/1500);
    water.AddNoise(/*loudness=*/0.12, /*deepest=*/1500, /*sharpest=*/5000);
    for (int i = 0; i < 1400; ++i) {
        // Pitches from 450 to 2700 hertz. Large bubbles sound deeper, louder and longer. The largest have the
        // size 1.
        const double pitch = 450 * std::pow(6, water.Random()), size = 450 / pitch;
        water.AddBubble(water.Random() * water.Seconds(), pitch,
                        /*loudness=*/0.35 * water.Random() * water.Random() * (0.4 + size),
                        /*decay=*/0.004 + 0.02 * size * water.Random());
    }
    return water.ToSamples(/*loudness=*/0.10);
}

/// Returns the songs of two birds in one tree, and of a third bird that answers from farther away.
std::vector<float> BirdSound() {
    struct Note {
        double start, duration;  // seconds
        double from, to;         // hertz
    };
    static const std::vector<Note> Songs[] = {
        {{0, 0.16, 2250, 2480}, {0.2, 0.13, 2700, 2560}, {0.37, 0.24, 2150, 2320}},
        {{0, 0.12, 2900, 3350}, {0.15, 0.18, 3300, 2650}, {0.4, 0.12, 2900, 3350}, {0.55, 0.2, 3300, 2500}},
        {{0, 0.07, 4100, 3600}, {0.1, 0.07, 4100, 3600}, {0.2, 0.07, 4200, 3650}, {0.3, 0.09, 4300, 3500}},
        {{0, 0.3, 2050, 2150}, {0.36, 0.1, 2750, 3050}}};

    LoopingSound tree(/*seconds=*/14);
    double time = 0.3;
    for (int i = 0; time < tree.Seconds() - 0.8; ++i) {
        const double pitch = 0.95 + 0.1 * tree.Random();  // relative to the song's notes
        const bool isFarBird = i % 3 == 2;
        const double loudness = isFarBird ? 0.25 : 0.6 + 0.4 * tree.Random();
        const std::vector<Note>& song = Songs[(i * 3 + i / 4) % 4];  // all songs, in changing order
        for (const Note& note : song)
            tree.AddChirp(time + note.start, note.duration, note.from * pitch, note.to * pitch, loudness);
        time += 0.9 + 1.3 * tree.Random();
    }
    tree.AddEcho(/*loudness=*/0.5);
    return tree.ToSamples(/*loudness=*/0.05);
}

/// Returns the sound of small waves at a wall, with a few bubbles.
std::vector<float> LakeSound() {
    LoopingSound water(/*seconds=*/10);
    water.AddNoise(/*loudness=*/0.25, /*deepest=*/150, /*sharpest=*/600);
    for (double time = 0; time < water.Seconds(); time += 0.5 + 0.9 * water.Random())
        water.AddWaterWave(time, /*duration=*/1.1 + 0.9 * water.Random(),
                           /*loudness=*/0.7 + 0.9 * water.Random());
    for (int i = 0; i < 40; ++i)
        water.AddBubble(water.Random() * water.Seconds(), /*pitch=*/350 + 500 * water.Random(),
                        /*loudness=*/0.05 * water.Random(),
                        /*decay=*/0.02);
    return water.ToSamples(/*loudness=*/0.06);
}

/// Adds the voices of people who sit together. Each of them talks for a while and then listens.
void AddConversation(LoopingSound& place, int people, double loudness) {
    for (int i = 0; i < people; ++i) {
        const bool isMan = i % 2 == 0;
        const double pitch = isMan ? 105 + 35 * place.Random() : 185 + 50 * place.Random();
        const double ownLoudness = loudness * (0.35 + 0.65 * place.Random());

        double time = 3 * place.Random();
        while (time < place.Seconds()) {
            const double duration = 0.8 + 1.6 * place.Random();
            place.AddSpeech(time, duration, pitch * (0.94 + 0.12 * place.Random()), ownLoudness);
            time += duration + 0.3 + 2.5 * place.Random();
        }
    }
}

/// Returns the sound of a café: people who talk at the tables, cups and spoons.
std::vector<float> CafeSound() {
    LoopingSound tables(/*seconds=*/12);
    AddConversation(tables, /*people=*/8, /*loudness=*/0.5);

    // Cups and spoons. Some of them sound twice.
    for (int i = 0; i < 9; ++i) {
        const double time = tables.Random() * tables.Seconds();
        const int note = 97 + static_cast<int>(7 * tables.Random());
        tables.AddChime(time, note, 0.10 + 0.10 * tables.Random(), /*decay=*/0.07);
        if (i % 2 == 0) tables.AddChime(time + 0.11, note + 2, /*loudness=*/0.08, /*decay=*/0.05);
    }
    tables.AddEcho(/*loudness=*/0.35);
    return tables.ToSamples(/*loudness=*/0.05);
}

/// Returns the sound of a market: many people at some distance, and chimes that hang at the stalls.
std::vector<float> MarketSound() {
    constexpr int Chimes[] = {86, 90, 93, 95, 98};  // notes
    LoopingSound stalls(/*seconds=*/15);
    AddConversation(stalls, /*people=*/14, /*loudness=*/0.4);

    // From time to time, a few of the chimes sound.
    for (double time = 1; time < stalls.Seconds() - 1; time += 2.2 + 2.6 * stalls.Random()) {
        double stroke = time;
        for (int i = 0; i < 4; ++i, stroke += 0.09 + 0.22 * stalls.Random())
            stalls.AddChime(stroke, Chimes[static_cast<size_t>(std::size(Chimes) * stalls.Random())],
                            0.12 + 0.10 * stalls.Random(), /*decay=*/0.8);
    }
    stalls.AddEcho(/*loudness=*/0.6);
    return stalls.ToSamples(/*loudness=*/0.05);
}

}  // namespace

void WritePlaceSounds(const std::string& assets) {
    const std::string folder = assets + "/Sounds/Places/";
    const auto writeLoop = [&](const char* name, const std::vector<float>& samples) {
        WriteSound(folder + name, samples, LoopingSound::Rate);
    };
    writeLoop("Birds", BirdSound());
    writeLoop("Cafe", CafeSound());
    writeLoop("Evening", EveningMusic());
    writeLoop("Fountain", FountainSound());
    writeLoop("Lake", LakeSound());
    writeLoop("Market", MarketSound());
}

}  // namespace content
