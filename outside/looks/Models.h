#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <vector>

namespace outside::looks {

using Vector = std::array<double, 3>;

/// What there is to know of a model without its meshes.
struct ModelFile {
    struct Bone {
        std::string name;
        int parent = -1;
        /// Within its parent, in metres, in the client's space.
        Vector place{};
    };
    /// Parents first.
    std::vector<Bone> bones;
    std::vector<std::string> materials;

    /// From a binary glTF file. Empty when it can't be read.
    static ModelFile Read(const std::filesystem::path& file);
};

}  // namespace outside::looks
