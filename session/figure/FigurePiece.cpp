#include "session/figure/FigurePiece.h"

#include <algorithm>

namespace Hotfix {

using engine::BoneInfluence;
using engine::Colour;
using engine::Mesh;
using engine::Vector2;
using engine::Vector3;

namespace {

/// Returns the skinned mesh of this renderer, with the names of its bones and materials. The object's name
/// tells which part of the figure the mesh covers.
FigurePiece PieceOf(const engine::SkinnedMeshRenderer& renderer) {
    FigurePiece piece{.slot = renderer.Owner().Name(), .mesh = renderer.Mesh()};
    const Mesh& mesh = *piece.mesh;

    const size_t boneCount = std::min(renderer.bones.size(), mesh.bindPoses.size());
    for (size_t i = 0; i < boneCount; ++i)
        piece.bones.push_back({renderer.bones[i]->Owner().Name(), mesh.bindPoses[i]});

    // Each sub-mesh is drawn with the material of the same index. Leave out sub-meshes without one.
    const auto& materials = renderer.SharedMaterials();
    for (size_t i = 0; i < mesh.SubMeshCount() && i < materials.size(); ++i)
        piece.subMeshes.push_back({.material = materials[i] ? materials[i]->name : "", .index = i});
    return piece;
}

/// Returns the index of `name` in the list. Adds the name to the end if it's missing.
size_t FindOrAdd(std::vector<std::string>& names, const std::string& name) {
    const auto found = std::ranges::find(names, name);
    const auto index = static_cast<size_t>(found - names.begin());
    if (found == names.end()) names.push_back(name);
    return index;
}

/// Collects the vertices and triangles of several pieces, to join them into one mesh.
struct MeshBuilder {
    std::vector<Vector3> positions, normals;
    std::vector<Colour> colours;
    /// Texture coordinates. The x is the index of the vertex's material in JoinedMesh::materials.
    std::vector<Vector2> coordinates;
    std::vector<BoneInfluence> influences;
    std::vector<uint32_t> triangles;

    /// Adds a piece, and adds its bones and materials to `joined`.
    void Add(const FigurePiece& piece, JoinedMesh& joined) {
        const Mesh& mesh = *piece.mesh;
        const auto firstVertex = static_cast<uint32_t>(positions.size());
        const size_t newVertexCount = firstVertex + mesh.VertexCount();

        // Meshes can lack normals or colours. Their vertices then get the value `missing`.
        const auto append = [newVertexCount](auto& list, auto values, auto missing) {
            list.insert(list.end(), values.begin(), values.end());
            list.resize(newVertexCount, missing);
        };
        append(positions, mesh.Vertices(), Vector3());
        append(normals, mesh.Normals(), Vector3(0, 1, 0));
        append(colours, mesh.Colours(), Colour::White());

        // Add the triangles of each sub-mesh. The shader reads the index of a vertex's material from the x of
        // its texture coordinates.
        coordinates.resize(newVertexCount);
        for (const FigurePiece::SubMesh& subMesh : piece.subMeshes) {
            const auto material = static_cast<float>(FindOrAdd(joined.materials, subMesh.material));
            for (const uint32_t index : mesh.Indices(subMesh.index)) {
                triangles.push_back(firstVertex + index);
                coordinates[firstVertex + index].x = material;
            }
            m_subMeshes.push_back({.firstVertex = firstVertex,
                                   .triangles = mesh.Indices(subMesh.index),
                                   .coarserLevels = mesh.CoarserLevels(subMesh.index)});
        }

        AddInfluences(piece, joined);
        influences.resize(newVertexCount);
    }

    /// Returns the mesh's levels of detail: first those of its sub-meshes, then coarser ones for the mesh as
    /// a whole, in which small sub-meshes can disappear.
    std::vector<engine::CoarseLevel> CoarserLevels() const {
        std::vector<engine::CoarseLevel> levels = JoinedLevels();

        // Simplify the coarsest of these levels further, or the full mesh if there are none. The new levels
        // are less exact than that level, so add its error to theirs.
        const bool hasLevels = !levels.empty();
        const std::span<const uint32_t> coarsest =
            hasLevels ? std::span(levels.back().indices) : std::span(triangles);
        const float coarsestError = hasLevels ? levels.back().error : 0;
        std::vector<engine::CoarseLevel> wholeLevels = engine::MakeCoarseLevels({.vertices = positions,
                                                                                 .normals = normals,
                                                                                 .colours = colours,
                                                                                 .coordinates = coordinates,
                                                                                 .indices = coarsest});
        for (engine::CoarseLevel& level : wholeLevels) {
            level.error += coarsestError;
            levels.push_back(std::move(level));
        }
        return levels;
    }

private:
    /// Joins the levels of detail of all sub-meshes. Each joined level has a maximum error, and takes from
    /// every sub-mesh the coarsest level within that limit.
    std::vector<engine::CoarseLevel> JoinedLevels() const {
        // Joined levels only differ if a level of a sub-mesh comes within the limit. So just try the errors
        // of these levels as limits.
        std::vector<float> maxErrors;
        for (const SubMesh& subMesh : m_subMeshes) {
            for (const engine::CoarseLevel& level : subMesh.coarserLevels) maxErrors.push_back(level.error);
        }
        std::ranges::sort(maxErrors);

        std::vector<engine::CoarseLevel> levels;
        size_t previousIndexCount = triangles.size();
        for (const float maxError : maxErrors) {
            size_t indexCount = 0;
            for (const SubMesh& subMesh : m_subMeshes) indexCount += subMesh.IndicesWithin(maxError).size();
            // Skip a level that saves less than a fifth of the previous level's triangles.
            const bool savesLittle = indexCount * 5 > previousIndexCount * 4;
            if (savesLittle) continue;
            previousIndexCount = indexCount;

            engine::CoarseLevel& level = levels.emplace_back(engine::CoarseLevel{maxError, {}});
            level.indices.reserve(indexCount);
            for (const SubMesh& subMesh : m_subMeshes) {
                for (const uint32_t index : subMesh.IndicesWithin(maxError))
                    level.indices.push_back(subMesh.firstVertex + index);
            }
        }
        return levels;
    }

