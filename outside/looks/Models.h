#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

namespace outside::looks {

using Vector = std::array<double, 3>;

/// The bones and materials of a model file, without the meshes.
struct ModelFile {
    struct Bone {
        std::string name;
        int parent = -1;
        /// Position relative to the parent, in metres and in the client's coordinate system.
        Vector place{};
    };
    /// Parents come before their children.
    std::vector<Bone> bones;
    std::vector<std::string> materials;

    /// Reads a binary glTF file. Returns an empty model if it can't be read.
    static ModelFile Read(const std::filesystem::path& file);
};

}  // namespace outside::looks
