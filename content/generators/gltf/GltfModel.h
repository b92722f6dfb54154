#pragma once

#include "content/generators/gltf/GltfFile.h"

namespace content {

/// The skinned meshes of a file that GltfFile has written, converted back to the engine's coordinate system.
struct GltfModel {
    struct Bone {
        std::string name;
        Vector3 position;  // position of the joint at rest, in the space of the meshes
    };
    struct Mesh {
        std::string name;  // the name of the mesh's node
        std::vector<Bone> bones;
        std::vector<MeshPart> parts;          // with `positionOffsets`, but without `normalOffsets`
        std::vector<std::string> shapeNames;  // names of the blend shapes
    };
    std::vector<Mesh> meshes;

    /// Reads a file. Throws a FileError or a JsonError if that fails.
    static GltfModel Read(const std::string& path);
};

}  // namespace content
