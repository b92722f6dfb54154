#include "engine/render/SmallPicture.h"

#include "engine/scene/Application.h"

namespace engine {

bool SmallPicture::DecideToDraw(bool screenIsDrawn) {
    const double now = Application::Get().clock.UnscaledTime();
    const double pause = 1 / static_cast<double>(picturesPerSecond);
    if (!screenIsDrawn || now - m_drawn < pause) return false;
    m_drawn = now;
    return true;
}

}  // namespace engine
