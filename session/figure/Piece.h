#pragma once

#include <string>
#include <vector>

#include "engine/render/Renderer.h"
#include "engine/scene/Scenes.h"

namespace Hotfix {

/// A mesh of a model that figures are made of. Nothing changes it, so any thread may read it.
struct Piece {
    struct Bone {
        std::string name;
        /// From the figure's space at rest into the bone's.
        engine::Matrix bind;
    };
    /// One of the mesh's sub-meshes.
    struct Area {
        std::string material;
        size_t subMesh;
    };

    /// The part of a figure that it covers: "hips_mesh".
    std::string slot;
    engine::Asset<engine::Mesh> mesh;
    std::vector<Bone> bones;
    std::vector<Area> areas;
};

/// All skinned meshes of a model.
std::vector<Piece> PiecesOf(const engine::SceneObject& model);

/// Several pieces in one mesh, which one material draws: the first coordinate of each vertex says which of
/// `materials` it had.
struct Sewn {
    std::unique_ptr<engine::Mesh> mesh;
    std::vector<std::string> bones, materials;
};
/// On any thread. Pieces that share a bone know it by one name and bind it in one way. Gives no mesh when
/// there is nothing to sew.
Sewn Sew(const std::vector<const Piece*>& pieces);

}  // namespace Hotfix
