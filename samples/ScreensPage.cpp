#include "samples/ScreensPage.h"

#include <map>

#include "client/backend/Deployment.h"
#include "client/framework/ServiceManager.h"
#include "client/media/Assembly.h"
#include "client/media/IMediaPlayerManager.h"
#include "engine/base/Log.h"
#include "engine/render/Camera.h"
#include "engine/render/Renderer.h"
#include "engine/render/Shapes.h"
#include "engine/ui/Theme.h"
#include "engine/ui/widgets/Image.h"

using namespace engine;
namespace Media = Telvo::Zuzi::QEL::MediaPlayer;
using Media::MediaState;
using Telvo::APPFramework::ServiceManager;

namespace {

/// Returns the state's name as the page shows it.
const char* NameOf(MediaState state) {
    static const std::map<MediaState, const char*> names{
        {MediaState::NOT_READY, "未就绪"}, {MediaState::READY, "就绪"},    {MediaState::END, "已结束"},
        {MediaState::PLAYING, "播放中"},   {MediaState::PAUSED, "已暂停"}, {MediaState::STOPPED, "已停止"},
        {MediaState::ERROR, "出错"}};
    return names.at(state);
}

/// Returns the time as minutes and seconds, such as "1:05".
std::string FormatTime(int milliseconds) {
    const int seconds = milliseconds / 1000;
    const char* leadingZero = seconds % 60 < 10 ? "0" : "";
    return Format("{0}:{1}{2}", seconds / 60, leadingZero, seconds % 60);
}

}  // namespace

// --- One player

/// Creates the media player, and connects it with the buttons and the slider.
void PlayerPanel::OnStarted() {
    const auto manager = ServiceManager::Get<Media::Protocol::IMediaPlayerManager>();
    m_player = manager->CreateMediaPlayer(*thing, provider);
    m_player->url = "films/Ostrel.mp4";
    m_player->targets = targets;
    m_player->useOrbixAudio = true;  // the sound comes from `thing`
    SubscribeToEvents();

    // Make the UI images transparent until the first video frame, so that the dark background is visible.
    for (const auto& target : targets) {
        if (const auto image = target->GetComponent<ui::RawImage>())
            image->SetPicture(Asset<Texture>::Make(1, 1));
    }
    for (ui::Button* button : buttons->GetComponentsBelow<ui::Button>()) {
        const std::string name = button->Owner().Name();
        button->onClick += {this, [this, name] { Press(name); }};
    }
    // Disable the buttons that this player doesn't support, and turn on what is on at first.
    for (const std::string& name : lacks)
        buttons->Find(name)->GetComponent<ui::Button>()->SetInteractable(false);
    for (const std::string& name : on) Switch(name, true);
    // The slider goes from 0 to 1. Live streams have no duration, and can't seek.
    const auto seek = [this](float share) {
        const int duration = m_player->GetDuration();
        if (duration > 0) m_player->SeekTo(static_cast<int>(share * static_cast<float>(duration)));
    };
    position->onValueChanged += {this, seek};
}

/// Shows the player's events from now on.
void PlayerPanel::SubscribeToEvents() {
    // Returns a callback that shows the event's name.
    const auto showWhenCalled = [this](const char* event) {
        return Delegate<void()>(this, [this, event] { ShowEvent(event); });
    };
    m_player->OnResize = showWhenCalled("换了尺寸");
    m_player->OnReady = showWhenCalled("就绪");
    m_player->OnEnd = showWhenCalled("结束");
    m_player->OnVideoFirstFrameReady = showWhenCalled("第一帧");
    m_player->OnVideoBuffering = showWhenCalled("缓冲");
    m_player->OnVideoBufferingEnd = showWhenCalled("缓冲好了");
    m_player->OnVideoError = {this, [this](int code) { ShowEvent(Format("错误 {0}", code)); }};
    m_player->OnVideoSeiData = {
        this, [this](std::span<const uint8_t> data) { ShowEvent(Format("数据 {0}", data.size())); }};
}

/// Adds an event to those that the panel shows, and drops the oldest one if there are too many.
void PlayerPanel::ShowEvent(const std::string& event) {
    constexpr size_t ShownEvents = 4;
    m_events.push_back(event);
    if (m_events.size() > ShownEvents) m_events.erase(m_events.begin());
    events->SetText(Join(m_events, " · "));
}

void PlayerPanel::Show(const std::string& address) { m_player->Load(address); }

