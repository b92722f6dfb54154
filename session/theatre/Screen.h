#pragma once

#include <map>
#include <string>

#include "session/common/ScreenWish.h"

namespace Hotfix::Custom {

/// What plays on a theatre's screen: of the world's films the one for the view, the sound and the size that
/// the user has chosen. Until it plays, the playbill behind it can be seen; its object is switched off while
/// nothing plays.
class Screen : public engine::Component {
public:
    /// After one that can't be played, what was chosen before.
    const ScreenWish& Chosen() const { return m_wish; }
    /// A film that plays goes on at the same moment.
    void Choose(const ScreenWish& wish);

    /// `past` is how much of the film is over already, in seconds. Without films nothing is shown.
    void Play(double past);
    void Stop();

    void OnCreated() override;
    void OnAfterFrame() override;
    void OnPause(bool paused) override;

    BOOST_DESCRIBE_CLASS(Screen, (engine::Component), (), (), ())

private:
    void Load();
    void OnReady();
    /// Everybody sees the same moment, however long the film was on its way.
    void Wind();

    engine::Ref<Telvo::VR::Vask::Conference::ReelcastPlayer> m_player;
    engine::Ref<Telvo::VR::Vask::Conference::MovieTexture> m_film;
    ScreenWish m_wish;
    /// By the address of the film that each has led to.
    std::map<std::string, ScreenWish> m_wishes;
    double m_began = 0;
};

}  // namespace Hotfix::Custom
