#pragma once

#include "client/core/IMetaLogic.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// Creates the avatars of all players, including the local player, and dresses them as the server says.
class Avatars : public engine::Component {
    using Callback = Telvo::Zuzi::QEL::MetaCore::IMetaLogic::AvatarCallback;

public:
    /// Creates an avatar and passes it to `callback` in a later frame. Passes null if the body can't be
    /// loaded.
    void Make(uint64_t avatarId, Callback callback);

    BOOST_DESCRIBE_CLASS(Avatars, (engine::Component), (), (), ())

private:
    static engine::Task<> LoadAvatar(bool isWoman, Callback callback);
    static engine::SceneObject* Build(std::shared_ptr<const Wardrobe::Body> body);
};

}  // namespace Hotfix
