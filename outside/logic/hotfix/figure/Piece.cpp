#include "outside/logic/hotfix/figure/Piece.h"

#include <algorithm>

namespace Hotfix {

using engine::BoneInfluence;
using engine::Colour;
using engine::Mesh;
using engine::Vector2;
using engine::Vector3;

namespace {

Piece PieceOf(engine::SkinnedMeshRenderer& renderer) {
    const Mesh& mesh = *renderer.Mesh();
    const auto copy = [](auto values) { return std::vector(values.begin(), values.end()); };
    Piece piece{.slot = renderer.Owner().Name(),
                .places = copy(mesh.Vertices()),
                .normals = copy(mesh.Normals()),
                .colours = copy(mesh.Colours()),
                .influences = copy(mesh.BoneInfluences())};
    piece.normals.resize(piece.places.size(), {0, 1, 0});
    piece.colours.resize(piece.places.size(), Colour::White());
    piece.influences.resize(piece.places.size());
    for (size_t i = 0; i < std::min(renderer.bones.size(), mesh.bindPoses.size()); ++i)
        piece.bones.push_back({renderer.bones[i]->Owner().Name(), mesh.bindPoses[i]});
    for (size_t i = 0; i < mesh.SubMeshCount() && i < renderer.SharedMaterials().size(); ++i) {
        const auto& material = renderer.SharedMaterials()[i];
        piece.areas.push_back({material ? material->name : "", copy(mesh.Indices(i))});
    }
    for (size_t i = 0; i < mesh.BlendShapeCount(); ++i)
        piece.shapes.push_back({mesh.BlendShapeName(i), copy(mesh.BlendShapeMoves(i))});
    return piece;
}

size_t PlaceOf(std::vector<std::string>& names, const std::string& name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) names.push_back(name);
    return static_cast<size_t>(std::ranges::find(names, name) - names.begin());
}

/// The lists of the new mesh while pieces come in.
struct Seam {
    std::vector<Vector3> places, normals;
    std::vector<Colour> colours;
    std::vector<Vector2> materials;
    std::vector<BoneInfluence> influences;
    std::vector<uint32_t> triangles;

    void Add(const Piece& piece, Sewn& sewn) {
        const auto first = static_cast<uint32_t>(places.size());
        places.insert(places.end(), piece.places.begin(), piece.places.end());
        normals.insert(normals.end(), piece.normals.begin(), piece.normals.end());
        colours.insert(colours.end(), piece.colours.begin(), piece.colours.end());
        materials.resize(places.size());
        for (const Piece::Area& area : piece.areas) {
            const auto material = static_cast<float>(PlaceOf(sewn.materials, area.material));
            for (const uint32_t corner : area.triangles) {
                triangles.push_back(first + corner);
                materials[first + corner].x = material;
            }
        }
        AddInfluences(piece, sewn);
    }

private:
    void AddInfluences(const Piece& piece, Sewn& sewn) {
        std::vector<uint16_t> numbers;
        for (const Piece::Bone& bone : piece.bones) {
            const size_t number = PlaceOf(sewn.bones, bone.name);
            if (number == sewn.mesh->bindPoses.size()) sewn.mesh->bindPoses.push_back(bone.bind);
            numbers.push_back(static_cast<uint16_t>(number));
        }
        for (BoneInfluence influence : piece.influences) {
            for (uint16_t& bone : influence.bones) bone = bone < numbers.size() ? numbers[bone] : 0;
            influences.push_back(influence);
        }
    }
};

}  // namespace

std::vector<Piece> PiecesOf(const engine::SceneObject& model) {
    std::vector<Piece> pieces;
    const_cast<engine::SceneObject&>(model).Walk(true, [&](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::SkinnedMeshRenderer>();
        if (renderer && renderer->Mesh()) pieces.push_back(PieceOf(*renderer));
    });
    return pieces;
}

Sewn Sew(const std::vector<const Piece*>& pieces) {
    if (pieces.empty()) return {};
    Sewn sewn{std::make_unique<Mesh>("Figure"), {}, {}};
    Seam seam;
    for (const Piece* piece : pieces) seam.Add(*piece, sewn);

    Mesh& mesh = *sewn.mesh;
    mesh.SetVertices(seam.places);
    mesh.SetNormals(seam.normals);
    mesh.SetColours(seam.colours);
    mesh.SetUv(seam.materials);
    mesh.SetBoneInfluences(seam.influences);
    mesh.SetTriangles(seam.triangles);
    // Only the first one's: nobody wears a second face.
    std::vector<Vector3> moves, normalMoves;
    for (const Piece::Shape& shape : pieces.front()->shapes) {
        moves.assign(seam.places.size(), {});
        normalMoves.assign(seam.places.size(), {});
        for (const Mesh::ShapeMove& move : shape.moves) {
            moves[move.vertex] = move.move;
            normalMoves[move.vertex] = move.normalMove;
        }
        mesh.AddBlendShape(shape.name, moves, normalMoves);
    }
    mesh.PrepareForDistance();
    return sewn;
}

}  // namespace Hotfix
