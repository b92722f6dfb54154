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
    PlayerSetting::inputMode(false);
    PlayerSetting::SetPlayerFeetAndLookDir({}, engine::Vector3::Forward());

    _root = MobileTrans;
    engine::SceneObject& screen = *MobileTrans->Owner().Parent();
    screen.SetActive(true);
    screen.SurviveSceneLoads();
    screen.GetComponentAbove<engine::ui::CanvasScaler>()->referenceResolution = {2208, 1242};
    if (App::IsVR()) PlaceInWorld(screen);

    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::OpenVaskUI, {this, &VaskUI::OnOpen}, true);
    bus.Subscribe(Topics::CloseVaskUI, {this, &VaskUI::OnClose}, true);
}

/// Places the canvas `screen` in the world. For headsets, whose users don't see the device's screen.
void VaskUI::PlaceInWorld(engine::SceneObject& screen) {
    // VaskUI's windows are this many metres nearer to the user than UIManager's windows. UIManager's windows
    // don't follow every step of the user. Without this distance, they could hide VaskUI's windows after a
    // step forward.
    constexpr float Nearer = 0.5f;
    Zuzi::QEL::UI::headset::MakeWorldCanvas(*screen.GetComponent<engine::ui::Canvas>());
    screen.SetParent(&VRTrans->Owner(), false);
    screen.Transform().SetLocalPose({0, 0, -Nearer}, {},
                                    screen.Transform().LocalScale() * ((UI_FAR - Nearer) / UI_FAR));
}

void VaskUI::OnOpen(const engine::Message& message) {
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
    std::erase(m_overlays, Window(window));
    if (m_currentWindow) m_currentWindow->Owner().SetActive(false);
    if (std::ranges::find(Windows(), Window(window)) == m_Windows.end()) m_Windows.emplace_back(window);
    m_currentWindow = window;
    Show(*window);
}

void VaskUI::Open(engine::Transform* window, bool isHideShowingUI) {
    if (!window) return;
    if (App::IsVR()) PlaceInFrontOfHead();
    std::erase(m_overlays, Window(window));
    if (!isHideShowingUI)
        m_overlays.emplace_back(window);
    else if (m_currentWindow)
        m_currentWindow->Owner().SetActive(false);
    Show(*window);
}

void VaskUI::Show(engine::Transform& window) {
    const engine::Ref<engine::SceneObject> object = &window.Owner();
    object->SetActive(true);
    object->SetParent(&_root->Owner(), false);
    object->SetSiblingIndex(SIZE_MAX);
    for (const Window& over : Overlays()) over->Owner().SetSiblingIndex(SIZE_MAX);
}

void VaskUI::OnFrame() {
    const auto head = App::IsVR() ? Player::Instance()->hmdTransform() : nullptr;
    if (!head) return;
    // PlaceInFrontOfHead() scales the windows by their distance, so the scale says how near they are.
    const float scale = VRTrans->LocalScale().x;
    const engine::Vector3 goal = Zuzi::QEL::UI::headset::PointInFrontOf(*head, UI_FAR * scale);
    // If UIManager's windows have moved, move VaskUI's windows as well. Otherwise, they could be hidden.
    const auto views = Zuzi::QEL::UI::UIManager::ExistingInstance();
    const engine::Vector3 position = views ? views->Transform().Position() : engine::Vector3();
    const bool moved = std::exchange(m_viewsPosition, position) != position;
    // Smallest distance between the user and the windows, as a fraction of the normal distance. If the user
    // comes nearer, move the windows away again, because only a part of them would be in view.
    constexpr float Nearest = 0.75f;
    const bool near = engine::Distance(VRTrans->Position(), head->Position()) < UI_FAR * scale * Nearest;
    if (moved || near || engine::Distance(VRTrans->Position(), goal) > DISTANCE * scale) PlaceInFrontOfHead();
}

void VaskUI::PlaceInFrontOfHead() {
    const auto head = Player::Instance()->hmdTransform();
    if (!head) return;
    Zuzi::QEL::UI::headset::PlaceInFrontOf(*VRTrans, *head, UI_FAR);
    // If UIManager's windows are nearer to the user than UI_FAR, they would hide VaskUI's windows. In that
    // case, place VaskUI's windows just as near, and scale them down, so that they look as large as before.
    float distance = UI_FAR;
    if (const auto views = Zuzi::QEL::UI::UIManager::ExistingInstance()) {
        const engine::Vector3 position = views->Transform().Position();
        if (engine::Distance(position, VRTrans->Position()) < DISTANCE)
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
    std::erase(m_Windows, Window(window));
    window->Owner().SetActive(false);
    // If the hidden window wasn't the current one, the current one stays. Otherwise, show the top window of
    // the stack.
    if (m_currentWindow)
        Open(m_currentWindow.Get());
    else if (!Windows().empty())
        Open(m_Windows.back().Get());
}

void VaskUI::HideWindowOnly(engine::Transform* window) {
    if (window) window->Owner().SetActive(false);
}

void VaskUI::CloseAll() {
    while (!Windows().empty()) {
        const Window window = m_Windows.front();
        m_Windows.erase(m_Windows.begin());
        window->Owner().SetActive(false);
    }
    m_currentWindow = nullptr;
}

size_t VaskUI::WindowCount() { return Windows().size(); }

bool VaskUI::HasNotice() {
    return std::ranges::any_of(Overlays(), [](const Window& over) { return over->Owner().Active(); });
}

std::vector<VaskUI::Window>& VaskUI::Overlays() {
    std::erase_if(m_overlays, [this](const Window& over) { return !over || over->Parent() != _root.Get(); });
    return m_overlays;
}

std::vector<VaskUI::Window>& VaskUI::Windows() {
    std::erase_if(m_Windows, [](const Window& window) { return !window; });
    return m_Windows;
}

}  // namespace Telvo::Vask::Internal::UI
