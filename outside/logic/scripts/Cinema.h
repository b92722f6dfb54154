#pragma once

#include "client/media/MediaPlayer.h"
#include "engine/render/Renderer.h"
#include "outside/logic/scripts/Script.h"

namespace Market {

/// A screen that shows a film again and again, with the sound from there.
class Cinema final : public Script {
public:
    std::string title;
    /// The film's address.
    std::string film;

    BOOST_DESCRIBE_CLASS(Cinema, (Script), (title, film), (), ())

private:
    void Show() override;
    void SetUp();
    engine::Task<> OpenAgain();

    engine::Ref<engine::MeshRenderer> m_screen;
    engine::Ref<Telvo::Zuzi::QEL::MediaPlayer::MediaPlayer> m_player;
    std::string m_opened;
    /// For a moment, after an error.
    bool m_waits = false;
};

}  // namespace Market
