#include "engine/render/SmallPicture.h"

#include "engine/scene/Application.h"

namespace engine {

bool SmallPicture::DecideToDraw(bool screenIsDrawn) {
    const double now = Application::Get().clock.UnscaledTime();
    const double secondsPerPicture = 1 / static_cast<double>(picturesPerSecond);
    if (!screenIsDrawn || now - m_lastDrawnTime < secondsPerPicture) return false;
    m_lastDrawnTime = now;
    return true;
}

}  // namespace engine
