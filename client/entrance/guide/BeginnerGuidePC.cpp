#include "client/entrance/guide/BeginnerGuidePC.h"

#include <algorithm>

#include "client/core/Utils.h"
#include "client/core/assets/AssetsCenter.h"
#include "client/entrance/guide/GuideMessages.h"
#include "client/framework/LoggerUtils.h"
#include "engine/input/Input.h"
#include "engine/ui/RectangleTransform.h"
#include "engine/ui/events/EventSystem.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

using engine::Input;
using engine::SceneObject;
using engine::ui::Button;
using engine::ui::KeyCode;
using MetaCore::AssetsCenter;
using MetaCore::PlayerJoystickController;
using MetaCore::Utils;

namespace {

constexpr const char* StatusBar = "StatusBar/TopRight";
/// `ButtonDelay`: seconds until the button of a new page appears. `SettingsDelay`: seconds from the end of
/// the guide until the settings appear.
constexpr double ButtonDelay = 2, SettingsDelay = 0.5;
/// Index of the assistant's button in ExtralDatas, a list of objects from the guide's template file.
constexpr int NolloButton = 3;

/// The pages, indexed by PageName. `place`: index of the page's object in ExtralDatas. `card`: path of the
/// card with the close button. `next`: path of the button that opens the next page. `prompt`: key of the text
/// that is spoken when the page opens, unless the user has opened it with the Enter key.
constexpr struct {
    int place;
    const char *card, *next, *prompt;
} Pages[] = {{4, "VoiceTipGuide", "VoiceTipGuide/NextButton", "mobile_guide_step_1"},
             {1, "MouseGuide", "MouseGuide/MouseRightBtnGuide/NextButton", "pc_guide_step_1"},
             {0, "WASDGuide", "WASDGuide/NextButton", "pc_guide_step_2"},
             {2, "NolloGuide", "NolloGuide/NextButton", "pc_guide_step_3"}};

/// Adds the settings to the buttons at the top right of the screen, unless they are there already. Isn't a
/// member of the guide, which may be destroyed before this runs.
void AddSettingsButton() {
    const auto bar = engine::Scenes::Get().Find(StatusBar);
    if (!bar || bar->Find("SettingsPart")) return;
    const auto place = [bar = engine::Ref<SceneObject>(bar)](const auto& load) {
        const engine::Ref<SceneObject> settings = load->Result();
        if (!settings) return;
        if (!bar) return settings->Destroy();
        settings->SetParent(bar.Get(), false);
        settings->Transform().SetLocalPosition({});
    };
    Utils::LoadPrefab(AssetsCenter::GetAssetsPath("UI/SettingsPart.prefab"), place);
}

}  // namespace

void BeginnerGuidePC::KeyPicture::Highlight() const {
    on->SetActive(true);
    if (off) off->SetActive(false);
}

// ---- Setup

void BeginnerGuidePC::OnCreated() {
    audioTTS = GetComponent<MetaCore::AudioTTS>();
    FindParts();
    BindButtons();
    BlockPlayerControls();
    for (const PageName page : {Move, Look, Nollo}) InstanceProgressBar(page);
    SwitchUITopRightButtons(false);
    engine::MessageBus::Get().Subscribe(GuideMessages::ShortcutKey_Setting,
                                        {this, &BeginnerGuidePC::HidePanel}, true);
    showContentExclusive(VoiceTip);
    audioTTS->Play(Pages[VoiceTip].prompt);
    // The user has nothing to do on the first page, so its button works immediately.
    Complete(partActivated::VOICETIP, *m_pages[VoiceTip].next);
}

void BeginnerGuidePC::FindParts() {
    for (const PageName page : {VoiceTip, Look, Move, Nollo}) {
        m_pages[page].part = Utils::Get(Pages[page].place, this);
        m_pages[page].next = m_pages[page].part->Find(Pages[page].next)->GetComponent<Button>();
        m_pages[page].next->Owner().SetActive(false);
    }
    _nolloBtn = Utils::Get(NolloButton, this)->GetComponent<Button>();

    const auto light = [this](PageName page, const std::string& on, const std::string& off = "") {
        const SceneObject& part = *m_pages[page].part;
        return KeyPicture{part.Find(on).Get(), off.empty() ? nullptr : part.Find(off).Get()};
    };
    for (size_t i = 0; i < std::size(m_keys); ++i) {
        const std::string key = std::string("WASDGuide/WASD/") + "WASD"[i];
        m_keys[i] = light(Move, key + "KeyActivated", key + "KeyNoneActivated");
    }
    m_assistantKey = light(Nollo, "NolloGuide/QKeyActivated", "NolloGuide/QKeyNoneActivated");
    m_rightButton = light(Look, "MouseGuide/MouseRightBtnGuide/MouseRightBtnHighlight");
    m_wheel = light(Look, "MouseGuide/MouseScrollBtnGuide/MouseScrollBtnHighlight");
    mouseScrollBtnGuide = m_pages[Look].part->Find("MouseGuide/MouseScrollBtnGuide");
    nextBtn_Zoom = mouseScrollBtnGuide->Find("NextButton")->GetComponent<Button>();
    nextBtn_Zoom->Owner().SetActive(false);
}

