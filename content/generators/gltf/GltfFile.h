#pragma once

#include <map>
#include <string>

#include "content/generators/shape/Surface.h"
#include "engine/base/JsonData.h"

namespace content {

/// Triangles in one material. `moves` and `normalMoves` hold, for each blend shape of the mesh, what it adds
/// to every vertex.
struct MeshPart {
    std::string material;
    Surface surface;
    std::vector<std::vector<Vector3>> moves, normalMoves;
};

/// A movement of nodes; each list has an entry for every moment.
struct NodeMovement {
    int node;
    std::vector<Vector3> positions;  // empty when the place stays
    std::vector<Quaternion> turns;   // empty when it doesn't turn
};

/// Models, bones and clips on their way into one glTF 2.0 file (.glb).
///
/// glTF is right-handed with counter-clockwise fronts and counts texture rows from the top; the engine is
/// left-handed with clockwise fronts and counts from the bottom. Everything is mirrored at x = 0 here, and
/// mirrored back by the import:
///   places, normals, movements   (x, y, z)    <-> (-x, y, z)
///   turns                        (x, y, z, w) <-> (x, -y, -z, w)
///   triangles                    (a, b, c)    <-> (a, c, b)
///   coordinates                  (u, v)       <-> (u, 1 - v)
/// Vertex colours are light, as glTF wants it; their alpha is the openness to the sky.
class GltfFile {
public:
    GltfFile();

    int AddMesh(const std::string& name, const std::vector<MeshPart>& parts,
                const std::vector<std::string>& shapes = {});
    /// `parent` is -1 for a root.
    int AddNode(const std::string& name, int parent, Vector3 position, int mesh = -1, int skin = -1);
    /// Bones that are not turned at rest; `places` are theirs in the space of the meshes. The meshes' bounds
    /// follow the node `root`, which has to stand at the origin.
    int AddSkin(const std::vector<int>& bones, const std::vector<Vector3>& places, int root);
    void AddClip(const std::string& name, const std::vector<float>& times,
                 const std::vector<NodeMovement>& movements);

    /// Throws a FileError.
    void Save(const std::string& path) const;
    /// One thing without bones, by material.
    static void SaveProp(const std::map<std::string, Surface>& surfaces, const std::string& name,
                         const std::string& path);

private:
    int Material(const std::string& name);
    /// `type` is glTF's, such as "VEC3"; limits go with places, as the format demands.
    int AddNumbers(const std::vector<float>& numbers, const char* type, bool limits = false);
    template <typename T>
    int AddData(const std::vector<T>& data, int components, int componentType, const char* type,
                bool normalised);

    engine::JsonData m_json;
    std::string m_bytes;
    std::map<std::string, int> m_materials;
    /// Equal lists are stored once: most shapes of a face leave most of it alone.
    std::map<std::string, int> m_accessors;
};

}  // namespace content
