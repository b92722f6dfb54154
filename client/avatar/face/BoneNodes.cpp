#include "client/avatar/face/BoneNodes.h"

#include "engine/base/Log.h"

namespace LOM::Ivra {

BoneNodes::BoneNodes(engine::Transform* rootBone, Keys keys) : m_rootBone(rootBone) {
    if (!rootBone) return;
    rootBone->Owner().Walk(false, [&](engine::SceneObject& bone) {
        std::string_view name = bone.Name();
        if (keys == Keys::Short) name = engine::Trim(name.substr(0, name.find('(')));
        m_allBones.insert_or_assign(std::string(name), &bone.Transform());
    });
}

engine::Maybe<engine::Transform> BoneNodes::GetBoneObject(std::string_view name) const {
    const auto found = m_allBones.find(name.substr(0, name.rfind(' ')));
    if (found != m_allBones.end()) return found->second.Get();
    if (!m_rootBone) engine::LogError("还未设置根节点");
    return nullptr;
}

std::vector<engine::Transform*> BoneNodes::GetCorrelationBoneObject(std::string_view name) const {
    return {GetBoneObject("Hair_" + std::string(name)).Get()};
}

std::vector<std::string> BoneNames(std::string_view path) {
    std::vector<std::string> names = engine::Split(path, ";");
    for (std::string& name : names) name.erase(0, name.rfind('/') + 1);
    return names;
}

}  // namespace LOM::Ivra
