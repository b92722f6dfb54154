#pragma once

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// How loud a space sounds: the music, and all else that isn't a voice. The user's choice outlasts the
/// client.
///
/// Nothing of a space is heard before its loading screen has gone.
class Volumes : public engine::Component {
public:
    // 0 to 1

    static float Music();
    static float Effects();
    void SetMusic(float volume);
    void SetEffects(float volume);

    /// Behind a loading screen, and until it has gone.
    void Silence();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Volumes, (engine::Component), (), (), ())

private:
    void Restore();
    void Apply() const;

    bool m_silent = true;
};

}  // namespace Hotfix
