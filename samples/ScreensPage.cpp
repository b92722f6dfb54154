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

const char* NameOf(MediaState state) {
    static const std::map<MediaState, const char*> names{
        {MediaState::NOT_READY, "未就绪"}, {MediaState::READY, "就绪"},    {MediaState::END, "已结束"},
        {MediaState::PLAYING, "播放中"},   {MediaState::PAUSED, "已暂停"}, {MediaState::STOPPED, "已停止"},
        {MediaState::ERROR, "出错"}};
    return names.at(state);
}

std::string FormatTime(int milliseconds) {
    const int seconds = milliseconds / 1000;
    return Format("{0}:{1}{2}", seconds / 60, seconds % 60 < 10 ? "0" : "", seconds % 60);
}

}  // namespace

// --- One player

void PlayerPanel::OnStarted() {
    const auto manager = ServiceManager::Get<Media::Protocol::IMediaPlayerManager>();
    m_player = manager->CreateMediaPlayer(*thing, provider);
    m_player->url = "films/Ostrel.mp4";
    m_player->targets = targets;
    m_player->useOrbixAudio = true;
    Listen();
    // Make the UI images transparent until the first video frame, so that the dark background is visible.
    for (const auto& target : targets) {
        if (const auto image = target->GetComponent<ui::RawImage>())
            image->SetPicture(Asset<Texture>::Make(1, 1));
    }
    for (ui::Button* button : buttons->GetComponentsBelow<ui::Button>()) {
        const std::string name = button->Owner().Name();
        button->onClick += {this, [this, name] { Press(name); }};
    }
    for (const std::string& name : lacks)
        buttons->Find(name)->GetComponent<ui::Button>()->SetInteractable(false);
    for (const std::string& name : on) Switch(name, true);
    position->onValueChanged +=
        {this, [this](float part) {
             const int duration = m_player->GetDuration();
             if (duration > 0) m_player->SeekTo(static_cast<int>(part * static_cast<float>(duration)));
         }};
}

void PlayerPanel::Listen() {
    const auto writes = [this](const char* event) {
        return Delegate<void()>(this, [this, event] { ShowEvent(event); });
    };
    m_player->OnResize = writes("换了尺寸");
    m_player->OnReady = writes("就绪");
    m_player->OnEnd = writes("结束");
    m_player->OnVideoFirstFrameReady = writes("第一帧");
    m_player->OnVideoBuffering = writes("缓冲");
    m_player->OnVideoBufferingEnd = writes("缓冲好了");
    m_player->OnVideoError = {this, [this](int code) { ShowEvent(Format("错误 {0}", code)); }};
    m_player->OnVideoSeiData = {
        this, [this](std::span<const uint8_t> data) { ShowEvent(Format("数据 {0}", data.size())); }};
}

void PlayerPanel::ShowEvent(const std::string& event) {
    m_events.push_back(event);
    if (m_events.size() > 4) m_events.erase(m_events.begin());
    events->SetText(Join(m_events, " · "));
}

void PlayerPanel::Show(const std::string& address) { m_player->Load(address); }

void PlayerPanel::Press(const std::string& name) {
    using Act = void (*)(MediaPlayer&);
    static const std::map<std::string, Act> acts{
        {"Load", [](MediaPlayer& player) { player.Load(std::string(player.url)); }},
        {"LoadAtTen", [](MediaPlayer& player) { player.LoadWithSeek(std::string(player.url), 10000); }},
        {"Play", [](MediaPlayer& player) { player.Play(); }},
        {"Pause", [](MediaPlayer& player) { player.Pause(); }},
        {"Stop", [](MediaPlayer& player) { player.Stop(); }},
        {"UnLoad", [](MediaPlayer& player) { player.UnLoad(); }}};
    if (const auto act = acts.find(name); act != acts.end())
        act->second(*m_player);
    else
        Switch(name, !m_on.contains(name));
}

void PlayerPanel::Switch(const std::string& name, bool isOn) {
    using Set = void (*)(MediaPlayer&, bool);
    static const std::map<std::string, Set> switches{
        {"Auto", [](MediaPlayer& player, bool on) { player.autoPlay = on; }},
        {"Loop", [](MediaPlayer& player, bool on) { player.loop = on; }},
        {"Mute", [](MediaPlayer& player, bool on) { player.SetVolume(on ? 0 : 1); }},
        {"Hide", [](MediaPlayer& player, bool on) { player.SetEnabled(!on); }},
        {"Space", [](MediaPlayer& player, bool on) { player.SetWanosEnable(on); }},
        {"Listener",
         [](MediaPlayer& player, bool on) {
             player.SetWanosTargetTransform(on ? &Camera::Main()->Transform() : nullptr);
         }},
        {"Hall",
         [](MediaPlayer& player, bool on) { player.SetWanosConfig(on ? R"({"room":"hall"})" : "{}"); }},
        {"Exact", [](MediaPlayer& player, bool on) { player.SetAccurateSeek(on); }},
        {"Probe", [](MediaPlayer& player, bool on) { player.SetMaxProbeSize(on ? 32 << 10 : 5 << 20); }}};
    switches.at(name)(*m_player, isOn);
    isOn ? void(m_on.insert(name)) : void(m_on.erase(name));
    SceneObject& button = *buttons->Find(name);
    button.GetComponent<ui::Image>()->SetColour(ui::Theme::Current().FindColour(isOn ? "accent" : "sunken"));
    button.GetComponentBelow<ui::Label>()->SetColour(
        ui::Theme::Current().FindColour(isOn ? "onAccent" : "ink"));
}

void PlayerPanel::OnFrame() {
    const MediaState now = m_player->GetCurrentState();
    state->SetText(NameOf(now));
    const int duration = m_player->GetDuration(), at = m_player->GetCurrentPosition();
    const int width = m_player->GetVideoWidth();
    std::string facts;
    if (now != MediaState::NOT_READY && now != MediaState::ERROR)
        facts = Format("{0} / {1}", FormatTime(at), duration > 0 ? FormatTime(duration) : "直播");
    if (width > 0) facts += Format("   {0} × {1}", width, m_player->GetVideoHeight());
    time->SetText(facts);
    position->SetValueWithoutNotify(duration > 0 ? static_cast<float>(at) / static_cast<float>(duration) : 0);
}

// --- All players

void ScreensPage::OnCreated() {
    // Turn logging off. Usually the client's start-up does that, but this scene opens without the start-up.
    Logger::Shared().SetEnabled(false);
    std::shared_ptr<Media::Protocol::IMediaPlayerManager> manager;
    if (!ServiceManager::TryGet(manager)) ServiceManager::RegisterServiceByAssembly(Media::MediaServices());
    for (Renderer* thing : stage->GetComponentsBelow<Renderer>()) {
        const std::string& name = thing->Owner().Name();
        thing->SetMesh(name == "Picture" ? shapes::Square()
                       : name == "Cone"  ? shapes::Ball()
                                         : shapes::Cube());
        if (name == "Picture") thing->OwnMaterial()->SetMainTexture(nullptr);
    }
}

void ScreensPage::Show(const std::string& film) {
    const bool served = film.starts_with('/');
    const std::string address = served ? Telvo::Zuzi::QEL::Deployment::Read().webHost + film : film;
    for (const auto& panel : panels) panel->Show(address);
}
