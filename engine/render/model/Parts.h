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

/// What a model's file holds, each number checked. Numbers of other parts are places in these lists.
struct Parts {
    struct Node {
        std::string name;
        /// -1 hangs on the root. Parents stand before their children.
        int parent = -1;
        Vector3 position;
        Quaternion turn;
        Vector3 size{1, 1, 1};
        int mesh = -1, skin = -1;
    };
    struct Shape {
        Asset<engine::Mesh> mesh;
        /// One for each sub-mesh.
        std::vector<int> materials;
    };
    struct Skin {
        std::vector<int> bones;
        int root = 0;
    };
    struct Surface {
        std::string name;
        Colour colour = Colour::White();
        Asset<Texture> picture;
    };

    std::vector<Node> nodes;
    std::vector<Shape> meshes;
    std::vector<Skin> skins;
    std::vector<Surface> materials;
    std::vector<Asset<AnimationClip>> clips;
};

}  // namespace engine::model
