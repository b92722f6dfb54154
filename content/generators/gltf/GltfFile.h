#pragma once

#include <map>
#include <string>

#include "content/generators/shape/Surface.h"
#include "engine/base/JsonData.h"

namespace content {

/// The triangles of a mesh that have the same material. For each blend shape of the mesh, `positionOffsets`
/// and `normalOffsets` contain the offsets of all positions and normals.
struct MeshPart {
    std::string material;
    Surface surface;
    std::vector<std::vector<Vector3>> positionOffsets, normalOffsets;
};

/// The movement of a node in an animation clip. Each list has one entry for each of the clip's times.
struct NodeMovement {
    int node;
    std::vector<Vector3> positions;  // empty if the clip doesn't move the node
    std::vector<Quaternion> turns;   // empty if the clip doesn't rotate the node
};

/// Writes meshes, bones and animation clips into one glTF 2.0 file (.glb).
///
/// glTF is right-handed with counter-clockwise fronts and counts texture rows from the top. The engine is
/// left-handed with clockwise fronts and counts texture rows from the bottom. So this class mirrors
/// everything at x = 0, and the engine mirrors it back when it reads the file:
///   positions, normals, offsets   (x, y, z)    <-> (-x, y, z)
///   rotations                     (x, y, z, w) <-> (x, -y, -z, w)
///   triangles                     (a, b, c)    <-> (a, c, b)
///   texture coordinates           (u, v)       <-> (u, 1 - v)
///
/// Vertex colours are converted to linear light, as glTF requires. Their alpha says how much of the sky the
/// vertex sees.
class GltfFile {
public:
    GltfFile();

    /// The next three functions return the index of the mesh, node or skin that they add. `shapeNames`: names
    /// of the mesh's blend shapes.
    int AddMesh(const std::string& name, const std::vector<MeshPart>& parts,
                const std::vector<std::string>& shapeNames = {});
    /// `parent`: index of the parent node, or -1 for a root node. `mesh` and `skin`: their indices, or -1 if
    /// the node has none.
    int AddNode(const std::string& name, int parent, Vector3 position, int mesh = -1, int skin = -1);
    /// `bones`: indices of the bones' nodes; at rest, these nodes must not be rotated. `positions`: positions
    /// of the bones at rest, in the space of the meshes. `root`: index of the node with which the bounding
    /// boxes of the meshes move; it must be at the origin.
    int AddSkin(const std::vector<int>& bones, const std::vector<Vector3>& positions, int root);
    void AddClip(const std::string& name, const std::vector<float>& times,
                 const std::vector<NodeMovement>& movements);

    /// Writes the file. Throws a FileError if that fails.
    void Save(const std::string& path) const;
    /// Writes a file with a single mesh without bones. `surfaces`: the mesh's triangles, by material.
    static void SaveMesh(const std::map<std::string, Surface>& surfaces, const std::string& name,
                         const std::string& path);

private:
    /// Returns the index of a material. Adds the material at the first call.
    int MaterialIndex(const std::string& name);
    /// The next three functions return the JSON of a part of a mesh ("primitive" in glTF), of its vertices
    /// and of one of its blend shapes, after they have added the accessors.
    engine::JsonData MakePrimitive(const MeshPart& part);
    engine::JsonData MakeAttributes(const Surface& surface);
    engine::JsonData MakeBlendShape(const std::vector<Vector3>& positionOffsets,
                                    const std::vector<Vector3>& normalOffsets);
    /// Adds the accessor for a mesh's triangles and returns its index.
    int AddTriangles(const Surface& surface);
    /// Adds an accessor and returns its index. `type`: a glTF type such as "VEC3". `limits`: whether to add
    /// the smallest and largest values, which glTF requires for positions and for the times of clips.
    int AddFloatAccessor(const std::vector<float>& numbers, const char* type, bool limits = false);
    /// `components`: how many numbers each element has. `normalised`: whether integers stand for the numbers
    /// from 0 to 1.
    template <typename T>
    int AddAccessor(const std::vector<T>& data, int components, int componentType, const char* type,
                    bool normalised);

    engine::JsonData m_json;
    std::string m_bytes;
    std::map<std::string, int> m_materials;
    /// Indices of the accessors, by their data, so that equal lists are stored only once. Many lists are
    /// equal, because most blend shapes leave most parts of a face unchanged.
    std::map<std::string, int> m_accessors;
};

}  // namespace content
