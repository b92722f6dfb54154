#pragma once

#include "content/generators/gltf/GltfFile.h"

namespace content {

/// The skinned meshes of a file that GltfFile has written, in the engine's space again.
struct GltfModel {
    struct Bone {
        std::string name;
        Vector3 place;  // of its joint, while the meshes rest
    };
    struct Mesh {
        std::string name;  // of its node
        std::vector<Bone> bones;
        std::vector<MeshPart> parts;  // with their moves, but not how normals follow them
        std::vector<std::string> shapes;
    };
    std::vector<Mesh> meshes;

    /// Throws a FileError or a JsonError.
    static GltfModel Read(const std::string& path);
};

}  // namespace content
