#pragma once

#include <set>

#include "client/media/MediaPlayer.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Slider.h"

/// One player of the scene "Screens": makes it on a thing, does with it what its buttons are named, and
/// writes down what it tells.
class PlayerPanel : public engine::Component {
public:
    /// See IMediaPlayerManager.
    std::string provider;
    /// Where the player stands, and so where its sound comes from.
    engine::Ref<engine::SceneObject> thing;
    /// Things and UI pictures that show the film.
    std::vector<engine::Ref<engine::SceneObject>> targets;
    engine::Ref<engine::SceneObject> buttons;
    engine::Ref<engine::ui::Label> state, time, events;
    engine::Ref<engine::ui::Slider> position;
    /// The names of the switches that are on at first, and of what this player can't do.
    std::vector<std::string> on, lacks;

    void Show(const std::string& address);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(PlayerPanel, (engine::Component),
                         (provider, thing, targets, buttons, state, time, events, position, on, lacks), (),
                         ())

private:
    using MediaPlayer = Telvo::Zuzi::QEL::MediaPlayer::MediaPlayer;

    void Listen();
    void Press(const std::string& name);
    void Switch(const std::string& name, bool isOn);
    void Write(const std::string& event);

    engine::Ref<MediaPlayer> m_player;
    std::set<std::string> m_on;
    std::vector<std::string> m_events;
};

/// Gives all panels the same film.
class ScreensPage : public engine::Component {
public:
    std::vector<engine::Ref<PlayerPanel>> panels;
    /// Gets its shapes here: "Picture" is flat, and dark at first, "Cone" round, all else a box.
    engine::Ref<engine::SceneObject> stage;

    /// A path below the shipped data; one that begins with "/" is the local server's.
    void Show(const std::string& film);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ScreensPage, (engine::Component), (panels, stage, Show), (), ())
};
