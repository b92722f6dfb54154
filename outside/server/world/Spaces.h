#pragma once

#include <cstdint>
#include <string_view>

namespace outside::world {

/// One of the world's spaces: a row below is all that the server has to know of it.
struct Space {
    uint64_t id;
    const char* name;
    /// Where people begin, sit and walk there stands in content/scenes/<scene>.places.json. Without that file
    /// they begin in its middle.
    const char* scene;
    /// The content package that brings the scene; empty when the client has it.
    const char* package = "";

    /// The copy of the space that everybody enters.
    constexpr uint64_t Copy() const { return 10'000 + id; }
};

constexpr Space Spaces[] = {
    {101, "欧斯楚广场", "Plaza"}, {102, "黄昏花园", "Plaza"}, {103, "湖畔剧场", "Theatre", "theatre"}};

/// The first one with the scene. Another name than those above doesn't compile.
consteval const Space& SpaceWith(std::string_view scene) {
    for (const Space& space : Spaces) {
        if (space.scene == scene) return space;
    }
    throw "no space has this scene";
}

}  // namespace outside::world
