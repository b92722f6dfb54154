#pragma once

#include <optional>

#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"

namespace Hotfix {

/// A screen of its object's size that shows the live room's pictures, with the sound from there. Joins the
/// room while the user is near enough to watch.
class ShowScreen : public engine::Component {
public:
    /// Metres.
    float watchDistance = 24;

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ShowScreen, (engine::Component), (watchDistance), (), ())

private:
    engine::Task<> Follow();
    void ListenToRoom();
    void Join();
    void Leave();
    void Listen(bool first);
    void Show(const uint8_t* brightness, const uint8_t* colour, int32_t width, int32_t height);

    engine::Ref<engine::MeshRenderer> m_screen;
    engine::Asset<engine::Texture> m_picture;
    std::vector<std::byte> m_pixels;
    /// Whom to ask for in the room; 0 before one is joined.
    uint64_t m_performer = 0;
    /// Of real time: when the room was asked for, or last showed a picture.
    std::optional<double> m_lastSign;
    bool m_listens = false;
};

}  // namespace Hotfix
