#pragma once

#include "engine/render/Camera.h"

namespace engine {

/// Beside a camera whose picture only the screen shows, and small: it gets no shadows, a few pictures a
/// second are enough, and none while the screen isn't drawn.
class SmallPicture : public Component {
public:
    float picturesPerSecond = 15;

    /// Whether the camera draws in this frame; asked once.
    bool TakesTurn(bool screenIsDrawn);

    BOOST_DESCRIBE_CLASS(SmallPicture, (Component), (picturesPerSecond), (), ())

private:
    /// Since when its picture stands.
    double m_drawn = -1e9;
};

}  // namespace engine
