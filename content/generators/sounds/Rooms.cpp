#include "content/generators/sounds/Rooms.h"

#include "content/generators/sounds/LoopingSound.h"
#include "content/generators/sounds/Music.h"
#include "content/generators/sounds/Tones.h"
#include "engine/device/Files.h"

namespace content {

namespace {

/// Returns the sound of the evening wind in the trees.
std::vector<float> BreezeSound() {
    LoopingSound wind(/*seconds=*/14);
    wind.AddNoise(/*loudness=*/1, /*deepest=*/120, /*sharpest=*/500);
    wind.AddNoise(/*loudness=*/0.06, /*deepest=*/900, /*sharpest=*/2600);
    return wind.ToSamples(/*loudness=*/0.05);
}

}  // namespace

void WriteRoomSounds(const std::string& folder) {
    WriteSound(folder + "/Breeze", BreezeSound(), LoopingSound::Rate);
    WriteSound(folder + "/Show", LightShowMusic(), LoopingSound::Rate);
    // The list of background sounds and their places. The music isn't in it, because it only plays during
    // light shows. The wind has its full volume everywhere on the town square.
    engine::files::Write(folder + "/sounds.json",
                         R"([{"file": "Breeze.wav", "place": [0, 12, 0], "near": 60, "volume": 0.3}])"
                         "\n");
}

}  // namespace content
