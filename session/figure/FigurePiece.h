#pragma once

#include <string>
#include <vector>

#include "engine/render/Renderer.h"
#include "engine/scene/Scenes.h"

namespace Hotfix {

/// A skinned mesh of a body or of something to wear. Figures are put together from several pieces. Pieces
/// never change, so any thread may read them.
struct FigurePiece {
    struct Bone {
        std::string name;
        /// Matrix from the figure's space to the bone's space, in the rest pose.
        engine::Matrix bind;
    };
    /// A sub-mesh: the name of its material, and its index in the mesh.
    struct SubMesh {
        std::string material;
        size_t index;
    };

    /// The part of the figure that the mesh covers, such as "hips_mesh".
    std::string slot;
    engine::Asset<engine::Mesh> mesh;
    std::vector<Bone> bones;
    std::vector<SubMesh> subMeshes;
};

/// Returns all skinned meshes of a model.
std::vector<FigurePiece> PiecesOf(const engine::SceneObject& model);

/// Several pieces, joined into one mesh that is drawn with a single material. The x of each texture
/// coordinate tells which material the vertex had before, as an index in `materials`.
struct JoinedMesh {
    std::unique_ptr<engine::Mesh> mesh;
    std::vector<std::string> bones, materials;
};
/// Joins pieces into one mesh. Can run on any thread. If pieces have a bone with the same name, its bind pose
/// must be the same, too. If `pieces` is empty, the mesh is null.
JoinedMesh JoinPieces(const std::vector<const FigurePiece*>& pieces);

}  // namespace Hotfix
