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
/// the guide until the menu with the settings appears.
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

/// Shows the menu with the settings at the top right of the screen, unless it's there already. Isn't a member
/// of the guide, which may be destroyed before this runs.
void ShowSettingsMenu() {
    const auto bar = engine::Scenes::Get().Find(StatusBar);
    if (!bar || bar->Find("SettingsPart")) return;

    const auto onLoaded = [bar = engine::Ref<SceneObject>(bar)](const auto& load) {
        const engine::Ref<SceneObject> menu = load->Result();
        if (!menu) return;
        // The bar may have been destroyed while the menu was loading.
        if (!bar) {
            menu->Destroy();
            return;
        }
        menu->SetParent(bar.Get(), /*keepWorld=*/false);
        menu->Transform().SetLocalPosition({});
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
    // OnDestroyed() makes these buttons clickable again.
    SwitchUITopRightButtons(/*clickable=*/false);

    // End the guide when the user presses the key for the settings.
    engine::MessageBus::Get().Subscribe(GuideMessages::ShortcutKey_Setting,
                                        {this, &BeginnerGuidePC::HidePanel}, engine::Immediately);

    showContentExclusive(VoiceTip);
    m_voice->Play(Pages[VoiceTip].prompt);
    // The user has nothing to do on the first page, so its button works immediately.
    Complete(partActivated::VOICETIP, *m_pages[VoiceTip].next);
}

/// Finds the pages, buttons and pictures in the guide's template, and hides the buttons for the next page.
void BeginnerGuidePC::FindParts() {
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
    // The assistant is called Nollo. Despite the names in the template, its key is U.
    m_assistantKey = findPicture(Nollo, "NolloGuide/QKeyActivated", "NolloGuide/QKeyNoneActivated");
    m_rightButton = findPicture(Look, "MouseGuide/MouseRightBtnGuide/MouseRightBtnHighlight");
    m_wheel = findPicture(Look, "MouseGuide/MouseScrollBtnGuide/MouseScrollBtnHighlight");

    m_zoomPart = m_pages[Look].part->Find("MouseGuide/MouseScrollBtnGuide");
    m_zoomNext = m_zoomPart->Find("NextButton")->GetComponent<Button>();
    m_zoomNext->Owner().SetActive(false);
}

void BeginnerGuidePC::BindButtons() {
    // The buttons for the next page. Complete() makes them interactable when the user has done what the page
    // teaches.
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

    // On the last page, two buttons end the guide and open the assistant's window.
    m_pages[Nollo].next->onClick += {this, &BeginnerGuidePC::EndWithAssistant};
    m_assistantButton->onClick += {this, &BeginnerGuidePC::CallAssistant};

    // The user can close the guide on each page. Despite its name, onNolloAwake() only ends the guide.
    for (const PageName page : {VoiceTip, Look, Move, Nollo}) {
        const auto card = m_pages[page].part->Find(Pages[page].card);
        card->Find("CloseButton")->GetComponent<Button>()->onClick += {this, &BeginnerGuidePC::onNolloAwake};
    }
}

/// Prevents the user from looking around and walking, until a page allows it.
void BeginnerGuidePC::BlockPlayerControls() {
    SceneObject& player = APPFramework::InputSDK::Player::Instance()->Owner();
    m_controller = player.GetComponent<PlayerJoystickController>();
    if (!m_controller) {
        m_controller = player.AddComponent<PlayerJoystickController>();
        // Tell scripts that the player has a controller now.
        engine::MessageBus::Get().Post(GuideMessages::InitCompatibilityPlayerJoystickController);
    }

    // `opSet` contains what the user is allowed to do.
    m_controller->opSet.clear();
    // Log that nothing is allowed now. This tells developers why the player doesn't move.
    APPFramework::Utility::LoggerUtils::LogWarning("playerJoystickController.opSet.Count: " +
                                                   engine::ToText(m_controller->opSet.size()));
}

/// Lets the user click the buttons at the top right of the screen, or prevents it while the guide is open.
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
    SwitchUITopRightButtons(/*clickable=*/true);
    if (!m_controller) return;
    // Allow again what a PlayerJoystickController allows by default. Zooming isn't part of that.
    Allow(Operation::MOVE, true);
    Allow(Operation::LOOK, true);
    Allow(Operation::ZOOM, false);
}

// ---- Progress

