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
    if (App::IsVR()) StandInWorld(screen);

    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(Topics::OpenVaskUI, {this, &VaskUI::OnOpen}, true);
    bus.Subscribe(Topics::CloseVaskUI, {this, &VaskUI::OnClose}, true);
}

/// Nobody in a headset sees the screen.
void VaskUI::StandInWorld(engine::SceneObject& screen) {
    // The other views stand where the head was when they opened, so a step ahead mustn't bring them to the
    // front.
    constexpr float Nearer = 0.5f;
    Zuzi::QEL::UI::headset::StandInWorld(*screen.GetComponent<engine::ui::Canvas>());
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
    if (App::IsVR()) PlaceBeforeHead();
    if (!window) return;
    if (m_currentWindow == window) {
        // Another one may have hidden it without taking its place.
        if (!window->Owner().Active()) Show(*window);
        return;
    }
    std::erase(m_over, Window(window));
    if (m_currentWindow) m_currentWindow->Owner().SetActive(false);
    if (std::ranges::find(Windows(), Window(window)) == m_Windows.end()) m_Windows.emplace_back(window);
    m_currentWindow = window;
    Show(*window);
}

void VaskUI::Open(engine::Transform* window, bool isHideShowingUI) {
    if (!window) return;
    if (App::IsVR()) PlaceBeforeHead();
    std::erase(m_over, Window(window));
    if (!isHideShowingUI)
        m_over.emplace_back(window);
    else if (m_currentWindow)
        m_currentWindow->Owner().SetActive(false);
    Show(*window);
}

void VaskUI::Show(engine::Transform& window) {
    const engine::Ref<engine::SceneObject> object = &window.Owner();
    object->SetActive(true);
    object->SetParent(&_root->Owner(), false);
    object->SetSiblingIndex(SIZE_MAX);
    for (const Window& over : Over()) over->Owner().SetSiblingIndex(SIZE_MAX);
}

void VaskUI::OnFrame() {
    const auto head = App::IsVR() ? Player::Instance()->hmdTransform() : nullptr;
    if (!head) return;
    // The nearer they are, the smaller.
    const float scale = VRTrans->LocalScale().x;
    const engine::Vector3 goal = Zuzi::QEL::UI::headset::PointBefore(*head, UI_FAR * scale);
    // The views of a space come along when it's time for them, and would cover what stays behind.
    const auto views = Zuzi::QEL::UI::UIManager::Existing();
    const engine::Vector3 place = views ? views->Transform().Position() : engine::Vector3();
    const bool moved = std::exchange(m_views, place) != place;
    // Whoever steps up to a window would see but a part of it.
    constexpr float Nearest = 0.75f;
    const bool near = engine::Distance(VRTrans->Position(), head->Position()) < UI_FAR * scale * Nearest;
    if (moved || near || engine::Distance(VRTrans->Position(), goal) > DISTANCE * scale) PlaceBeforeHead();
}

void VaskUI::PlaceBeforeHead() {
    const auto head = Player::Instance()->hmdTransform();
    if (!head) return;
    Zuzi::QEL::UI::headset::PlaceBefore(*VRTrans, *head, UI_FAR);
    // Whoever has stepped up to a view would have a question about it behind it. So that comes as near, and
    // looks as large as ever.
    float distance = UI_FAR;
    if (const auto views = Zuzi::QEL::UI::UIManager::Existing()) {
        const engine::Vector3 place = views->Transform().Position();
        if (engine::Distance(place, VRTrans->Position()) < DISTANCE)
            distance = std::min(distance, Dot(place - head->Position(), VRTrans->Forward()));
    }
    VRTrans->SetPosition(Zuzi::QEL::UI::headset::PointBefore(*head, distance));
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
    // Whoever is in front stays there.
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
    return std::ranges::any_of(Over(), [](const Window& over) { return over->Owner().Active(); });
}

std::vector<VaskUI::Window>& VaskUI::Over() {
    std::erase_if(m_over, [this](const Window& over) { return !over || over->Parent() != _root.Get(); });
    return m_over;
}

std::vector<VaskUI::Window>& VaskUI::Windows() {
    std::erase_if(m_Windows, [](const Window& window) { return !window; });
    return m_Windows;
}

}  // namespace Telvo::Vask::Internal::UI