void BeginnerGuidePC::BindButtons() {
    for (const PageName page : {VoiceTip, Look, Move}) {
        m_pages[page].next->onClick += {this, [this, next = PageName(page + 1)] {
                                            PlayPrompt(Pages[next].prompt);
                                            showContentExclusive(next);
                                        }};
        m_pages[page].next->SetInteractable(false);
    }
    nextBtn_Zoom->SetInteractable(false);
    m_pages[Nollo].next->onClick += {this, [this] {
                                         WakeUpNollo();
                                         onNolloAwake();
                                     }};
    _nolloBtn->onClick += {this, &BeginnerGuidePC::CallNollo};
    for (const PageName page : {VoiceTip, Look, Move, Nollo}) {
        const auto card = m_pages[page].part->Find(Pages[page].card);
        card->Find("CloseButton")->GetComponent<Button>()->onClick += {this, &BeginnerGuidePC::onNolloAwake};
    }
}

void BeginnerGuidePC::BlockPlayerControls() {
    SceneObject& rig = APPFramework::InputSDK::Player::Instance()->Owner();
    playerJoystickController = rig.GetComponent<PlayerJoystickController>();
    if (!playerJoystickController) {
        playerJoystickController = rig.AddComponent<PlayerJoystickController>();
        engine::MessageBus::Get().Post(GuideMessages::InitCompatibilityPlayerJoystickController);
    }
    playerJoystickController->opSet.clear();
    APPFramework::Utility::LoggerUtils::LogWarning("playerJoystickController.opSet.Count: " +
                                                   engine::ToText(playerJoystickController->opSet.size()));
}

void BeginnerGuidePC::SwitchUITopRightButtons(bool on) {
    if (const auto bar = on ? nullptr : engine::Scenes::Get().Find(StatusBar)) {
        for (engine::ui::Image* image : bar->GetComponentsBelow<engine::ui::Image>(true)) {
            if (image->raycastTarget) statusBarTopRightImage.emplace_back(image);
        }
    }
    for (const auto& image : statusBarTopRightImage) {
        if (image) image->raycastTarget = on;
    }
}

void BeginnerGuidePC::OnDestroyed() {
    SwitchUITopRightButtons(true);
    if (!playerJoystickController) return;
    Allow(Operation::MOVE, true);
    Allow(Operation::LOOK, true);
    Allow(Operation::ZOOM, false);
}

// ---- Progress

void BeginnerGuidePC::InstanceProgressBar(PageName page) {
    const auto place = [this, guide = engine::Ref<BeginnerGuidePC>(this), page](const auto& load) {
        const engine::Ref<SceneObject> bar = load->Result();
        if (!bar) return;
        if (!guide) return bar->Destroy();
        bar->SetParent(&m_pages[page].part->Child(0), false);
        using Edge = engine::RectangleTransform::Edge;
        engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(*bar);
        rectangle.SetInset(Edge::Top, 0, 0);
        rectangle.SetInset(Edge::Left, 0, 0);
        rectangle.SetLocalScale(engine::Vector3::One());
        m_pages[page].progressBar = bar;
        ShowProgress(rect.x);
    };
    Utils::LoadPrefab(AssetsCenter::GetAssetsPath("UI/ProgressBar.prefab"), place);
}

void BeginnerGuidePC::ShowProgress(float part) {
    rect.x = part;
    for (const Page& page : m_pages) {
        if (page.progressBar) page.progressBar->Child(1).Transform().SetLocalScale(rect);
    }
}

// ---- Pages

