#pragma once

#include "engine/scene/Scenes.h"

namespace Hotfix {

/// The session's own Contacts or Talks.
template <typename T>
T& Model() {
    static engine::Ref<T> model;
    if (!model) model = engine::Scenes::Get().FindFirst<T>();
    return *model;
}

}  // namespace Hotfix