/// Adds a progress bar to this page. The bars of all pages show the progress of the whole guide.
void BeginnerGuidePC::InstanceProgressBar(PageName page) {
    const auto onLoaded = [this, guide = engine::Ref<BeginnerGuidePC>(this), page](const auto& load) {
        const engine::Ref<SceneObject> bar = load->Result();
        if (!bar) return;
        // The guide may have been destroyed while the bar was loading.
        if (!guide) {
            bar->Destroy();
            return;
        }

        // Put the bar into the top left corner of the page's card. Its size can be 0, because its pictures
        // have sizes of their own.
        SceneObject& card = m_pages[page].part->Child(0);
        bar->SetParent(&card, /*keepWorld=*/false);
        using Edge = engine::RectangleTransform::Edge;
        engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(*bar);
        rectangle.SetInset(Edge::Top, /*inset=*/0, /*size=*/0);
        rectangle.SetInset(Edge::Left, /*inset=*/0, /*size=*/0);
        rectangle.SetLocalScale(engine::Vector3::One());

        m_pages[page].progressBar = bar;
        // Show the progress that the user has already made.
        ShowProgress(m_barScale.x);
    };
    Utils::LoadPrefab(AssetsCenter::GetAssetsPath("UI/ProgressBar.prefab"), onLoaded);
}

/// Shows the progress of the guide, from 0 to 1, on all pages.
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

/// Shows this page and hides the others. The button for the next page appears after a moment.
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

/// Allows the player a kind of movement, or forbids it.
void BeginnerGuidePC::Allow(Operation operation, bool allowed) {
    if (allowed)
        m_controller->opSet.insert(operation);
    else
        m_controller->opSet.erase(operation);
}

/// Notes that the user has done what this part teaches, and enables the button `next`.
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

/// Checks whether the user looks around or zooms with the mouse.
void BeginnerGuidePC::_listenMouse() {
    constexpr float ProgressAfterLook = 0.4f;  // of the whole guide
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
        // Unlike looking around, zooming isn't allowed from the start of the page on.
        Allow(Operation::ZOOM, true);
    }
}

/// Checks whether the user presses the keys for walking.
void BeginnerGuidePC::_listenWASD() {
    constexpr float ProgressPerKey = 0.1f;  // of the whole guide
    // If several keys are held, only the first one in the order W, A, S, D counts.
    for (size_t i = 0; i < std::size(m_keys); ++i) {
        if (!Input::Get().KeyHeld(KeyCode("wasd"[i]))) continue;
        // This key has been counted already.
        if (m_keys[i].IsOn()) return;
        m_keys[i].Highlight();
        // `m_barScale.x` is the progress so far.
        ShowProgress(m_barScale.x + ProgressPerKey);
        break;
    }

    const bool hasPressedAll = std::ranges::all_of(m_keys, [](const KeyPicture& key) { return key.IsOn(); });
    if (hasPressedAll) Complete(partActivated::MOVE, *m_pages[Move].next);
}

/// Checks whether the user presses U, the assistant's key.
void BeginnerGuidePC::_listenU() {
    if (!Input::Get().KeyHeld(KeyCode('u'))) return;
    m_assistantKey.Highlight();
    CallAssistant();
}

// ---- End of the guide

/// Opens the window of the voice assistant, which is called Nollo.
void BeginnerGuidePC::WakeUpNollo() { engine::MessageBus::Get().Post(GuideMessages::OpenVoiceCheckWindow); }

/// Completes the last page, opens the assistant's window and ends the guide. Called when the user presses the
/// assistant's button or key.
void BeginnerGuidePC::CallAssistant() {
    if (m_ended) return;
    Complete(partActivated::NOLLO, *m_pages[Nollo].next);
    ShowProgress(1);
    EndWithAssistant();
}

/// Opens the assistant's window and ends the guide.
void BeginnerGuidePC::EndWithAssistant() {
    WakeUpNollo();
    onNolloAwake();
}

/// Ends the guide. Despite its name, this is also called when the user closes the guide without the
/// assistant.
void BeginnerGuidePC::onNolloAwake() {
    if (m_ended) return;
    m_ended = true;

    m_voice->Stop();
    // After the guide, the menu with the settings appears at the top right of the screen.
    Utils::InvokeDelay(SettingsDelay, [] { ShowSettingsMenu(); });
    onComplete.Raise();
}

/// Ends the guide and hides the settings. Called when the user presses the shortcut for the settings.
void BeginnerGuidePC::HidePanel() {
    onNolloAwake();
    engine::MessageBus::Get().Post(GuideMessages::ShortkeyHideSettingWindow);
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
