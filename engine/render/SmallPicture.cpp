#include "engine/render/SmallPicture.h"

#include "engine/scene/Application.h"

namespace engine {

bool SmallPicture::ShouldDraw(bool screenIsDrawn) {
    const double now = Application::Get().clock.UnscaledTime();
    if (!screenIsDrawn || now - m_drawn < 1 / static_cast<double>(picturesPerSecond)) return false;
    m_drawn = now;
    return true;
}

}  // namespace engine
