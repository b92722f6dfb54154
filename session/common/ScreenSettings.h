#pragma once

#include "client/facade/media/ReelcastPlayer.h"
#include "engine/scene/MessageBus.h"

namespace Hotfix {

/// The user's settings for the screen of a theatre.
///
/// The screen stores these settings. They are sent over the message bus, because the panel where the user
/// changes them belongs to a different module than the screen.
struct ScreenSettings {
    using View = Telvo::VR::Vask::Conference::StreamViewMode;
    using Sound = Telvo::VR::Vask::Conference::StreamAudioMode;
    using Size = Telvo::VR::Vask::Conference::StreamResolutionMode;

    View view = View::CONFERNECE;
    Sound sound = Sound::ORIGINAL;
    /// Resolution of the film. Only used with View::SINGLE, because the view of the whole hall exists in only
    /// one resolution.
    Size size = Size::MEDIUM360;

    /// Posted when the user has changed the settings.
    static constexpr engine::Topic<std::shared_ptr<ScreenSettings>> Chosen{"theatre_screen_chosen"};
    /// Posted to get the current settings: the screen writes them into the payload.
    static constexpr engine::Topic<std::shared_ptr<ScreenSettings>> Asked{"theatre_screen_asked"};
};

}  // namespace Hotfix
