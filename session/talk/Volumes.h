#pragma once

#include <optional>

#include "engine/scene/SceneObject.h"

namespace Hotfix {

/// The volumes of a space's music and of all its other sounds except voices. Saved volumes survive a restart.
///
/// A space is silent until its loading screen has closed.
class Volumes : public engine::Component {
public:
    // All volumes are between 0 and 1.

    // The next two functions return the saved volumes.
    static float Music();
    static float Effects();
    // The next two functions change a volume at once, but don't save it. Call Save() only when the user has
    // finished the change, because saving takes a moment.
    void SetMusic(float volume);
    void SetEffects(float volume);
    void Save();

    /// Silences the space until the next loading screen has closed. Used while a space loads, and while the
    /// user signs in.
    void Silence();

    void OnCreated() override;
    /// Silences the space's sounds while the application is paused. Films and voices stop by themselves.
    void OnPause(bool) override { Apply(); }

    BOOST_DESCRIBE_CLASS(Volumes, (engine::Component), (), (), ())

private:
    void EndSilence();
    void Apply() const;

    bool m_silent = true;
    /// Volumes that haven't been saved yet; std::nullopt if there is nothing to save.
    std::optional<float> m_music, m_effects;
};

}  // namespace Hotfix
