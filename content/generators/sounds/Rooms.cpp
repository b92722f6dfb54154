#include "content/generators/sounds/Rooms.h"

#include "content/generators/sounds/Loop.h"
#include "content/generators/sounds/Music.h"
#include "content/generators/sounds/Tones.h"
#include "engine/device/Files.h"

namespace content {

namespace {

/// The evening wind in the trees.
std::vector<float> Breeze() {
    Loop wind(14);
    wind.Rush(1, 120, 500);
    wind.Rush(0.06, 900, 2600);
    return wind.Finish(0.05);
}

}  // namespace

void WriteRoomSounds(const std::string& folder) {
    WriteSound(folder + "/Breeze", Breeze(), Loop::Rate);
    WriteSound(folder + "/Show", ShowMusic(), Loop::Rate);
    // All around the square.
    engine::files::Write(folder + "/sounds.json",
                         R"([{"file": "Breeze.wav", "place": [0, 12, 0], "near": 60, "volume": 0.3}])"
                         "\n");
}

}  // namespace content
