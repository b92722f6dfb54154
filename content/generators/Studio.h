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

/// Figures as clients put them together, from the files that they get.
class Studio {
public:
    /// Where each of the body's bones stands, by its name.
    using Stand = std::map<std::string, Matrix, std::less<>>;

    explicit Studio(std::string assets);

    /// The person's own body, at rest or in a pose of this skeleton.
    Stand Pose(const outside::looks::Person& person) const { return Pose(person, nullptr, nullptr); }
    Stand Pose(const outside::looks::Person& person, const Skeleton& skeleton, const Rig::State& pose) const {
        return Pose(person, &skeleton, &pose);
    }
    /// In colours and with all bones; the face first. Weights name bones of the body by their number.
    std::vector<MeshPart> Dress(const outside::looks::Person& person, const Stand& stand) const;
    const std::vector<outside::looks::ModelFile::Bone>& BonesOf(const outside::looks::Person& person) const {
        return m_bodies[person.isWoman].bones;
    }

private:
    Stand Pose(const outside::looks::Person& person, const Skeleton* skeleton, const Rig::State* pose) const;
    MeshPart Shape(MeshPart part, const GltfModel::Mesh& mesh, const Stand& stand,
                   const outside::looks::Person& person) const;

    const std::string m_assets;
    std::map<std::string, engine::JsonData> m_models;
    /// Women's last.
    outside::looks::ModelFile m_bodies[2];
};

}  // namespace content
