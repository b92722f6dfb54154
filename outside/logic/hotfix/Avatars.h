#pragma once

#include <map>
#include <string>

#include "client/core/IMetaLogic.h"
#include "engine/assets/Catalog.h"

namespace Hotfix {

/// Makes the bodies of all players, the own one included, from the shipped people.
class Avatars : public engine::Component {
    using Callback = Telvo::Zuzi::QEL::MetaCore::IMetaLogic::AvatarCallback;

public:
    /// Which of the people an avatar id is.
    static constexpr uint64_t People = 8;
    static std::string ModelOf(uint64_t avatarId);

    /// Hands over a new avatar in a later frame, or none when its model can't be loaded.
    void Make(uint64_t avatarId, Callback callback);

    BOOST_DESCRIBE_CLASS(Avatars, (engine::Component), (), (), ())

private:
    using Model = engine::AssetLoad<engine::Template>;
    static engine::SceneObject* Build(const engine::Template& model);

    /// Kept, since somebody of that look may come back at any time.
    std::map<std::string, std::shared_ptr<Model>> m_models;
};

}  // namespace Hotfix
