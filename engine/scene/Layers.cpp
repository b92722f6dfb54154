#include "engine/scene/Layers.h"

#include <array>

namespace engine::layers {

namespace {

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
    for (size_t i = 0; i < Names().size(); ++i) {
        if (!name.empty() && Names()[i] == name) return static_cast<int>(i);
    }
    return -1;
}

const std::string& Name(int layer) { return Names()[static_cast<size_t>(layer) % Names().size()]; }

}  // namespace engine::layers
