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

/// The pages, indexed by PageName. `part`: index of the page's object in ExtralDatas. `card`: path of the
/// card with the close button. `next`: path of the button that opens the next page. `prompt`: key of the text
/// that is spoken when the page opens, unless the user has opened it with the Enter key.
constexpr struct {
    int part;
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

    const auto onLoaded = [bar = engine::Ref<SceneObject>(bar)](const auto& load) {
        const engine::Ref<SceneObject> settings = load->Result();
        if (!settings) return;
        // The bar may have been destroyed while the settings were loading.
        if (!bar) {
            settings->Destroy();
            return;
        }
        settings->SetParent(bar.Get(), /*keepWorld=*/false);
        settings->Transform().SetLocalPosition({});
    };
    Utils::LoadPrefab(AssetsCenter::GetAssetsPath("UI/SettingsPart.prefab"), onLoaded);
}

}  // namespace

void BeginnerGuidePC::KeyPicture::Highlight() const {
    on->SetActive(true);
    if (off) off->SetActive(false);
}

// ---- Setup

void BeginnerGuidePC::OnCreated() {
    m_voice = GetComponent<MetaCore::AudioTTS>();
    FindParts();
    BindButtons();
    BlockPlayerControls();
    for (const PageName page : {Move, Look, Nollo}) InstanceProgressBar(page);
    SwitchUITopRightButtons(false);

    constexpr bool Immediately = true;
    engine::MessageBus::Get().Subscribe(GuideMessages::ShortcutKey_Setting,
                                        {this, &BeginnerGuidePC::HidePanel}, Immediately);

    showContentExclusive(VoiceTip);
    m_voice->Play(Pages[VoiceTip].prompt);
    // The user has nothing to do on the first page, so its button works immediately.
    Complete(partActivated::VOICETIP, *m_pages[VoiceTip].next);
}

void BeginnerGuidePC::FindParts() {
    // The buttons that lead to the next page are hidden at first.
    for (const PageName page : {VoiceTip, Look, Move, Nollo}) {
        m_pages[page].part = Utils::Get(Pages[page].part, this);
        m_pages[page].next = m_pages[page].part->Find(Pages[page].next)->GetComponent<Button>();
        m_pages[page].next->Owner().SetActive(false);
    }
    m_assistantButton = Utils::Get(NolloButton, this)->GetComponent<Button>();

    // The pictures of keys and mouse buttons. Those of the mouse have no dark picture.
    const auto findPicture = [this](PageName page, const std::string& on, const std::string& off = "") {
        const SceneObject& part = *m_pages[page].part;
        return KeyPicture{part.Find(on).Get(), off.empty() ? nullptr : part.Find(off).Get()};
    };
    for (size_t i = 0; i < std::size(m_keys); ++i) {
        const std::string key = std::string("WASDGuide/WASD/") + "WASD"[i];
        m_keys[i] = findPicture(Move, key + "KeyActivated", key + "KeyNoneActivated");
    }
    m_assistantKey = findPicture(Nollo, "NolloGuide/QKeyActivated", "NolloGuide/QKeyNoneActivated");
    m_rightButton = findPicture(Look, "MouseGuide/MouseRightBtnGuide/MouseRightBtnHighlight");
    m_wheel = findPicture(Look, "MouseGuide/MouseScrollBtnGuide/MouseScrollBtnHighlight");

    m_zoomPart = m_pages[Look].part->Find("MouseGuide/MouseScrollBtnGuide");
    m_zoomNext = m_zoomPart->Find("NextButton")->GetComponent<Button>();
    m_zoomNext->Owner().SetActive(false);
}

void BeginnerGuidePC::BindButtons() {
    // Complete() makes these buttons interactable when the user has done what the page teaches.
    for (const PageName page : {VoiceTip, Look, Move}) {
        const auto openNextPage = [this, next = PageName(page + 1)] {
            PlayPrompt(Pages[next].prompt);
            showContentExclusive(next);
        };
        m_pages[page].next->onClick += {this, openNextPage};
        m_pages[page].next->SetInteractable(false);
    }
    // The button for zooming stays hidden, and has no action.
    m_zoomNext->SetInteractable(false);

    // On the last page, the button calls the assistant.
    m_pages[Nollo].next->onClick += {this, &BeginnerGuidePC::EndWithAssistant};
    m_assistantButton->onClick += {this, &BeginnerGuidePC::CallAssistant};

    for (const PageName page : {VoiceTip, Look, Move, Nollo}) {
        const auto card = m_pages[page].part->Find(Pages[page].card);
        card->Find("CloseButton")->GetComponent<Button>()->onClick += {this, &BeginnerGuidePC::onNolloAwake};
    }
}

