#include "client/entrance/windows/VaskUI.h"

#include <algorithm>

#include "client/core/MessageNames.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "client/player/control/PlayerSetting.h"
#include "client/player/rig/Player.h"
#include "client/ui/Headset.h"
#include "client/ui/UIManager.h"
#include "engine/ui/Canvas.h"

namespace Telvo::Vask::Internal::UI {

using APPFramework::InputSDK::Player;
using APPFramework::Utility::App;
using Zuzi::QEL::MetaCore::PlayerSetting;
using Topics = Zuzi::QEL::MetaCore::Message::Type;

void VaskUI::OnCreated() {
    Owner().SurviveSceneLoads();
    // The boot scene creates this component, before any space has prepared the player. So choose the device's
    // input mode here (`needHand` has no effect), and put the player at the origin.
    PlayerSetting::inputMode(/*needHand=*/false);
    PlayerSetting::SetPlayerFeetAndLookDir({}, engine::Vector3::Forward());

    // Prepare the canvas `screen`, whose child `MobileTrans` contains the windows.
    m_parent = MobileTrans;
    engine::SceneObject& screen = *MobileTrans->Owner().Parent();
    screen.SetActive(true);
    screen.SurviveSceneLoads();
    // The windows' templates are made for this size.
    screen.GetComponentAbove<engine::ui::CanvasScaler>()->referenceResolution = {2208, 1242};
    if (App::IsVR()) PlaceInWorld(screen);

    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::OpenVaskUI, {this, &VaskUI::OnOpen}, engine::Immediately);
    bus.Subscribe(Topics::CloseVaskUI, {this, &VaskUI::OnClose}, engine::Immediately);
}

/// Places the canvas `screen` in the world. For headsets, whose users don't see the device's screen.
void VaskUI::PlaceInWorld(engine::SceneObject& screen) {
    // VaskUI's windows are this many metres nearer to the user than UIManager's windows. So they stay in
    // front after a step forward, which UIManager's windows may not follow.
    constexpr float Nearer = 0.5f;
    Zuzi::QEL::UI::headset::MakeWorldCanvas(*screen.GetComponent<engine::ui::Canvas>());
    screen.SetParent(&VRTrans->Owner(), /*keepWorld=*/false);
    // Scale the canvas down, so that it looks as large as it would at the distance UI_FAR.
    screen.Transform().SetLocalPose({0, 0, -Nearer}, {},
                                    screen.Transform().LocalScale() * ((UI_FAR - Nearer) / UI_FAR));
}

void VaskUI::OnOpen(const engine::Message& message) {
    // The payload is either the window's object or its transform.
    if (const auto* object = message.payload.Get<engine::Ref<engine::SceneObject>>())
        Open(object->Get());
    else if (const auto* transform = message.payload.Get<Window>())
        Open(transform->Get());
}

void VaskUI::OnClose(const engine::Message& message) {
    if (const auto* object = message.payload.Get<engine::Ref<engine::SceneObject>>()) Close(object->Get());
}

// ---- Opening

void VaskUI::Open(engine::SceneObject* window) { Open(window ? &window->Transform() : nullptr); }

void VaskUI::Open(engine::Transform* window) {
    if (App::IsVR()) PlaceInFrontOfHead();
    if (!window) return;
    if (m_currentWindow == window) {
        // Show the window again if it's hidden, for example by a window that isn't in the stack.
        if (!window->Owner().Active()) Show(*window);
        return;
    }

    // The window may have been an overlay, which stays in front of the stack. Now it's part of the stack.
    std::erase(m_overlays, Window(window));
    if (m_currentWindow) m_currentWindow->Owner().SetActive(false);
    std::vector<Window>& stack = LiveStack();
    const bool isInStack = std::ranges::find(stack, Window(window)) != stack.end();
    if (!isInStack) stack.emplace_back(window);
    m_currentWindow = window;
    Show(*window);
}

void VaskUI::Open(engine::Transform* window, bool isHideShowingUI) {
    if (!window) return;
    if (App::IsVR()) PlaceInFrontOfHead();
    std::erase(m_overlays, Window(window));
    // Leave `m_currentWindow` as it is, even if that window is hidden now: HideWindow() shows it again when
    // it closes the new window.
    if (!isHideShowingUI)
        m_overlays.emplace_back(window);
    else if (m_currentWindow)
        m_currentWindow->Owner().SetActive(false);
    Show(*window);
}

/// Shows the window in front of the others, but behind the overlays.
void VaskUI::Show(engine::Transform& window) {
    const engine::Ref<engine::SceneObject> object = &window.Owner();
    object->SetActive(true);
    object->SetParent(&m_parent->Owner(), /*keepWorld=*/false);

    // The last sibling is in front.
    constexpr size_t Last = SIZE_MAX;
    object->SetSiblingIndex(Last);
    for (const Window& overlay : LiveOverlays()) overlay->Owner().SetSiblingIndex(Last);
}

