#include "content/generators/sounds/Music.h"

#include <iterator>

#include "content/generators/sounds/LoopingSound.h"

namespace content {

namespace {

// Notes are MIDI numbers, as in LoopingSound.

constexpr int Octave = 12, BeatsInBar = 4;

/// The harmony of a bar.
struct Bar {
    int bass;
    int chord[4];
};
struct Note {
    double beat;  // since the beginning of the music
    int note;
    double loudness;
};

}  // namespace

std::vector<float> EveningMusic() {
    // The bass note and the chord of each bar, and the beat, note and loudness of each note in the melody.
    constexpr Bar Bars[] = {{38, {57, 61, 64, 66}}, {35, {57, 59, 62, 66}}, {43, {59, 62, 66, 69}},
                            {33, {57, 59, 64, 66}}, {42, {57, 61, 64, 69}}, {35, {57, 61, 62, 66}},
                            {40, {55, 59, 62, 66}}, {33, {55, 59, 62, 64}}};
    constexpr Note Melody[] = {{0, 78, 0.9},    {1.5, 76, 0.6},  {2, 74, 0.8},    {5, 74, 0.7},
                               {6, 71, 0.8},    {8.5, 69, 0.6},  {9.5, 71, 0.7},  {10.5, 74, 0.8},
                               {12, 76, 0.9},   {16, 81, 0.8},   {17.5, 78, 0.7}, {18, 76, 0.7},
                               {20, 78, 0.8},   {21.5, 74, 0.6}, {24.5, 71, 0.6}, {25.5, 74, 0.7},
                               {26.5, 78, 0.8}, {28, 76, 0.9},   {30, 74, 0.6},   {31, 71, 0.5}};
    constexpr int Order[] = {0, 2, 1, 3, 2, 1, 3, 2};  // in which the chord's notes are struck in each bar
    constexpr double Beat = 60.0 / 76;                 // in seconds

    LoopingSound music(std::size(Bars) * BeatsInBar * Beat);
    for (size_t bar = 0; bar < std::size(Bars); ++bar) {
        const double start = static_cast<double>(bar) * BeatsInBar * Beat;
        music.AddBassNote(start, Bars[bar].bass, /*loudness=*/0.17);
        music.AddBassNote(start + 2.5 * Beat, Bars[bar].bass + Octave, /*loudness=*/0.10);

        // The chord's notes begin before the bar and last into the next one. In the first bar, they begin at
        // the end of the loop: add the loop's length, because a start can't be negative.
        for (const int note : Bars[bar].chord)
            music.AddBowedNote(start + music.Seconds() - 0.5 * Beat, 5.5 * Beat, note, /*loudness=*/0.035);

        // Strike the chord's notes at every half beat, with a few rests. Those on a beat are louder.
        for (int i = 0; i < 8; ++i) {
            const bool isRest = i == 0 || (i + static_cast<int>(bar)) % 5 == 4;
            if (isRest) continue;
            const bool isOnBeat = i % 2 == 0;
            const double loudness = isOnBeat ? 0.1 : 0.075;
            music.AddChime(start + i * Beat / 2, Bars[bar].chord[Order[i]] + Octave, loudness, /*decay=*/0.7);
        }
    }

    for (const Note& note : Melody) music.AddChime(note.beat * Beat, note.note, 0.16 * note.loudness);
    music.AddEcho(/*loudness=*/0.5);
    return music.ToSamples(/*loudness=*/0.10);
}

std::vector<float> LightShowMusic() {
    // The bass note and the chord of each bar.
    constexpr Bar Bars[] = {{33, {57, 60, 64, 71}}, {41, {57, 60, 64, 65}}, {36, {55, 60, 64, 67}},
                            {43, {55, 59, 62, 69}}, {33, {57, 60, 64, 71}}, {38, {57, 60, 62, 65}},
                            {41, {57, 60, 65, 69}}, {40, {56, 59, 62, 64}}};
    constexpr int Order[] = {0, 1, 2, 3, 2, 3, 1, 2};  // in which the chord's notes are struck in each bar
    constexpr double Beat = 60.0 / 104;                // in seconds

    LoopingSound music(std::size(Bars) * BeatsInBar * Beat);
    for (size_t bar = 0; bar < std::size(Bars); ++bar) {
        const double start = static_cast<double>(bar) * BeatsInBar * Beat;
        for (const int note : Bars[bar].chord) music.AddBowedNote(start, 4.4 * Beat, note, /*loudness=*/0.04);
        for (const double beat : {0.0, 1.5, 2.5, 3.5})
            music.AddBassNote(start + beat * Beat, Bars[bar].bass, /*loudness=*/0.22);
        music.AddDrumBeat(start, /*loudness=*/0.55);
        music.AddDrumBeat(start + 2.0 * Beat, /*loudness=*/0.55);
        music.AddDrumBeat(start + 2.75 * Beat, /*loudness=*/0.3);

        // At each half beat, brush the drum and strike one of the chord's notes. Some are louder, which gives
        // the rhythm.
        for (int i = 0; i < 8; ++i) {
            const double time = start + i * Beat / 2;
            music.AddBrushStroke(time, i % 4 == 2 ? 0.09 : 0.035);
            music.AddChime(time, Bars[bar].chord[Order[i]] + Octave, i % 3 == 0 ? 0.16 : 0.10,
                           /*decay=*/0.35);
        }
    }
    music.AddEcho(/*loudness=*/0.3);
    return music.ToSamples(/*loudness=*/0.13);
}

}  // namespace content
