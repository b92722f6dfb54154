#include "session/theatre/House.h"

#include "client/facade/events/Events.h"
#include "client/venue/particles/RenderParticlesManager.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Text.h"
#include "engine/scene/Application.h"
#include "session/common/FindInScene.h"
#include "session/common/TapChecks.h"
#include "session/theatre/Audience.h"

namespace Hotfix::Custom {

using engine::SceneObject;
using Telvo::VR::Vask::Global::Event::TeleportEventListener;

namespace {

/// `ShowBegan`: name of the server's variable with the start time of the last show. `GongCommand`: the
/// command with which a user asks the server to begin a show.
constexpr auto ShowBegan = "npc.show.began", GongCommand = "#gong";

void PlaySound(const engine::Ref<SceneObject>& object) {
    if (const auto sound = object ? object->GetComponent<engine::AudioSource>() : nullptr) sound->Play();
}

}  // namespace

void House::OnCreated() {
    const auto audience = engine::Scenes::Get().FindFirst<SeatsPool>()->Owner().AddComponent<Audience>();
    if (const auto stage = FindInScene("Stage")) {
        m_show = stage->AddComponent<Show>();
        m_show->onSongEnded += {this, [audience = engine::Ref(&*audience)] {
                                    PlaySound(FindInScene("Applause").Get());
                                    audience->Applaud();
                                }};
    }
    m_gong = FindInScene("Gong").Get();
    if (m_gong) {
        m_gong->GetOrAddComponent<TeleportEventListener>()->onTriggerClick +=
            {this, [this](auto pointer) {
                 if (IsInFront(*m_gong, pointer)) StartTask(AwaitGongTap());
             }};
    }
    if (const auto world = engine::Scenes::Get().FindFirst<RenderParticlesManagerHandler>(true))
        m_venue = world->GetComponent<Telvo::VR::Vask::NetworkObject>();
    if (m_venue) m_venue->OnReceiveVarPool += {this, &House::OnVariables};
}

void House::OnVariables(const Variables& variables, uint64_t time) {
    if (!variables) return;
    using Telvo::VR::Vask::Conference::ReelcastPlayer;
    const auto screen = FindInScene("Screen");
    if (const auto player = screen ? screen->GetComponent<ReelcastPlayer>() : nullptr)
        player->ReceiveVarPool(variables, time);
    const auto* text = std::get_if<std::string>(&variables->GetVar(ShowBegan));
    if (const auto began = text ? engine::ParseInteger<uint64_t>(*text) : std::nullopt)
        BeginShow(*began, time);
}

// --- The show

void House::BeginShow(uint64_t began, uint64_t now) {
    if (!m_show || std::exchange(m_began, began) == began) return;
    const double past = now > began ? static_cast<double>(now - began) / 1000 : 0;
    constexpr double Fresh = 2;
    if (past < Fresh && (m_struckAt < 0 || engine::Now() - m_struckAt > Fresh)) PlaySound(m_gong);
    m_show->Begin(past);
}

engine::Task<> House::AwaitGongTap() {
    const bool struck = co_await AwaitTap();
    if (struck) StrikeGong();
}

/// Sounds the gong, and asks the server to begin a show for everybody in the theatre. The server ignores this
/// during a song.
void House::StrikeGong() {
    m_struckAt = engine::Now();
    PlaySound(m_gong);
    if (m_venue) m_venue->SendInteractionRequest(GongCommand);
}

}  // namespace Hotfix::Custom
