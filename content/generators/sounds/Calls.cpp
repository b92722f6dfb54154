#include "content/generators/sounds/Calls.h"

#include "content/generators/sounds/LoopingSound.h"
#include "content/generators/sounds/Tones.h"

namespace content {

namespace {

/// Returns the ringtone: a short phrase, the same phrase more quietly, and a rest.
std::vector<float> Ringtone() {
    constexpr int Notes[] = {69, 73, 76, 81, 78, 76};  // MIDI numbers
    LoopingSound ring(/*seconds=*/3.2);
    double time = 0.02;
    // The phrase is repeated after 1.15 seconds.
    for (const int note : Notes) {
        constexpr double Decay = 0.22;
        ring.AddChime(time, note, /*loudness=*/0.5, Decay);
        ring.AddChime(time + 1.15, note, /*loudness=*/0.35, Decay);
        time += 0.14;
    }
    ring.AddEcho(/*loudness=*/0.25);
    return ring.ToSamples(/*loudness=*/0.07);
}

}  // namespace

void WriteCallSounds(const std::string& assets) {
    const std::string folder = assets + "/Sounds/Voice/";
    WriteSound(folder + "Ring", Ringtone(), LoopingSound::Rate);

    // MixTones() gets the length of the sound in seconds, and then its tones. The numbers of a tone are:
    // pitch at its beginning and at its end, start, length, loudness.
    WriteSound(folder + "CallTaken",
               MixTones(0.42, {{523, 523, 0, 0.2, 0.13}, {784, 784, 0.12, 0.28, 0.14}}));
    WriteSound(folder + "CallEnded", MixTones(0.46, {{587, 587, 0, 0.2, 0.12}, {392, 392, 0.14, 0.3, 0.13}}));
    WriteSound(folder + "MicrophoneOn", MixTones(0.16, {{587, 740, 0, 0.15, 0.12}}));
    WriteSound(folder + "MicrophoneOff", MixTones(0.16, {{587, 440, 0, 0.15, 0.11}}));
}

}  // namespace content
