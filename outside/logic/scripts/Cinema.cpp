#include "outside/logic/scripts/Cinema.h"

#include "client/framework/ServiceManager.h"
#include "client/media/IMediaPlayerManager.h"
#include "engine/audio/AudioSource.h"
#include "engine/render/Renderer.h"
#include "engine/render/Shapes.h"

namespace Market {

using Telvo::APPFramework::ServiceManager;
using Telvo::Zuzi::QEL::MediaPlayer::Protocol::IMediaPlayerManager;

void Cinema::Show() {
    Write(title);
    if (film.empty() || film == m_opened) return;
    m_opened = film;
    if (!m_player) SetUp();
    m_player->Load(film);
}

void Cinema::SetUp() {
    const auto picture = Owner().Find("Picture");
    const auto material = engine::Asset<engine::Material>::Make(engine::Shader::Find("Unlit"), "Film");
    material->SetColour("_Color", {0.03f, 0.04f, 0.08f, 1});
    m_screen = picture->AddComponent<engine::MeshRenderer>();
    m_screen->SetMesh(engine::shapes::Square());
    m_screen->SetSharedMaterial(material);
    m_screen->SetCastsShadows(false);

    // Full in the first row, and hardly heard at the town hall.
    const auto sound = Owner().AddComponent<engine::AudioSource>();
    sound->nearDistance = 6;
    sound->farDistance = 50;
    // As wide as the screen.
    sound->radius = 5;

    m_player = ServiceManager::Get<IMediaPlayerManager>()->CreateMediaPlayer(Owner(), "Cinevo");
    m_player->loop = m_player->autoPlay = m_player->useOrbixAudio = true;
    m_player->targets = {picture.Get()};
    m_player->OnVideoFirstFrameReady = {this, [this] {
                                            m_screen->OwnMaterial()->SetColour("_Color",
                                                                               engine::Colour::White());
                                            Owner().Find("Notice")->SetActive(false);
                                        }};
    m_player->OnVideoError = {this, [this](int32_t) {
                                  if (!std::exchange(m_waits, true)) StartTask(OpenAgain());
                              }};
}

/// The server may only have been away for a moment.
engine::Task<> Cinema::OpenAgain() {
    constexpr double Pause = 10;
    co_await engine::Seconds(Pause);
    m_waits = false;
    m_player->Load(film);
}

}  // namespace Market