void BeginnerGuidePC::BlockPlayerControls() {
    SceneObject& rig = APPFramework::InputSDK::Player::Instance()->Owner();
    m_controller = rig.GetComponent<PlayerJoystickController>();
    if (!m_controller) {
        m_controller = rig.AddComponent<PlayerJoystickController>();
        engine::MessageBus::Get().Post(GuideMessages::InitCompatibilityPlayerJoystickController);
    }

    // `opSet` contains what the user is allowed to do.
    m_controller->opSet.clear();
    // Log that nothing is allowed now. This tells developers why the player doesn't move.
    APPFramework::Utility::LoggerUtils::LogWarning("playerJoystickController.opSet.Count: " +
                                                   engine::ToText(m_controller->opSet.size()));
}

void BeginnerGuidePC::SwitchUITopRightButtons(bool clickable) {
    if (!clickable) {
        // Store which images can be clicked now, because only these are switched on again later.
        if (const auto bar = engine::Scenes::Get().Find(StatusBar)) {
            for (engine::ui::Image* image :
                 bar->GetComponentsBelow<engine::ui::Image>(/*withInactive=*/true)) {
                if (image->raycastTarget) m_blockedImages.emplace_back(image);
            }
        }
    }

    for (const auto& image : m_blockedImages) {
        if (image) image->raycastTarget = clickable;
    }
}

void BeginnerGuidePC::OnDestroyed() {
    SwitchUITopRightButtons(true);
    if (!m_controller) return;
    Allow(Operation::MOVE, true);
    Allow(Operation::LOOK, true);
    Allow(Operation::ZOOM, false);
}

// ---- Progress

void BeginnerGuidePC::InstanceProgressBar(PageName page) {
    const auto onLoaded = [this, guide = engine::Ref<BeginnerGuidePC>(this), page](const auto& load) {
        const engine::Ref<SceneObject> bar = load->Result();
        if (!bar) return;
        // The guide may have been destroyed while the bar was loading.
        if (!guide) {
            bar->Destroy();
            return;
        }

        // Put the bar into the top left corner of the page's card.
        bar->SetParent(&m_pages[page].part->Child(0), /*keepWorld=*/false);
        using Edge = engine::RectangleTransform::Edge;
        engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(*bar);
        rectangle.SetInset(Edge::Top, 0, 0);
        rectangle.SetInset(Edge::Left, 0, 0);
        rectangle.SetLocalScale(engine::Vector3::One());

        m_pages[page].progressBar = bar;
        // Show the progress that the user has already made.
        ShowProgress(m_barScale.x);
    };
    Utils::LoadPrefab(AssetsCenter::GetAssetsPath("UI/ProgressBar.prefab"), onLoaded);
}

void BeginnerGuidePC::ShowProgress(float progress) {
    // Index of the bar's filled part among its children.
    constexpr size_t FilledPart = 1;
    // The width of this part shows the progress.
    m_barScale.x = progress;
    for (const Page& page : m_pages) {
        if (page.progressBar) page.progressBar->Child(FilledPart).Transform().SetLocalScale(m_barScale);
    }
}

// ---- Pages

void BeginnerGuidePC::showContentExclusive(PageName page) {
    m_page = page;
    for (const PageName other : {VoiceTip, Look, Move, Nollo}) m_pages[other].part->SetActive(other == page);

    SceneObject* next = &m_pages[page].next->Owner();
    Utils::InvokeDelay(ButtonDelay, {next, [next] { next->SetActive(true); }});

    // Allow each kind of movement from its own page on: first looking around, then also walking.
    Allow(Operation::MOVE, page == Move || page == Nollo);
    Allow(Operation::LOOK, page == Look || page == Move || page == Nollo);
}

void BeginnerGuidePC::PlayPrompt(const char* prompt) {
    m_voice->Stop();
    m_voice->Play(prompt);
}

void BeginnerGuidePC::Allow(Operation operation, bool allowed) {
    if (allowed)
        m_controller->opSet.insert(operation);
    else
        m_controller->opSet.erase(operation);
}