/// Does what the button `name` stands for: calls a function of the player, or turns a switch on or off.
void PlayerPanel::Press(const std::string& name) {
    constexpr int TenSeconds = 10'000;  // in milliseconds
    using Action = void (*)(MediaPlayer&);
    static const std::map<std::string, Action> actions{
        {"Load", [](MediaPlayer& player) { player.Load(std::string(player.url)); }},
        {"LoadAtTen", [](MediaPlayer& player) { player.LoadWithSeek(std::string(player.url), TenSeconds); }},
        {"Play", [](MediaPlayer& player) { player.Play(); }},
        {"Pause", [](MediaPlayer& player) { player.Pause(); }},
        {"Stop", [](MediaPlayer& player) { player.Stop(); }},
        {"UnLoad", [](MediaPlayer& player) { player.UnLoad(); }}};
    const auto action = actions.find(name);
    if (action != actions.end()) {
        action->second(*m_player);
    } else {
        // All other buttons are switches.
        Switch(name, !m_on.contains(name));
    }
}

/// Turns a setting of the player on or off, and colours its button accordingly.
void PlayerPanel::Switch(const std::string& name, bool isOn) {
    constexpr int KB = 1 << 10, MB = 1 << 20;
    using Set = void (*)(MediaPlayer&, bool);
    static const std::map<std::string, Set> switches{
        {"Auto", [](MediaPlayer& player, bool on) { player.autoPlay = on; }},
        {"Loop", [](MediaPlayer& player, bool on) { player.loop = on; }},
        {"Mute", [](MediaPlayer& player, bool on) { player.SetVolume(on ? 0 : 1); }},
        {"Hide", [](MediaPlayer& player, bool on) { player.SetEnabled(!on); }},
        // The next three switches belong to the spatial sound that the player computes itself.
        {"Space", [](MediaPlayer& player, bool on) { player.SetWanosEnable(on); }},
        {"Listener",
         [](MediaPlayer& player, bool on) {
             player.SetWanosTargetTransform(on ? &Camera::Main()->Transform() : nullptr);
         }},
        {"Hall",
         [](MediaPlayer& player, bool on) { player.SetWanosConfig(on ? R"({"room":"hall"})" : "{}"); }},
        {"Exact", [](MediaPlayer& player, bool on) { player.SetAccurateSeek(on); }},
        {"Probe", [](MediaPlayer& player, bool on) { player.SetMaxProbeSize(on ? 32 * KB : 5 * MB); }}};
    switches.at(name)(*m_player, isOn);
    if (isOn)
        m_on.insert(name);
    else
        m_on.erase(name);

    SceneObject& button = *buttons->Find(name);
    button.GetComponent<ui::Image>()->SetColour(ui::Theme::Current().FindColour(isOn ? "accent" : "sunken"));
    button.GetComponentBelow<ui::Label>()->SetColour(
        ui::Theme::Current().FindColour(isOn ? "onAccent" : "ink"));
}

/// Shows the player's state, its position in the film, and the film's size.
void PlayerPanel::OnFrame() {
    const MediaState now = m_player->GetCurrentState();
    state->SetText(NameOf(now));
    // Both times are in milliseconds.
    const int duration = m_player->GetDuration(), played = m_player->GetCurrentPosition();
    const int width = m_player->GetVideoWidth();

    std::string facts;
    const bool hasTimes = now != MediaState::NOT_READY && now != MediaState::ERROR;
    // A live stream has no duration.
    if (hasTimes)
        facts = Format("{0} / {1}", FormatTime(played), duration > 0 ? FormatTime(duration) : "直播");
    if (width > 0) facts += Format("   {0} × {1}", width, m_player->GetVideoHeight());
    time->SetText(facts);
    position->SetValueWithoutNotify(duration > 0 ? static_cast<float>(played) / static_cast<float>(duration)
                                                 : 0);
}

// --- All players

/// Prepares what this scene needs, since it opens without the client's start-up.
void ScreensPage::OnCreated() {
    // Turn logging off, as the start-up does.
    Logger::Shared().SetEnabled(false);
    // The service that creates the players may be missing.
    std::shared_ptr<Media::Protocol::IMediaPlayerManager> manager;
    const bool isRegistered = ServiceManager::TryGet(manager);
    if (!isRegistered) ServiceManager::RegisterServiceByAssembly(Media::MediaServices());

    // Give all things their meshes. The names tell what they are: the picture of a film, the cone of a
    // loudspeaker, or a box.
    for (Renderer* thing : stage->GetComponentsBelow<Renderer>()) {
        const std::string& name = thing->Owner().Name();
        if (name == "Picture") {
            thing->SetMesh(shapes::Square());
            thing->OwnMaterial()->SetMainTexture(nullptr);
        } else if (name == "Cone") {
            thing->SetMesh(shapes::Ball());
        } else {
            thing->SetMesh(shapes::Cube());
        }
    }
}

/// Loads a film in all panels. `film` is a path below the shipped content or, if it begins with "/", on the
/// local server.
void ScreensPage::Show(const std::string& film) {
    const bool isOnServer = film.starts_with('/');
    const std::string address = isOnServer ? Telvo::Zuzi::QEL::Deployment::Read().webHost + film : film;
    for (const auto& panel : panels) panel->Show(address);
}
