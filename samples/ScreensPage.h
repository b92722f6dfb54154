#pragma once

#include <set>

#include "client/media/MediaPlayer.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Slider.h"

/// The controls of one media player in the scene "Screens". Creates the player, reacts to the buttons, and
/// shows the player's state and events.
class PlayerPanel : public engine::Component {
public:
    /// Name of the player's provider, see IMediaPlayerManager.
    std::string provider;
    /// The object that gets the media player. The film's sound comes from there.
    engine::Ref<engine::SceneObject> thing;
    /// Objects and UI images that show the film.
    std::vector<engine::Ref<engine::SceneObject>> targets;
    engine::Ref<engine::SceneObject> buttons;
    engine::Ref<engine::ui::Label> state, time, events;
    engine::Ref<engine::ui::Slider> position;
    /// `on`: names of the switches that are on at first. `lacks`: names of the buttons to disable, since this
    /// player doesn't support them.
    std::vector<std::string> on, lacks;

    void Show(const std::string& address);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PlayerPanel, (engine::Component),
                         (provider, thing, targets, buttons, state, time, events, position, on, lacks), (),
                         ())

private:
    using MediaPlayer = Telvo::Zuzi::QEL::MediaPlayer::MediaPlayer;

    void SubscribeToEvents();
    void Press(const std::string& name);
    void Switch(const std::string& name, bool isOn);
    void ShowEvent(const std::string& event);

    engine::Ref<MediaPlayer> m_player;
    /// Names of the switches that are on.
    std::set<std::string> m_on;
    /// The latest events, oldest first.
    std::vector<std::string> m_events;
};

/// The page in the scene "Screens": plays the same film in all panels.
class ScreensPage : public engine::Component {
public:
    std::vector<engine::Ref<PlayerPanel>> panels;
    /// Parent of the scenery. OnCreated() gives each renderer a mesh by its name: a square without a texture
    /// for "Picture", a ball for "Cone", which is part of a loudspeaker, and a cube for all others.
    engine::Ref<engine::SceneObject> stage;

    /// Loads a film in all panels. `film` is a path below the shipped content or, if it begins with "/", on
    /// the local server.
    void Show(const std::string& film);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ScreensPage, (engine::Component), (panels, stage, Show), (), ())
};