    /// A sub-mesh of a piece. Its indices count from the piece's first vertex, which has the index
    /// `firstVertex` in the joined mesh.
    struct SubMesh {
        uint32_t firstVertex;
        std::span<const uint32_t> triangles;
        /// Levels of detail, from fine to coarse.
        std::span<const engine::CoarseLevel> coarserLevels;

        /// Returns the triangles of the coarsest level whose error is at most `maxError`.
        std::span<const uint32_t> IndicesWithin(float maxError) const {
            std::span<const uint32_t> indices = triangles;
            // The levels are sorted from fine to coarse, so the last one within the limit is the coarsest.
            for (const engine::CoarseLevel& level : coarserLevels) {
                if (level.error <= maxError) indices = level.indices;
            }
            return indices;
        }
    };

    /// Adds the influences of bones on the piece's vertices. All pieces share the bones of `joined`, so bones
    /// get different indices there.
    void AddInfluences(const FigurePiece& piece, JoinedMesh& joined) {
        std::vector<uint16_t> joinedIndices;
        for (const FigurePiece::Bone& bone : piece.bones) {
            const size_t index = FindOrAdd(joined.bones, bone.name);
            const bool isNew = index == joined.mesh->bindPoses.size();
            if (isNew) joined.mesh->bindPoses.push_back(bone.bind);
            joinedIndices.push_back(static_cast<uint16_t>(index));
        }

        for (BoneInfluence influence : piece.mesh->BoneInfluences()) {
            for (uint16_t& bone : influence.bones) {
                // A vertex may name a bone that the piece doesn't have. Replace it by the first bone.
                const bool exists = bone < joinedIndices.size();
                bone = exists ? joinedIndices[bone] : 0;
            }
            influences.push_back(influence);
        }
    }

    std::vector<SubMesh> m_subMeshes;
};

/// Copies the blend shapes of `face` to `joined`, a mesh with `vertexCount` vertices that begins with the
/// vertices of `face`.
void CopyBlendShapes(const Mesh& face, size_t vertexCount, Mesh& joined) {
    std::vector<Vector3> moves, normalMoves;
    for (size_t i = 0; i < face.BlendShapeCount(); ++i) {
        moves.assign(vertexCount, {});
        normalMoves.assign(vertexCount, {});
        for (const Mesh::ShapeMove& move : face.BlendShapeMoves(i)) {
            moves[move.vertex] = move.move;
            normalMoves[move.vertex] = move.normalMove;
        }
        joined.AddBlendShape(face.BlendShapeName(i), moves, normalMoves);
    }
}

}  // namespace

std::vector<FigurePiece> PiecesOf(const engine::SceneObject& model) {
    std::vector<FigurePiece> pieces;
    model.Walk(/*withInactive=*/true, [&](engine::SceneObject& object) {
        const auto renderer = object.GetComponent<engine::SkinnedMeshRenderer>();
        if (renderer && renderer->Mesh()) pieces.push_back(PieceOf(*renderer));
    });
    return pieces;
}

JoinedMesh JoinPieces(const std::vector<const FigurePiece*>& pieces) {
    if (pieces.empty()) return {};

    JoinedMesh joined{.mesh = std::make_unique<Mesh>("Figure"), .bones = {}, .materials = {}};
    MeshBuilder builder;
    for (const FigurePiece* piece : pieces) builder.Add(*piece, joined);

    Mesh& mesh = *joined.mesh;
    mesh.SetVertices(builder.positions);
    mesh.SetNormals(builder.normals);
    mesh.SetColours(builder.colours);
    mesh.SetUv(builder.coordinates);
    mesh.SetBoneInfluences(builder.influences);
    mesh.SetTriangles(builder.triangles);
    // Only read the first piece's blend shapes: only faces have them, and a figure has just one face.
    CopyBlendShapes(*pieces.front()->mesh, builder.positions.size(), mesh);
    mesh.SetCoarserLevels(builder.CoarserLevels());
    return joined;
}

}  // namespace Hotfix
