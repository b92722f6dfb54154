#pragma once

#include <string>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Quaternion.h"
#include "engine/base/Vector.h"
#include "engine/render/Mesh.h"
#include "engine/render/Texture.h"
#include "engine/render/animation/AnimationClip.h"

namespace engine::model {

/// The content of a model file, with all numbers checked. Nodes, meshes, skins and materials refer to each
/// other by index.
struct ModelData {
    struct Node {
        std::string name;
        /// Index of the parent node. If it's -1, the parent is the model's root object. Parents come before
        /// their children.
        int parent = -1;
        Vector3 position;
        Quaternion rotation;
        Vector3 size{1, 1, 1};
        int mesh = -1, skin = -1;
    };
    struct MeshData {
        Asset<engine::Mesh> mesh;
        /// For each sub-mesh, the index of its material, or -1 if it has none.
        std::vector<int> materials;
    };
    struct Skin {
        std::vector<int> bones;
        int root = 0;
    };
    struct MaterialData {
        std::string name;
        Colour colour = Colour::White();
        Asset<Texture> picture;
    };

    std::vector<Node> nodes;
    std::vector<MeshData> meshes;
    std::vector<Skin> skins;
    std::vector<MaterialData> materials;
    std::vector<Asset<AnimationClip>> clips;
};

}  // namespace engine::model
