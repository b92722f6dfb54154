#include "session/figure/FigurePiece.h"

#include <algorithm>

namespace Hotfix {

using engine::BoneInfluence;
using engine::Colour;
using engine::Mesh;
using engine::Vector2;
using engine::Vector3;

namespace {

FigurePiece PieceOf(const engine::SkinnedMeshRenderer& renderer) {
    FigurePiece piece{.slot = renderer.Owner().Name(), .mesh = renderer.Mesh()};
    const Mesh& mesh = *piece.mesh;
    for (size_t i = 0; i < std::min(renderer.bones.size(), mesh.bindPoses.size()); ++i)
        piece.bones.push_back({renderer.bones[i]->Owner().Name(), mesh.bindPoses[i]});
    for (size_t i = 0; i < mesh.SubMeshCount() && i < renderer.SharedMaterials().size(); ++i) {
        const auto& material = renderer.SharedMaterials()[i];
        piece.areas.push_back({material ? material->name : "", i});
    }
    return piece;
}

size_t FindOrAdd(std::vector<std::string>& names, const std::string& name) {
    const auto found = std::ranges::find(names, name);
    if (found == names.end()) names.push_back(name);
    return static_cast<size_t>(std::ranges::find(names, name) - names.begin());
}

/// Collects the vertices and triangles of several pieces, to join them into one mesh.
struct MeshBuilder {
    std::vector<Vector3> places, normals;
    std::vector<Colour> colours;
    std::vector<Vector2> materials;
    std::vector<BoneInfluence> influences;
    std::vector<uint32_t> triangles;

    void Add(const FigurePiece& piece, JoinedMesh& joined) {
        const Mesh& mesh = *piece.mesh;
        const auto first = static_cast<uint32_t>(places.size());
        const size_t count = first + mesh.VertexCount();
        const auto append = [count](auto& list, auto more, auto otherwise) {
            list.insert(list.end(), more.begin(), more.end());
            list.resize(count, otherwise);
        };
        append(places, mesh.Vertices(), Vector3());
        append(normals, mesh.Normals(), Vector3(0, 1, 0));
        append(colours, mesh.Colours(), Colour::White());
        materials.resize(count);
        for (const FigurePiece::Area& area : piece.areas) {
            const auto material = static_cast<float>(FindOrAdd(joined.materials, area.material));
            for (const uint32_t corner : mesh.Indices(area.subMesh)) {
                triangles.push_back(first + corner);
                materials[first + corner].x = material;
            }
            m_areas.push_back({first, mesh.Indices(area.subMesh), mesh.CoarserLevels(area.subMesh)});
        }
        AddInfluences(piece, joined);
        influences.resize(count);
    }

    /// Returns the mesh's levels of detail: first those of its sub-meshes, then coarser ones for the mesh as
    /// a whole, in which small sub-meshes can disappear.
    std::vector<engine::CoarseLevel> CoarserLevels() const {
        std::vector<engine::CoarseLevel> levels = LevelsOfAreas();
        const std::span<const uint32_t> coarsest =
            levels.empty() ? std::span(triangles) : std::span(levels.back().indices);
        const float error = levels.empty() ? 0 : levels.back().error;
        for (engine::CoarseLevel& level :
             engine::MakeCoarseLevels({places, normals, colours, materials, coarsest})) {
            level.error += error;
            levels.push_back(std::move(level));
        }
        return levels;
    }

private:
    /// Joins the levels of detail of all sub-meshes. Each joined level has a maximum error, and takes from
    /// every sub-mesh the coarsest level within that limit.
    std::vector<engine::CoarseLevel> LevelsOfAreas() const {
        std::vector<float> errors;
        for (const Area& area : m_areas) {
            for (const engine::CoarseLevel& level : area.coarser) errors.push_back(level.error);
        }
        std::ranges::sort(errors);
        std::vector<engine::CoarseLevel> levels;
        size_t last = triangles.size();
        for (const float error : errors) {
            size_t count = 0;
            for (const Area& area : m_areas) count += area.IndicesWithin(error).size();
            // Skip a level that saves less than a fifth of the previous level's triangles.
            if (count * 5 > last * 4) continue;
            last = count;
            engine::CoarseLevel& level = levels.emplace_back(engine::CoarseLevel{error, {}});
            level.indices.reserve(count);
            for (const Area& area : m_areas) {
                for (const uint32_t corner : area.IndicesWithin(error))
                    level.indices.push_back(area.first + corner);
            }
        }
        return levels;
    }

    struct Area {
        uint32_t first;
        std::span<const uint32_t> triangles;
        std::span<const engine::CoarseLevel> coarser;

        std::span<const uint32_t> IndicesWithin(float error) const {
            std::span<const uint32_t> corners = triangles;
            for (const engine::CoarseLevel& level : coarser) {
                if (level.error <= error) corners = level.indices;
            }
            return corners;
        }
    };

    void AddInfluences(const FigurePiece& piece, JoinedMesh& joined) {
        std::vector<uint16_t> numbers;
        for (const FigurePiece::Bone& bone : piece.bones) {
            const size_t number = FindOrAdd(joined.bones, bone.name);
            if (number == joined.mesh->bindPoses.size()) joined.mesh->bindPoses.push_back(bone.bind);
            numbers.push_back(static_cast<uint16_t>(number));
        }
        for (BoneInfluence influence : piece.mesh->BoneInfluences()) {
            for (uint16_t& bone : influence.bones) bone = bone < numbers.size() ? numbers[bone] : 0;
            influences.push_back(influence);
        }
    }

    std::vector<Area> m_areas;
};

}  // namespace

std::vector<FigurePiece> PiecesOf(const engine::SceneObject& model) {
    std::vector<FigurePiece> pieces;
    const_cast<engine::SceneObject&>(model).Walk(true, [&](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::SkinnedMeshRenderer>();
        if (renderer && renderer->Mesh()) pieces.push_back(PieceOf(*renderer));
    });
    return pieces;
}

JoinedMesh JoinPieces(const std::vector<const FigurePiece*>& pieces) {
    if (pieces.empty()) return {};
    JoinedMesh joined{std::make_unique<Mesh>("Figure"), {}, {}};
    MeshBuilder builder;
    for (const FigurePiece* piece : pieces) builder.Add(*piece, joined);

    Mesh& mesh = *joined.mesh;
    mesh.SetVertices(builder.places);
    mesh.SetNormals(builder.normals);
    mesh.SetColours(builder.colours);
    mesh.SetUv(builder.materials);
    mesh.SetBoneInfluences(builder.influences);
    mesh.SetTriangles(builder.triangles);
    // Only read the first piece's blend shapes: only faces have them, and a figure has just one face.
    std::vector<Vector3> moves, normalMoves;
    const Mesh& first = *pieces.front()->mesh;
    for (size_t i = 0; i < first.BlendShapeCount(); ++i) {
        moves.assign(builder.places.size(), {});
        normalMoves.assign(builder.places.size(), {});
        for (const Mesh::ShapeMove& move : first.BlendShapeMoves(i)) {
            moves[move.vertex] = move.move;
            normalMoves[move.vertex] = move.normalMove;
        }
        mesh.AddBlendShape(first.BlendShapeName(i), moves, normalMoves);
    }
    mesh.SetCoarserLevels(builder.CoarserLevels());
    return joined;
}

}  // namespace Hotfix
