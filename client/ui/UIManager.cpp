#include "client/ui/UIManager.h"

#include <algorithm>

#include "client/framework/App.h"
#include "client/player/rig/Player.h"
#include "client/ui/Headset.h"
#include "client/ui/IBraceletUI.h"
#include "client/ui/Templates.h"
#include "client/ui/tags/HeadTopManager.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"

namespace Telvo::Zuzi::QEL::UI {

using APPFramework::Utility::App;
using engine::SceneObject;
using engine::Vector3;
using Protocol::UIMode;
using Protocol::VRUILocationType;

void UIManager::OnCreated() {
    _windowManager = WindowManager(windowTrans.Get());
    _panelManager = PanelManager(panelTrans.Get());
    _suspensionManager = SuspensionManagr(suspensionTrans.Get());
    if (headPrefab) {
        m_headTop = engine::Instantiate(headPrefab->Root());
        m_headTop->SurviveSceneLoads();
    }
    if (App::IsVR()) headset::MakeKeyboard();
    const auto canvas = mCanvas();
    if (!canvas) return;
    if (App::IsVR()) headset::MakeWorldCanvas(*canvas);
    canvasW = canvas->Rectangle().Size().x / 2;
}

engine::Maybe<engine::ui::Canvas> UIManager::mCanvas() const { return GetComponent<engine::ui::Canvas>(); }

engine::Maybe<HeadTopManager> UIManager::HeadTop() const {
    return m_headTop ? m_headTop->GetComponentBelow<HeadTopManager>(true) : nullptr;
}

// --- Opening and closing

void UIManager::Open(BaseUI& ui) {
    if (ui.uiMode != UIMode::Tips) OnOpenUI.Raise(ui);
    m_VRUILocationType = ui.VRUiLocationType;
    if (const engine::Transform* head = App::IsVR() ? Head() : nullptr) {
        if (_windowManager.WindowCount() == 0 && _panelManager.PanelCount() == 0) {
            const Vector3 middle = headset::PlaceInFrontOf(Transform(), *head, UI_FAR);
            headset::PlaceKeyboard(*head, UI_FAR);
            OnOpenVrUI.Raise(middle);
        }
        // Always move the toasts in front of the user. Windows that are already open stay where they are, and
        // the user may have walked up to them. A toast in its usual place below the windows would then be out
        // of view.
        if (tipsTrans) headset::BringForward(*tipsTrans, *head, UI_FAR);
    }
    switch (ui.uiMode) {
        case UIMode::Panel:
            if (!ui.isSocketPanel)
                _panelManager.OpenPanel(&ui);
            else if (_braceletUI)
                _braceletUI->ShowSocketUI(ui);
            else
                engine::LogWarning("{0} belongs to the wrist menu, which doesn't exist", ui.Owner().Name());
            break;
        case UIMode::Window:
            _windowManager.OpenWindow(&ui);
            break;
        case UIMode::Suspension:
            _suspensionManager.OpenSuspention(&ui);
            break;
        case UIMode::Background:
            ViewStack::Show(ui, bgTrans);
            break;
        case UIMode::Interactive:
            ViewStack::Show(ui, interactiveTrans);
            break;
        default:
            ViewStack::Show(ui, tipsTrans);
    }
}

void UIManager::Open(SceneObject* go) {
    if (const auto ui = go ? go->GetComponent<BaseUI>() : nullptr) Open(*ui);
}

void UIManager::Open(engine::Transform* trans) {
    if (trans) Open(&trans->Owner());
}

void UIManager::Close(BaseUI& ui) {
    OnCloseUI.Raise(ui);
    switch (ui.uiMode) {
        case UIMode::Suspension:
            _suspensionManager.Hide(&ui);
            break;
        case UIMode::Window:
            _windowManager.HideWindow(&ui);
            break;
        case UIMode::Panel:
            if (!ui.isSocketPanel)
                _panelManager.BackPanel(&ui);
            else if (_braceletUI)
                _braceletUI->BackSocketUI();
            else
                engine::LogWarning("{0} belongs to the wrist menu, which doesn't exist", ui.Owner().Name());
            break;
        default:
            ViewStack::Hide(ui);
    }
}

void UIManager::Close(SceneObject* go) {
    if (!go)
        engine::LogError("@UICanvas Close , go is null!");
    else if (const auto ui = go->GetComponent<BaseUI>())
        Close(*ui);
}

void UIManager::Close(engine::Transform* trans) {
    if (trans) Close(&trans->Owner());
}

// --- Views by path

engine::Maybe<BaseUI> UIManager::Cache::Find(const std::string& path) const {
    const auto found = entries.find(path);
    return found == entries.end() ? nullptr : found->second.view.Get();
}

std::vector<std::string> UIManager::Cache::Paths() const {
    std::vector<std::string> paths;
    for (const auto& [path, entry] : entries) paths.push_back(path);
    return paths;
}

bool UIManager::Cache::IsLoading() const {
    return std::ranges::any_of(entries, [](const auto& entry) { return entry.second.request != 0; });
}

void UIManager::OpenPanel(const std::string& path, const ViewCallback& callback, bool absolutePath) {
    OpenByPath(m_panels, path, callback, absolutePath);
}

void UIManager::OpenWindow(const std::string& path, const ViewCallback& callback, bool absolutePath) {
    OpenByPath(m_windows, path, callback, absolutePath);
}

void UIManager::OpenByPath(Cache& cache, const std::string& path, const ViewCallback& callback,
                           bool absolutePath) {
    if (const auto view = cache.Find(path)) {
        Open(*view);
        callback(view);
        return;
    }
    Cache::Entry& entry = cache.entries[path];
    if (entry.request != 0) return;
    const uint32_t request = entry.request = ++m_requests;
    const auto made = [this, &cache, path, callback, request](const engine::Asset<engine::Template>& source) {
        const auto asked = cache.entries.find(path);
        if (asked == cache.entries.end() || asked->second.request != request) return callback(nullptr);
        cache.entries.erase(asked);
        if (!source) return callback(nullptr);
        SceneObject* object = engine::Instantiate(source->Root());
        const engine::Ref<BaseUI> view = object->GetComponent<BaseUI>();
        if (!view) {
            engine::LogError("The template {0} has no BaseUI component, so it can't be opened", path);
            object->Destroy();
            return callback(nullptr);
        }
        cache.entries[path] = {view};
        Open(*view);
        callback(view.Get());
    };
    LoadTemplate(absolutePath ? path : Protocol::UIManager::GetAssetsPath(path), {this, made});
}

void UIManager::OpenPanel(const std::string& path, SceneObject& go) {
    if (const auto view = m_panels.Find(path)) return Open(*view);
    m_panels.entries[path] = {go.GetComponent<BaseUI>().Get()};
    Open(&go);
}

void UIManager::ClosePanelAndDestroy(const std::string& path) { CloseAndDestroy(m_panels, path); }

void UIManager::CloseWindowAndDestroy(const std::string& path) { CloseAndDestroy(m_windows, path); }

void UIManager::CloseAndDestroy(Cache& cache, const std::string& path) {
    const engine::Ref<BaseUI> view = cache.Find(path);
    cache.entries.erase(path);
    if (view) Close(*view);
    if (view) view->Owner().Destroy();
}

void UIManager::CloseAllPanelDestroy(const Names& names) { CloseAllDestroy(m_panels, names); }

void UIManager::CloseAllWindowDestroy(const Names& names) { CloseAllDestroy(m_windows, names); }

void UIManager::CloseAllDestroy(Cache& cache, const Names& names) {
    for (const std::string& path : cache.Paths()) {
        const auto view = cache.Find(path);
        if (names.empty() || (view && std::ranges::count(names, view->Owner().Name()) > 0))
            CloseAndDestroy(cache, path);
    }
}

// --- Several views at once

void UIManager::CloseAllUI() {
    _windowManager.CloseAll();
    _panelManager.CloseAll();
    _suspensionManager.CloseAll();
}

void UIManager::HideOrShowAllUI(bool bhide, const Names& names) {
    for (const auto& layer : {panelTrans, suspensionTrans, bgTrans, interactiveTrans}) {
        if (layer) layer->Owner().SetActive(!bhide);
    }
    if (!bhide) return;
    for (const std::string& path : m_windows.Paths()) {
        if (std::ranges::count(names, path) == 0) _windowManager.HideWindow(m_windows.Find(path));
    }
}

SceneObject* UIManager::LayerOf(const std::string& path) const {
    const auto object = [](const engine::Ref<engine::Transform>& layer) {
        return layer ? &layer->Owner() : nullptr;
    };
    if (const auto window = m_windows.Find(path)) {
        switch (window->uiMode) {
            case UIMode::Panel:
                return object(panelTrans);
            case UIMode::Window:
                return object(windowTrans);
            case UIMode::Suspension:
                return object(suspensionTrans);
            case UIMode::Background:
                return object(bgTrans);
            case UIMode::Interactive:
                return object(interactiveTrans);
            default:
                break;
        }
    }
    return m_panels.Find(path) ? object(panelTrans) : nullptr;
}

void UIManager::HideOrShowOtherLayerExceptThisUI(bool ishide, const std::string& name) {
    const SceneObject* stays = LayerOf(name);
    for (const auto& layer : {panelTrans, suspensionTrans, bgTrans, interactiveTrans}) {
        if (layer && &layer->Owner() != stays) layer->Owner().SetActive(!ishide);
    }
    if (!ishide || !stays) return;
    const auto others = [&](const Cache& cache, const auto& hide) {
        for (const std::string& path : cache.Paths()) {
            if (name.find(path) == std::string::npos) hide(cache.Find(path));
        }
    };
    if (windowTrans && stays == &windowTrans->Owner())
        others(m_windows, [this](BaseUI* view) { _windowManager.HideWindow(view); });
    if (panelTrans && stays == &panelTrans->Owner())
        others(m_panels, [this](BaseUI* view) { _panelManager.HidePanel(view); });
}

// --- In a headset

engine::Transform* UIManager::Head() {
    if (!hmdTrans) {
        hmdTrans =
            GetHmdTrans ? GetHmdTrans() : APPFramework::InputSDK::Player::Instance()->hmdTransform().Get();
    }
    return hmdTrans.Get();
}

void UIManager::OnFrame() {
    if (!isMove || !App::IsVR()) return;
    passTime += engine::FrameTime();
    if (passTime < uiFollowTime) return;
    passTime = 0;
    MoveUI();
}

void UIManager::StopMoveUI() {
    isMove = false;
    MoveUI();
}

void UIManager::MoveUI() {
    const engine::Transform* head = App::IsVR() ? Head() : nullptr;
    if (!head || m_VRUILocationType == VRUILocationType::Location6Dof) return;
    const Vector3 eyes = head->Position(), forward = head->Forward();
    const Vector3 wanted = eyes + forward * UI_FAR;
    const bool upright = m_VRUILocationType == VRUILocationType::Location2Dof;
    const Vector3 goal = upright ? Vector3{wanted.x, eyes.y, wanted.z} : wanted;
    if ((Transform().Position() - goal).Length() < DISTANCE) return;
    Transform().SetPosition(wanted);
    Transform().LookAt(eyes + forward * (2 * UI_FAR));
    Transform().SetPosition(goal);
    headset::PlaceKeyboard(*head, UI_FAR);
    if (tipsTrans) headset::BringForward(*tipsTrans, *head, UI_FAR);
}

bool UIManager::OnUIEventListener(const std::string& EventType, SceneObject&) {
    if (EventType == "Window") OnWiondowClick.Raise();
    if (EventType == "Blank") OnBlankClick.Raise();
    return false;
}

}  // namespace Telvo::Zuzi::QEL::UI

namespace Telvo::Zuzi::QEL::UI::Protocol {

using APPFramework::Utility::App;

void UIManager::Open(engine::SceneObject* go) { UI::UIManager::Instance()->Open(go); }
void UIManager::Open(BaseUI& ui) { UI::UIManager::Instance()->Open(ui); }
void UIManager::Close(engine::SceneObject* go) { UI::UIManager::Instance()->Close(go); }
void UIManager::Close(BaseUI& ui) { UI::UIManager::Instance()->Close(ui); }

std::string UIManager::GetAssetsPath(const std::string& name) {
    switch (App::Platform()) {
        case App::ANDROID:
        case App::IOS:
            return "mobile/" + name;
        case App::WINDOWS:
        case App::OSX:
            return "pc/" + name;
        case App::VR:
            return "vr/" + name;
        default:
            return "";
    }
}

}  // namespace Telvo::Zuzi::QEL::UI::Protocol
