#include "engine/scene/Layers.h"

#include <array>

namespace engine::layers {

namespace {

/// The layers' names by number. Unused layers have an empty name.
const std::array<std::string, 32>& Names() {
    static const std::array<std::string, 32> names = [] {
        std::array<std::string, 32> table;
        table[0] = "Default";
        table[1] = "TransparentFX";
        table[2] = "Ignore Raycast";
        table[4] = "Water";
        table[5] = "UI";
        table[8] = "Ground";
        table[9] = "ElevatorGround";
        table[10] = "Wall";
        table[11] = "SelfPlayer";
        table[12] = "SelfHead";
        table[13] = "VrLoading";
        table[14] = "CloseUp";
        table[30] = "RaycastTransparent";
        return table;
    }();
    return names;
}

}  // namespace

int ByName(std::string_view name) {
    // An empty name would match the first unused layer.
    if (name.empty()) return -1;
    for (size_t i = 0; i < Names().size(); ++i) {
        if (Names()[i] == name) return static_cast<int>(i);
    }
    return -1;
}

const std::string& Name(int layer) { return Names()[static_cast<size_t>(layer) % Names().size()]; }

}  // namespace engine::layers