void BeginnerGuidePC::showContentExclusive(PageName page) {
    m_page = page;
    for (const Page& one : m_pages) one.part->SetActive(&one == &m_pages[page]);
    SceneObject* next = &m_pages[page].next->Owner();
    Utils::InvokeDelay(ButtonDelay, {next, [next] { next->SetActive(true); }});
    // Allow each kind of movement from its own page on: first looking around, then also walking.
    Allow(Operation::MOVE, page == Move || page == Nollo);
    Allow(Operation::LOOK, page == Look || page == Move || page == Nollo);
}

void BeginnerGuidePC::PlayPrompt(const char* prompt) {
    audioTTS->Stop();
    audioTTS->Play(prompt);
}

void BeginnerGuidePC::Allow(Operation operation, bool allowed) {
    if (allowed)
        playerJoystickController->opSet.insert(operation);
    else
        playerJoystickController->opSet.erase(operation);
}

void BeginnerGuidePC::Complete(partActivated part, Button& next) {
    guideCompletedPartSet.insert(part);
    next.SetInteractable(true);
}

void BeginnerGuidePC::OnFrame() {
    if (m_ended) return;
    const Input& input = Input::Get();
    // Ignore keys while the user is typing, for example a chat message.
    const bool types = engine::ui::EventSystem::IsTyping();
    if (!types && (input.KeyWentDown(KeyCode::Return) || input.KeyWentDown(KeyCode::KeypadEnter)))
        OnEnterKey();
    if (m_ended) return;
    if (m_page == Look) _listenMouse();
    if (types) return;
    if (m_page == Move) _listenWASD();
    if (m_page == Nollo) _listenU();
}

void BeginnerGuidePC::OnEnterKey() {
    const Button& next = *m_pages[m_page].next;
    // The Enter key only works once the button is visible, except on the page about walking: there, pressing
    // all four keys is enough.
    if (!next.Interactable() || (m_page != Move && !next.Owner().Active())) return;
    if (m_page != Nollo) return showContentExclusive(PageName(m_page + 1));
    WakeUpNollo();
    onNolloAwake();
}

void BeginnerGuidePC::_listenMouse() {
    constexpr float Looked = 0.4f;
    if (m_rightButton.IsOn() || m_wheel.IsOn()) return;
    const Input& input = Input::Get();
    if (input.ButtonHeld(1)) {
        m_rightButton.Highlight();
        Complete(partActivated::LOOK, *m_pages[Look].next);
        ShowProgress(Looked);
    } else if (mouseScrollBtnGuide->Active() && input.Axis("Mouse ScrollWheel") != 0) {
        m_wheel.Highlight();
        Complete(partActivated::ZOOM, *nextBtn_Zoom);
        ShowProgress(Looked);
        Allow(Operation::ZOOM, true);
    }
}

void BeginnerGuidePC::_listenWASD() {
    constexpr float EachKey = 0.1f;
    // If several keys are held, only the first one in the order W, A, S, D counts.
    for (size_t i = 0; i < std::size(m_keys); ++i) {
        if (!Input::Get().KeyHeld(KeyCode("wasd"[i]))) continue;
        if (m_keys[i].IsOn()) return;
        m_keys[i].Highlight();
        ShowProgress(rect.x + EachKey);
        break;
    }
    if (std::all_of(std::begin(m_keys), std::end(m_keys), std::mem_fn(&KeyPicture::IsOn)))
        Complete(partActivated::MOVE, *m_pages[Move].next);
}

void BeginnerGuidePC::_listenU() {
    if (!Input::Get().KeyHeld(KeyCode('u'))) return;
    m_assistantKey.Highlight();
    CallNollo();
}

// ---- End of the guide

void BeginnerGuidePC::WakeUpNollo() { engine::MessageBus::Get().Post(GuideMessages::OpenVoiceCheckWindow); }

void BeginnerGuidePC::CallNollo() {
    if (m_ended) return;
    Complete(partActivated::NOLLO, *m_pages[Nollo].next);
    ShowProgress(1);
    WakeUpNollo();
    onNolloAwake();
}

void BeginnerGuidePC::onNolloAwake() {
    if (std::exchange(m_ended, true)) return;
    audioTTS->Stop();
    Utils::InvokeDelay(SettingsDelay, [] { AddSettingsButton(); });
    onComplete.Raise();
}

void BeginnerGuidePC::HidePanel() {
    onNolloAwake();
    engine::MessageBus::Get().Post(GuideMessages::ShortkeyHideSettingWindow);
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
