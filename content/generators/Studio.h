#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "content/generators/figure/Rig.h"
#include "content/generators/gltf/GltfModel.h"
#include "engine/base/JsonData.h"
#include "outside/looks/Person.h"

namespace content {

/// Assembles people from the generated model files in the same way as the client does, for portraits and for
/// spectators.
class Studio {
public:
    /// Matrices of the body's bones in the figure's space, by bone name.
    using BoneMatrices = std::map<std::string, Matrix, std::less<>>;

    explicit Studio(std::string assets);

    /// The next two functions return the matrices of the person's bones: at rest, or in `pose`, which is a
    /// pose of `skeleton`. The matrices include the person's own proportions.
    BoneMatrices PoseBones(const outside::looks::Person& person) const {
        return PoseBones(person, /*skeleton=*/nullptr, /*pose=*/nullptr);
    }
    BoneMatrices PoseBones(const outside::looks::Person& person, const Skeleton& skeleton,
                           const Rig::State& pose) const {
        return PoseBones(person, &skeleton, &pose);
    }
    /// Returns the meshes of the person's body and clothes, in the person's colours and in the pose
    /// `matrices`. The first mesh is the face. Vertex weights refer to bones by their index in BonesOf().
    std::vector<MeshPart> MakeMeshes(const outside::looks::Person& person,
                                     const BoneMatrices& matrices) const;
    const std::vector<outside::looks::ModelFile::Bone>& BonesOf(const outside::looks::Person& person) const {
        return m_bodies[person.isWoman].bones;
    }

private:
    /// Returns the matrices at rest if `skeleton` and `pose` are null.
    BoneMatrices PoseBones(const outside::looks::Person& person, const Skeleton* skeleton,
                           const Rig::State* pose) const;
    /// Returns the slots (parts of the figure) that the person's items cover. The value is true if one of the
    /// items in the slot has normal priority: it then hides those of low priority.
    std::map<std::string, bool> CoveredSlots(const outside::looks::Person& person) const;
    /// Returns the meshes of the person's body and items that no other item hides, as they are in their
    /// files.
    std::vector<GltfModel::Mesh> VisibleMeshes(const outside::looks::Person& person) const;

    const std::string m_assets;
    std::map<std::string, engine::JsonData> m_models;
    /// The man's body and the woman's body, indexed by Person::isWoman.
    outside::looks::ModelFile m_bodies[2];
};

}  // namespace content
