#include "content/generators/sounds/Rooms.h"

#include "content/generators/sounds/LoopingSound.h"
#include "content/generators/sounds/Music.h"
#include "content/generators/sounds/Tones.h"
#include "engine/device/Files.h"

namespace content {

namespace {

/// Returns the sound of the evening wind in the trees.
std::vector<float> BreezeSound() {
    LoopingSound wind(14);
    wind.AddNoise(1, 120, 500);
    wind.AddNoise(0.06, 900, 2600);
    return wind.ToSamples(0.05);
}

}  // namespace

void WriteRoomSounds(const std::string& folder) {
    WriteSound(folder + "/Breeze", BreezeSound(), LoopingSound::Rate);
    WriteSound(folder + "/Show", LightShowMusic(), LoopingSound::Rate);
    // The wind has its full volume everywhere on the town square.
    engine::files::Write(folder + "/sounds.json",
                         R"([{"file": "Breeze.wav", "place": [0, 12, 0], "near": 60, "volume": 0.3}])"
                         "\n");
}

}  // namespace content
