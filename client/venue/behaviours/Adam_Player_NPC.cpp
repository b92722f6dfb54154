#include "client/venue/behaviours/Adam_Player_NPC.h"

#include "engine/base/Log.h"

namespace {

/// Returns the first transform with this name at or below `root`, or null if there is none.
engine::Transform* FindBone(engine::SceneObject& root, const std::string& name) {
    if (root.Name() == name) return &root.Transform();
    for (size_t i = 0; i < root.ChildCount(); ++i) {
        if (engine::Transform* bone = FindBone(root.Child(i), name)) return bone;
    }
    return nullptr;
}

}  // namespace

void Adam_Player_NPC::OnStarted() { m_avatar = GetComponent<Telvo::Zuzi::QEL::MetaCore::NetworkAvatar>(); }

void Adam_Player_NPC::PlayAnimation(const std::string& name) {
    isSit = name == SIT_ANI;
    const bool isPlaying = GpuAnimator && GpuAnimator->Play(name);
    m_currentAnimation = name;
    if (!isPlaying) engine::LogError("@ Adam_Player_NPC PlayAnimation, {0} not exist!", name);
}

/// Only finds bones, in spite of its name: no mesh changes.
std::vector<engine::Ref<engine::Transform>> Adam_Player_NPC::SkinningMesh(
    size_t index, engine::Transform& otherRoot,
    std::span<const engine::Ref<engine::SkinnedMeshRenderer>> renderers) {
    std::vector<engine::Ref<engine::Transform>> otherBones;
    if (index >= renderers.size() || !renderers[index]) return otherBones;
    for (const auto& bone : renderers[index]->bones) {
        const std::string name = bone ? bone->Owner().Name() : "";
        engine::Transform* sameBone = FindBone(otherRoot.Owner(), name);
        // The text means "The bone {0} doesn't exist".
        if (!sameBone) engine::LogError("{0}骨骼不存在", name);
        otherBones.emplace_back(sameBone);
    }
    return otherBones;
}