/// In a headset, keeps the windows in front of the user.
void VaskUI::OnFrame() {
    const auto head = App::IsVR() ? Player::Instance()->hmdTransform() : nullptr;
    if (!head) return;

    // If PlaceInFrontOfHead() has placed the windows nearer than UI_FAR, it has scaled them down by the same
    // factor. The distances below have to be scaled, too.
    const float scale = VRTrans->LocalScale().x;
    const engine::Vector3 position = VRTrans->Position();

    // If UIManager's windows have moved, move VaskUI's windows as well. Otherwise, they could be hidden.
    const auto uiManager = Zuzi::QEL::UI::UIManager::ExistingInstance();
    const engine::Vector3 uiManagerPosition =
        uiManager ? uiManager->Transform().Position() : engine::Vector3();
    const bool hasUIManagerMoved = uiManagerPosition != m_uiManagerPosition;
    m_uiManagerPosition = uiManagerPosition;

    // Smallest distance between the user and the windows, as a fraction of the normal distance. If the user
    // comes nearer, move the windows away again, because only a part of them would be in view.
    constexpr float Nearest = 0.75f;
    const bool isTooNear = engine::Distance(position, head->Position()) < UI_FAR * scale * Nearest;

    // If the user has turned or walked away, the windows follow.
    const engine::Vector3 goal = Zuzi::QEL::UI::headset::PointInFrontOf(*head, UI_FAR * scale);
    const bool isTooFarFromGoal = engine::Distance(position, goal) > DISTANCE * scale;

    if (hasUIManagerMoved || isTooNear || isTooFarFromGoal) PlaceInFrontOfHead();
}

/// Moves the windows to their place in front of the user's head.
void VaskUI::PlaceInFrontOfHead() {
    const auto head = Player::Instance()->hmdTransform();
    if (!head) return;
    Zuzi::QEL::UI::headset::PlaceInFrontOf(*VRTrans, *head, UI_FAR);

    // If UIManager's windows are nearer to the user than UI_FAR, they would hide VaskUI's windows. In that
    // case, place VaskUI's windows just as near, and scale them down, so that they look as large as before.
    float distance = UI_FAR;
    if (const auto uiManager = Zuzi::QEL::UI::UIManager::ExistingInstance()) {
        const engine::Vector3 position = uiManager->Transform().Position();
        const bool isUIManagerInFront = engine::Distance(position, VRTrans->Position()) < DISTANCE;
        // The distance of UIManager's windows is measured straight ahead.
        if (isUIManagerInFront)
            distance = std::min(distance, Dot(position - head->Position(), VRTrans->Forward()));
    }
    VRTrans->SetPosition(Zuzi::QEL::UI::headset::PointInFrontOf(*head, distance));
    VRTrans->SetLocalScale(engine::Vector3::One() * (distance / UI_FAR));
}

// ---- Closing

void VaskUI::Close(engine::SceneObject* window) { HideWindow(window ? &window->Transform() : nullptr); }

void VaskUI::HideWindow(engine::Transform* window) {
    if (!window) return;
    if (m_currentWindow == window) m_currentWindow = nullptr;
    VR::DebugWrapper::Log("hideWindow......." + window->Owner().Name());
    std::erase(m_stack, Window(window));
    window->Owner().SetActive(false);

    // If the current window is another one, show it again, because the closed window may have hidden it.
    // Otherwise, show the next window of the stack.
    if (m_currentWindow)
        Open(m_currentWindow.Get());
    else if (!LiveStack().empty())
        Open(m_stack.back().Get());
}

void VaskUI::HideWindowOnly(engine::Transform* window) {
    if (window) window->Owner().SetActive(false);
}

void VaskUI::CloseAll() {
    // Remove one window after the other: hiding a window can run code that changes the stack.
    while (!LiveStack().empty()) {
        const Window window = m_stack.front();
        m_stack.erase(m_stack.begin());
        window->Owner().SetActive(false);
    }
    m_currentWindow = nullptr;
}

size_t VaskUI::WindowCount() { return LiveStack().size(); }

bool VaskUI::HasNotice() {
    return std::ranges::any_of(LiveOverlays(),
                               [](const Window& overlay) { return overlay->Owner().Active(); });
}

/// Returns the overlays, without windows that were destroyed or that other code has moved to another parent.
std::vector<VaskUI::Window>& VaskUI::LiveOverlays() {
    const auto isGone = [this](const Window& overlay) {
        return !overlay || overlay->Parent() != m_parent.Get();
    };
    std::erase_if(m_overlays, isGone);
    return m_overlays;
}

/// Returns the stack of windows, without those that were destroyed.
std::vector<VaskUI::Window>& VaskUI::LiveStack() {
    std::erase_if(m_stack, [](const Window& window) { return !window; });
    return m_stack;
}

}  // namespace Telvo::Vask::Internal::UI
