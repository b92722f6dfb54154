#include "client/venue/skinning/GPUAvatarBinder.h"

#include "engine/base/Log.h"

/// Creates the parts of the figure from their templates in `lists`, and attaches them to `avatar`.
void GPUAvatarBinder::OnStarted() {
    for (const engine::Asset<engine::Template>& part : lists) {
        engine::SceneObject* object = part ? engine::Instantiate(part->Root()) : nullptr;
        const auto skin = object ? object->GetComponent<ECS_GPUSkinMesh>() : nullptr;
        if (skin) {
            avatar->Attach(*skin);
        } else {
            engine::LogError("A part of the avatar {0} is missing or has no ECS_GPUSkinMesh", Owner().Name());
            if (object) object->Destroy();
        }
    }
    // Give the parts the shader that animates their vertices.
    avatar->ReplaceAvatarShader();
    if (!anim.empty()) animator->Play(anim);
}
