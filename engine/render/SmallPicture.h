#pragma once

#include "engine/render/Camera.h"

namespace engine {

/// Makes the camera on the same object cheaper: it draws no shadows, only `picturesPerSecond` frames a
/// second, and none while the screen isn't drawn. Use this for cameras whose texture is only shown on the
/// screen, in small size.
class SmallPicture : public Component {
public:
    float picturesPerSecond = 15;

    /// Decides whether the camera draws in this frame, and returns true if so. Call this only once a frame.
    bool DecideToDraw(bool screenIsDrawn);

    BOOST_DESCRIBE_CLASS(SmallPicture, (Component), (picturesPerSecond), (), ())

private:
    /// Time in seconds at which the camera last drew.
    double m_lastDrawnTime = -1e9;
};

}  // namespace engine
