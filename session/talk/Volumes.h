#pragma once

#include <optional>

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// How loud a space sounds: the music, and all else that isn't a voice. What the user has chosen and kept
/// outlasts the client.
///
/// Nothing of a space is heard before its loading screen has gone.
class Volumes : public engine::Component {
public:
    // 0 to 1

    // As they are kept.
    static float Music();
    static float Effects();
    // At once; to keep it takes a moment and is for the end of a change.
    void SetMusic(float volume);
    void SetEffects(float volume);
    void Keep();

    /// Behind a loading screen or the sign-in, and until the next loading screen has gone.
    void Silence();

    void OnCreated() override;
    /// Whoever is elsewhere hears nothing of the space, whose films and voices stop by themselves.
    void OnPause(bool) override { Apply(); }

    BOOST_DESCRIBE_CLASS(Volumes, (engine::Component), (), (), ())

private:
    void Restore();
    void Apply() const;

    bool m_silent = true;
    /// Not kept yet.
    std::optional<float> m_music, m_effects;
};

}  // namespace Hotfix