void BeginnerGuidePC::Complete(partActivated part, Button& next) {
    m_completedParts.insert(part);
    next.SetInteractable(true);
}

void BeginnerGuidePC::OnFrame() {
    if (m_ended) return;

    const Input& input = Input::Get();
    // Ignore keys while the user is typing, for example a chat message.
    const bool isTyping = engine::ui::EventSystem::IsTyping();
    if (!isTyping && (input.KeyWentDown(KeyCode::Return) || input.KeyWentDown(KeyCode::KeypadEnter)))
        OnEnterKey();
    // On the last page, the Enter key ends the guide.
    if (m_ended) return;

    if (m_page == Look) _listenMouse();
    if (isTyping) return;
    if (m_page == Move) _listenWASD();
    if (m_page == Nollo) _listenU();
}

/// Does the same as a click on the button for the next page, but without a spoken text.
void BeginnerGuidePC::OnEnterKey() {
    const Button& next = *m_pages[m_page].next;
    if (!next.Interactable()) return;
    // The Enter key only works once the button is visible, except on the page about walking: there, pressing
    // all four keys is enough.
    if (m_page != Move && !next.Owner().Active()) return;

    const bool isLastPage = m_page == Nollo;
    if (isLastPage)
        EndWithAssistant();
    else
        showContentExclusive(PageName(m_page + 1));
}

void BeginnerGuidePC::_listenMouse() {
    constexpr float ProgressAfterLook = 0.4f;
    constexpr int RightButton = 1;
    // Only the first of the two counts, looking around or zooming. The template may hide the part about
    // zooming.
    if (m_rightButton.IsOn() || m_wheel.IsOn()) return;

    const Input& input = Input::Get();
    if (input.ButtonHeld(RightButton)) {
        m_rightButton.Highlight();
        Complete(partActivated::LOOK, *m_pages[Look].next);
        ShowProgress(ProgressAfterLook);
    } else if (m_zoomPart->Active() && input.Axis("Mouse ScrollWheel") != 0) {
        m_wheel.Highlight();
        Complete(partActivated::ZOOM, *m_zoomNext);
        ShowProgress(ProgressAfterLook);
        Allow(Operation::ZOOM, true);
    }
}

void BeginnerGuidePC::_listenWASD() {
    constexpr float ProgressPerKey = 0.1f;
    // If several keys are held, only the first one in the order W, A, S, D counts.
    for (size_t i = 0; i < std::size(m_keys); ++i) {
        if (!Input::Get().KeyHeld(KeyCode("wasd"[i]))) continue;
        if (m_keys[i].IsOn()) return;
        m_keys[i].Highlight();
        // `m_barScale.x` is the progress so far.
        ShowProgress(m_barScale.x + ProgressPerKey);
        break;
    }

    const bool hasPressedAll = std::ranges::all_of(m_keys, [](const KeyPicture& key) { return key.IsOn(); });
    if (hasPressedAll) Complete(partActivated::MOVE, *m_pages[Move].next);
}

void BeginnerGuidePC::_listenU() {
    if (!Input::Get().KeyHeld(KeyCode('u'))) return;
    m_assistantKey.Highlight();
    CallAssistant();
}

// ---- End of the guide

/// Opens the window of the voice assistant, which is called Nollo.
void BeginnerGuidePC::WakeUpNollo() { engine::MessageBus::Get().Post(GuideMessages::OpenVoiceCheckWindow); }

void BeginnerGuidePC::CallAssistant() {
    if (m_ended) return;
    Complete(partActivated::NOLLO, *m_pages[Nollo].next);
    ShowProgress(1);
    EndWithAssistant();
}

void BeginnerGuidePC::EndWithAssistant() {
    WakeUpNollo();
    onNolloAwake();
}

/// Ends the guide, whether the user has called the assistant or closed the guide.
void BeginnerGuidePC::onNolloAwake() {
    if (m_ended) return;
    m_ended = true;

    m_voice->Stop();
    Utils::InvokeDelay(SettingsDelay, [] { AddSettingsButton(); });
    onComplete.Raise();
}

/// Ends the guide and hides the settings. Called when the user presses the shortcut for the settings.
void BeginnerGuidePC::HidePanel() {
    onNolloAwake();
    engine::MessageBus::Get().Post(GuideMessages::ShortkeyHideSettingWindow);
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
