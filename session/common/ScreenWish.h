#pragma once

#include "client/facade/media/ReelcastPlayer.h"
#include "engine/scene/MessageBus.h"

namespace Hotfix {

/// What somebody wants to see and hear of a theatre's screen.
///
/// The panel on which it is chosen and the screen come with different modules, so it travels over the bus.
/// The screen keeps it.
struct ScreenWish {
    using View = Telvo::VR::Vask::Conference::StreamViewMode;
    using Sound = Telvo::VR::Vask::Conference::StreamAudioMode;
    using Size = Telvo::VR::Vask::Conference::StreamResolutionMode;

    View view = View::CONFERNECE;
    Sound sound = Sound::ORIGINAL;
    /// The view of the whole hall has only one.
    Size size = Size::MEDIUM360;

    static constexpr engine::Topic<std::shared_ptr<ScreenWish>> Chosen{"theatre_screen_chosen"};
    /// A question: the screen writes into the record what counts now.
    static constexpr engine::Topic<std::shared_ptr<ScreenWish>> Asked{"theatre_screen_asked"};
};

}  // namespace Hotfix
