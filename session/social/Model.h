#pragma once

#include "engine/scene/Scenes.h"

namespace Hotfix {

/// A part of the present user, such as Contacts; see session/User.h.
template <typename T>
T& Model() {
    static engine::Ref<T> model;
    if (!model) model = engine::Scenes::Get().FindFirst<T>();
    return *model;
}

}  // namespace Hotfix
