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
    CreateShow();
    ListenToGong();
    ListenToServer();
}

/// Creates the show on the stage, and the audience that claps after it.
void House::CreateShow() {
    const auto audience = engine::Scenes::Get().FindFirst<SeatsPool>()->Owner().AddComponent<Audience>();
    if (const auto stage = FindInScene("Stage")) {
        m_show = stage->AddComponent<Show>();
        const auto onSongEnded = [audience = engine::Ref(&*audience)] {
            PlaySound(FindInScene("Applause").Get());
            audience->Applaud();
        };
        m_show->onSongEnded += {this, onSongEnded};
    }
}

void House::ListenToGong() {
    m_gong = FindInScene("Gong").Get();
    if (!m_gong) return;
    const auto onPressed = [this](Teleport::GazeType pointer) {
        if (IsFrontmost(*m_gong, pointer)) StartTask(AwaitGongTap());
    };
    m_gong->GetOrAddComponent<TeleportEventListener>()->onTriggerClick += {this, onPressed};
}

/// Subscribes to the theatre's variables, with which the server begins a show.
void House::ListenToServer() {
    // The theatre's variables come with the networked object that also receives the head counts of the
    // stands. Find inactive objects too: networked objects are hidden until the server reports them.
    if (const auto receiver =
            engine::Scenes::Get().FindFirst<RenderParticlesManagerHandler>(/*withInactive=*/true))
        m_venue = receiver->GetComponent<Telvo::VR::Vask::NetworkObject>();
    if (m_venue) m_venue->OnReceiveVarPool += {this, &House::OnVariables};
}

/// Called when the server has sent the theatre's variables: the list of films, and the start of the last
/// show.
void House::OnVariables(const Variables& variables, uint64_t serverTime) {
    if (!variables) return;

    // Give the list of films to the screen first, because the show needs it.
    using Telvo::VR::Vask::Conference::ReelcastPlayer;
    const auto screen = FindInScene("Screen");
    const auto player = screen ? screen->GetComponent<ReelcastPlayer>() : nullptr;
    if (player) player->ReceiveVarPool(variables, serverTime);

    const auto* text = std::get_if<std::string>(&variables->GetVar(ShowBegan));
    if (!text) return;
    const std::optional<uint64_t> began = engine::ParseInteger<uint64_t>(*text);
    if (began) BeginShow(*began, serverTime);
}

// --- The show

/// Begins the show, or joins it if it has begun a while ago. `began` and `now` are server times in
/// milliseconds.
void House::BeginShow(uint64_t began, uint64_t now) {
    if (!m_show) return;
    // The server also sends the start time when another variable has changed.
    const bool isNewShow = began != m_showBegan;
    if (!isNewShow) return;
    m_showBegan = began;

    // Everybody who is there at the start hears the gong. The user who has struck it has already heard it.
    constexpr double Moment = 2;
    const double secondsPast = now > began ? static_cast<double>(now - began) / 1000 : 0;
    const bool hasJustBegun = secondsPast < Moment;
    const bool hasJustStruckGong = m_struckAt >= 0 && engine::Now() - m_struckAt <= Moment;
    if (hasJustBegun && !hasJustStruckGong) PlaySound(m_gong);

    m_show->Begin(secondsPast);
}

/// Waits for the end of the press on the gong, and strikes the gong if it was a tap.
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
