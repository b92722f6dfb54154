#pragma once

#include <optional>

#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"

namespace Hotfix {

/// A screen that shows a live show, and plays its sound from the screen's position. Sound and video come from
/// a room of the voice service, the live room. The screen joins this room while the user is near enough to
/// watch. The object's scale is the size of the screen.
class ShowScreen : public engine::Component {
public:
    /// The distance in metres up to which the user can watch.
    float watchDistance = 24;

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(ShowScreen, (engine::Component), (watchDistance), (), ())

private:
    engine::Task<> JoinWhenNear();
    void ListenToRoom();
    void JoinRoom();
    void LeaveRoom();
    bool IsInRoom() const { return m_performerId != 0; }
    void UpdateSound(bool mustSubscribe);
    void ShowFrame(const uint8_t* brightness, const uint8_t* colour, int32_t width, int32_t height);

    engine::Ref<engine::MeshRenderer> m_screen;
    engine::Asset<engine::Texture> m_picture;
    std::vector<std::byte> m_pixels;
    /// Id of the user who sends the video; 0 while the screen isn't in the live room.
    uint64_t m_performerId = 0;
    /// When the latest video frame of the show arrived, in seconds of real time. Until the first frame, the
    /// time of the request for the show, or of its response. std::nullopt before the request, and after the
    /// screen has left the live room.
    std::optional<double> m_lastRoomActivity;
    /// Whether ListenToRoom() has been called.
    bool m_hasSubscribed = false;
};

}  // namespace Hotfix
