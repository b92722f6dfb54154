#pragma once

#include <any>
#include <array>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "client/avatar/face/FigureObject.h"
#include "engine/render/Renderer.h"

namespace LOM::Ivra {

/// What colours a part may have. Materials and the names of their colour values stand by gender.
struct PartColorData {
    virtual ~PartColorData() = default;

    std::array<engine::Asset<engine::Material>, 2> m_material;
    std::array<std::string, 2> m_materialsIndexName;
    std::vector<engine::Colour> m_colors;
};

struct PartColorData_LR : PartColorData {
    std::array<engine::Asset<engine::Material>, 2> m_material_LR;
};

class FigurePart : public FigureBase {
public:
    virtual void SetAction(bool action) = 0;
    /// For parts that take data of a kind of their own.
    template <typename T>
    void SetPartData(T data) {
        TakePartData(std::any(std::move(data)));
    }
    virtual void SetColor(int32_t index) = 0;
    virtual void SetColor(engine::Colour colour) = 0;
    virtual engine::Colour GetColor() const = 0;

protected:
    virtual void TakePartData(const std::any& data) = 0;
};

/// A part of a figure, for downloaded modules. The figure has to outlive it.
class FigurePartBase : public FigurePart {
public:
    FigurePartBase(FigureObject& owner, int32_t type) : Owner(owner), Type(type), m_gender(owner.Gender()) {}

    FigureObject& Owner;
    /// As the caller numbers its parts.
    const int32_t Type;
    /// None for a part without colours.
    std::shared_ptr<PartColorData> ColorData;

    using FigurePart::SetColor;
    /// One of the part's colours.
    void SetColor(int32_t index) override;
    /// The material's; clear black without one.
    engine::Colour GetColor() const override;

protected:
    const int32_t m_gender;
};

/// A group of points that takes data for them alone.
class FigureBonePart : public FigurePartBase {
public:
    using FigurePartBase::FigurePartBase;
    /// By the ids of the node table, from 1 on. Unknown ones are left out.
    FigureBonePart(FigureObject& owner, int32_t type, const std::vector<int32_t>& ids);

    using FigurePartBase::SetColor;
    void Enter() override {}
    void Exit() override {}
    void SetAction(bool /*action*/) override {}
    void SetColor(engine::Colour /*colour*/) override {}

protected:
    /// Points that the set doesn't name go back to their start pose.
    void SetPartBoneData(const BonePointData& data);
    void TakePartData(const std::any& /*data*/) override {}

private:
    std::vector<FigureBonePoint*> m_points;
};

/// A mesh that can be exchanged and moves with the figure's bones.
class FigureMeshPart : public FigurePartBase {
public:
    using FigurePartBase::FigurePartBase;

    /// What the meshes are placed under.
    engine::Ref<engine::SceneObject> Parent;

    using FigurePartBase::SetColor;
    void Enter() override {}
    void Exit() override {}
    void SetAction(bool action) override;
    void SetColor(engine::Colour /*colour*/) override {}
    /// Hides the present mesh; none puts nothing in its place.
    virtual void SetPartMeshData(engine::SceneObject* replace);

protected:
    /// Gives the meshes below the figure's bones, once for each name.
    void SetMeshBones(engine::SceneObject& target);
    /// Has a mesh's own bone copy the figure's, where the figure has one named like it behind its first "_".
    void MonitorTheBone(engine::Transform& bone);
    void TakePartData(const std::any& /*data*/) override {}

private:
    /// False when the mesh has the figure's root bone already.
    bool Bind(engine::SkinnedMeshRenderer& mesh);

    std::set<std::string> m_existed;
    engine::Ref<engine::SceneObject> m_currentMesh;
};

}  // namespace LOM::Ivra
