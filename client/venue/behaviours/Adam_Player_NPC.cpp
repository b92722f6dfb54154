#include "client/venue/behaviours/Adam_Player_NPC.h"

#include "engine/base/Log.h"

void Adam_Player_NPC::OnStarted() { m_avatar = GetComponent<Telvo::Zuzi::QEL::MetaCore::NetworkAvatar>(); }

void Adam_Player_NPC::PlayAnimation(const std::string& name) {
    isSit = name == SIT_ANI;
    const bool plays = GpuAnimator && GpuAnimator->Play(name);
    m_currentAnimation = name;
    if (!plays) engine::LogError("@ Adam_Player_NPC PlayAnimation, {0} not exist!", name);
}

std::vector<engine::Ref<engine::Transform>> Adam_Player_NPC::SkinningMesh(
    size_t k, engine::Transform& goalBone, std::span<const engine::Ref<engine::SkinnedMeshRenderer>> smr) {
    std::vector<engine::Ref<engine::Transform>> mapped;
    if (k >= smr.size() || !smr[k]) return mapped;
    for (const auto& bone : smr[k]->bones) {
        engine::Transform* found = nullptr;
        const std::string name = bone ? bone->Owner().Name() : "";
        goalBone.Owner().Walk(true, [&](engine::SceneObject& object) {
            if (!found && object.Name() == name) found = &object.Transform();
        });
        if (!found) engine::LogError("{0}骨骼不存在", name);
        mapped.emplace_back(found);
    }
    return mapped;
}
