#include "client/avatar/face/BoneNodes.h"

#include "engine/base/Log.h"

namespace LOM::Ivra {

BoneNodes::BoneNodes(engine::Transform* rootBone, Keys keys) : m_rootBone(rootBone) {
    if (!rootBone) return;
    const auto addBone = [&](engine::SceneObject& bone) {
        std::string_view name = bone.Name();
        // The bone "Jaw (1)" has the short name "Jaw".
        if (keys == Keys::Short) name = engine::Trim(name.substr(0, name.find('(')));
        m_allBones.insert_or_assign(std::string(name), &bone.Transform());
    };
    rootBone->Owner().Walk(/*withInactive=*/false, addBone);
}

engine::Maybe<engine::Transform> BoneNodes::GetBoneObject(std::string_view name) const {
    // "Jaw (1)" stands for the bone "Jaw", so drop the last space and what follows. Without a space, rfind()
    // returns npos, and the whole name is looked up.
    const std::string_view nameBeforeLastSpace = name.substr(0, name.rfind(' '));
    const auto found = m_allBones.find(nameBeforeLastSpace);
    if (found != m_allBones.end()) return found->second.Get();
    if (!m_rootBone) engine::LogError("还未设置根节点");
    return nullptr;
}

std::vector<engine::Transform*> BoneNodes::GetCorrelationBoneObject(std::string_view name) const {
    return {GetBoneObject("Hair_" + std::string(name)).Get()};
}

std::vector<std::string> BoneNames(std::string_view path) {
    std::vector<std::string> names = engine::Split(path, ";");
    // Each piece is the path of a bone. Keep only what follows the last "/". If there is none, this is the
    // whole piece: rfind() returns npos, and npos + 1 is 0.
    for (std::string& name : names) name.erase(0, name.rfind('/') + 1);
    return names;
}

}  // namespace LOM::Ivra
