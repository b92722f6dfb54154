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

/// The colours that a part can have. `m_material` and `m_materialsIndexName` have one entry for each
/// GenderType: the material, and the name of its colour property.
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
    /// Passes data of any type to the part. Each class of parts defines which type it accepts.
    template <typename T>
    void SetPartData(T data) {
        ApplyPartData(std::any(std::move(data)));
    }
    virtual void SetColor(int32_t index) = 0;
    virtual void SetColor(engine::Colour colour) = 0;
    virtual engine::Colour GetColor() const = 0;

protected:
    virtual void ApplyPartData(const std::any& data) = 0;
};

/// Base class for the parts of a figure. Downloaded modules use it. The figure must outlive its parts.
class FigurePartBase : public FigurePart {
public:
    FigurePartBase(FigureObject& owner, int32_t type) : Owner(owner), Type(type), m_gender(owner.Gender()) {}

    FigureObject& Owner;
    /// A number that the caller chooses to identify the part.
    const int32_t Type;
    /// Null for a part without colours.
    std::shared_ptr<PartColorData> ColorData;

    using FigurePart::SetColor;
    /// Sets the colour with that index in ColorData. Logs a warning if the index is out of range.
    void SetColor(int32_t index) override;
    /// Returns the colour of the material for the figure's gender, or transparent black if there is no
    /// material.
    engine::Colour GetColor() const override;

protected:
    const int32_t m_gender;
};

/// A part that consists of some of the face's points and changes only these.
class FigureBonePart : public FigurePartBase {
public:
    using FigurePartBase::FigurePartBase;
    /// `ids`: the NodeInfoData::m_id of each face point in this part, counted from 1. Skips unknown ids.
    FigureBonePart(FigureObject& owner, int32_t type, const std::vector<int32_t>& ids);

    using FigurePartBase::SetColor;
    void Enter() override {}
    void Exit() override {}
    void SetAction(bool /*action*/) override {}
    void SetColor(engine::Colour /*colour*/) override {}

protected:
    /// Applies `data` to this part's points. Points that `data` doesn't name return to their start pose.
    void SetPartBoneData(const BonePointData& data);
    void ApplyPartData(const std::any& /*data*/) override {}

private:
    std::vector<FigureBonePoint*> m_points;
};

/// A part with a replaceable mesh, which moves with the figure's bones.
class FigureMeshPart : public FigurePartBase {
public:
    using FigurePartBase::FigurePartBase;

    /// The parent object for the part's meshes.
    engine::Ref<engine::SceneObject> Parent;

    using FigurePartBase::SetColor;
    void Enter() override {}
    void Exit() override {}
    void SetAction(bool action) override;
    void SetColor(engine::Colour /*colour*/) override {}
    /// Hides the current mesh and shows `newMesh` instead. If `newMesh` is null, shows nothing.
    virtual void SetPartMeshData(engine::SceneObject* newMesh);

protected:
    /// Binds the skinned meshes on and below `target` to the figure's bones. Does nothing if an object with
    /// the same name was bound before.
    void SetMeshBones(engine::SceneObject& target);
    /// Makes `bone`, a bone of a mesh, follow the figure's bone that has the same name without the prefix:
    /// "Hair_Jaw" follows "Jaw". Does nothing if the figure has no such bone.
    void MonitorTheBone(engine::Transform& bone);
    void ApplyPartData(const std::any& /*data*/) override {}

private:
    bool BindBones(engine::SkinnedMeshRenderer& mesh);

    /// Names of the objects whose meshes have been bound.
    std::set<std::string> m_boundNames;
    engine::Ref<engine::SceneObject> m_currentMesh;
};

}  // namespace LOM::Ivra
