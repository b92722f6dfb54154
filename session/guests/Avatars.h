#pragma once

#include "client/core/IMetaLogic.h"
#include "session/figure/Figure.h"

namespace Hotfix {

/// Makes the avatars of all players, the own one included, and dresses them as their records say.
class Avatars : public engine::Component {
    using Callback = Telvo::Zuzi::QEL::MetaCore::IMetaLogic::AvatarCallback;

public:
    /// Hands over a new avatar in a later frame, or none when its body can't be loaded.
    void Make(uint64_t avatarId, Callback callback);

    BOOST_DESCRIBE_CLASS(Avatars, (engine::Component), (), (), ())

private:
    static engine::Task<> MakeOne(bool woman, Callback callback);
    static engine::SceneObject* Build(std::shared_ptr<const Wardrobe::Body> body);
};

}  // namespace Hotfix
