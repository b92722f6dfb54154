#pragma once

#include <cstdint>
#include <string_view>

namespace outside::world {

/// One of the world's spaces. To add a space to the server, add a row to the table below.
struct Space {
    uint64_t id;
    const char* name;
    /// Name of the scene. Its generator in content/generators/ writes the file scenes/<scene>.places.json to
    /// the server's content folder. This file says where players arrive and sit, and where residents walk.
    /// Without it, players arrive in the middle of the scene.
    const char* scene;
    /// Name of the content package with the scene; empty if the scene is part of the client.
    const char* package = "";

    /// Returns the id of the space's copy (its instance). There is only one, which all players enter.
    constexpr uint64_t CopyId() const { return 10'000 + id; }
};

constexpr Space Spaces[] = {
    {101, "欧斯楚广场", "Plaza"}, {102, "黄昏花园", "Plaza"}, {103, "湖畔剧场", "Theatre", "theatre"}};

/// Returns the first space with this scene. If no space has it, the call doesn't compile.
consteval const Space& SpaceWithScene(std::string_view scene) {
    for (const Space& space : Spaces) {
        if (space.scene == scene) return space;
    }
    throw "no space has this scene";
}

}  // namespace outside::world
