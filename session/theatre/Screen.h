#pragma once

#include <map>
#include <string>

#include "session/common/ScreenSettings.h"

namespace Hotfix::Custom {

/// Plays films on the screen of a theatre. The server offers several versions of a film, and the screen plays
/// the one with the view, sound and resolution that the user has chosen.
///
/// The screen's object is inactive while there is no film. Until the film plays, the playbill behind the
/// screen is visible.
class Screen : public engine::Component {
public:
    /// Returns the current settings. If a film couldn't be played, these are the last ones that worked.
    const ScreenSettings& CurrentSettings() const { return m_settings; }
    /// Changes the settings. If a film is playing, it continues at the same position.
    void ApplySettings(const ScreenSettings& settings);

    /// Plays the film from this position on. Does nothing if the server hasn't sent any films.
    void Play(double startSeconds);
    void Stop();

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnPause(bool paused) override;

    BOOST_DESCRIBE_CLASS(Screen, (engine::Component), (), (), ())

private:
    void Load();
    void OnReady();
    void SyncWithShow();

    engine::Ref<Telvo::VR::Vask::Conference::ReelcastPlayer> m_player;
    engine::Ref<Telvo::VR::Vask::Conference::MovieTexture> m_film;
    ScreenSettings m_settings;
    /// The settings that belong to each loaded version of a film, by the version's URL.
    std::map<std::string, ScreenSettings> m_settingsByUrl;
    /// When the film would have begun if it had been played from its first moment on, in seconds of real
    /// time.
    double m_filmBegan = 0;
};

}  // namespace Hotfix::Custom
