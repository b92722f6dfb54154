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

namespace {

/// Returns the object of a layer; null if the scene has no such layer.
SceneObject* LayerObject(const engine::Ref<engine::Transform>& layer) {
    return layer ? &layer->Owner() : nullptr;
}

/// Creates the view with this path from its template. Returns null if the template has no BaseUI, or if the
/// view has destroyed itself while it was being created.
engine::Maybe<BaseUI> CreateView(const std::string& path, const engine::Template& source) {
    SceneObject* object = engine::Instantiate(source.Root());
    const engine::Ref<BaseUI> view = object->GetComponent<BaseUI>();
    if (!view) {
        engine::LogError("The template {0} has no BaseUI component, so it can't be opened", path);
        object->Destroy();
    }
    return view.Get();
}

}  // namespace

void UIManager::OnCreated() {
    _windowManager = WindowManager(windowTrans.Get());
    _panelManager = PanelManager(panelTrans.Get());
    _suspensionManager = SuspensionManagr(suspensionTrans.Get());

    // Create the manager of the name tags above heads.
    if (headPrefab) {
        m_headTop = engine::Instantiate(headPrefab->Root());
        m_headTop->SurviveSceneLoads();
    }

    if (App::IsVR()) headset::MakeKeyboard();

    const auto canvas = mCanvas();
    if (!canvas) return;
    if (App::IsVR()) headset::MakeWorldCanvas(*canvas);
    // Despite its name, `canvasW` is only half of the width. MakeWorldCanvas() changes the width, so read it
    // afterwards.
    canvasW = canvas->Rectangle().Size().x / 2;
}

engine::Maybe<engine::ui::Canvas> UIManager::mCanvas() const { return GetComponent<engine::ui::Canvas>(); }

engine::Maybe<HeadTopManager> UIManager::HeadTop() const {
    return m_headTop ? m_headTop->GetComponentBelow<HeadTopManager>(/*withInactive=*/true) : nullptr;
}

// --- Opening and closing

void UIManager::Open(BaseUI& ui) {
    // OnOpenUI isn't raised for toasts, although OnCloseUI is.
    if (ui.uiMode != UIMode::Tips) OnOpenUI.Raise(ui);

    // From now on, MoveUI() follows the user's head in the way that this view wants.
    m_followMode = ui.VRUiLocationType;
    PlaceBeforeOpening();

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
        case UIMode::Suspension:  // a floating view
            _suspensionManager.OpenSuspention(&ui);
            break;
        case UIMode::Background:
            ViewStack::Show(ui, bgTrans);
            break;
        case UIMode::Interactive:
            ViewStack::Show(ui, interactiveTrans);
            break;
        default:  // a toast
            ViewStack::Show(ui, tipsTrans);
    }
}

/// In a headset, moves the layers of the UI in front of the user before a view opens.
void UIManager::PlaceBeforeOpening() {
    const engine::Transform* head = Head();
    if (!head) return;

    // Windows and panels that are already open stay where they are.
    const bool isNothingOpen = _windowManager.WindowCount() == 0 && _panelManager.PanelCount() == 0;
    if (isNothingOpen) {
        const Vector3 middle = headset::PlaceInFrontOf(Transform(), *head, UI_FAR);
        headset::PlaceKeyboard(*head, UI_FAR);
        OnOpenVrUI.Raise(middle);
    }

    // Always move the toasts in front of the user, who may have walked up to the open windows. A toast in its
    // usual place below the windows would then be out of view.
    if (tipsTrans) headset::PlaceToasts(*tipsTrans, *head, UI_FAR);
}

void UIManager::Open(SceneObject* go) {
    if (!go) return;
    if (const auto ui = go->GetComponent<BaseUI>()) Open(*ui);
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
            // If this panel was opened last, BackPanel() also opens the previous one again.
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

/// Opens the view with this path, and loads it first if `cache` doesn't have it. `cache` is `m_panels` or
/// `m_windows`. `path` is relative to the platform's folder, unless `absolutePath` is true.
void UIManager::OpenByPath(Cache& cache, const std::string& path, const ViewCallback& callback,
                           bool absolutePath) {
    if (const auto view = cache.Find(path)) {
        Open(*view);
        callback(view);
        return;
    }

    Cache::Entry& entry = cache.entries[path];
    // While the view is loading, ignore further requests, and don't call their callbacks. The view opens as
    // soon as it has loaded.
    const bool isLoading = entry.request != 0;
    if (isLoading) return;

    // Number the requests. OpenLoaded() checks whether the view still waits for the request with this number.
    ++m_requests;
    const uint32_t request = m_requests;
    entry.request = request;
    const auto onLoaded = [=, this, &cache](const engine::Asset<engine::Template>& source) {
        OpenLoaded(cache, path, request, source, callback);
    };
    const std::string catalogKey = absolutePath ? path : Protocol::UIManager::GetAssetsPath(path);
    LoadTemplate(catalogKey, {this, onLoaded});
}

/// Opens a view whose template has been loaded for the `request` with this number. `source` is null if
/// loading has failed.
void UIManager::OpenLoaded(Cache& cache, const std::string& path, uint32_t request,
                           const engine::Asset<engine::Template>& source, const ViewCallback& callback) {
    // While the template was loading, the view may have been closed, and even requested again.
    const auto entry = cache.entries.find(path);
    const bool isStillWanted = entry != cache.entries.end() && entry->second.request == request;
    if (!isStillWanted) return callback(nullptr);

    // End the request first. If the view can't be created, the next request for this path loads it again.
    cache.entries.erase(entry);
    const engine::Ref<BaseUI> view = source ? CreateView(path, *source).Get() : nullptr;
    if (view) {
        cache.entries[path] = {.view = view};
        Open(*view);
    }
    callback(view.Get());
}

void UIManager::OpenPanel(const std::string& path, SceneObject& go) {
    if (const auto view = m_panels.Find(path)) {
        Open(*view);
        return;
    }
    m_panels.entries[path] = {.view = go.GetComponent<BaseUI>().Get()};
    Open(&go);
}

void UIManager::ClosePanelAndDestroy(const std::string& path) { CloseAndDestroy(m_panels, path); }

void UIManager::CloseWindowAndDestroy(const std::string& path) { CloseAndDestroy(m_windows, path); }

void UIManager::CloseAndDestroy(Cache& cache, const std::string& path) {
    const engine::Ref<BaseUI> view = cache.Find(path);
    cache.entries.erase(path);
    if (view) Close(*view);
    // A handler of that call may have destroyed the view already.
    if (view) view->Owner().Destroy();
}

void UIManager::CloseAllPanelDestroy(const Names& names) { CloseAllDestroy(m_panels, names); }

void UIManager::CloseAllWindowDestroy(const Names& names) { CloseAllDestroy(m_windows, names); }

/// Closes and destroys the views whose objects have one of these names. If there are no names, closes all
/// views, including those that are still loading.
void UIManager::CloseAllDestroy(Cache& cache, const Names& names) {
    const bool closesAll = names.empty();
    for (const std::string& path : cache.Paths()) {
        const auto view = cache.Find(path);
        const bool isNamed = view && std::ranges::count(names, view->Owner().Name()) > 0;
        if (closesAll || isNamed) CloseAndDestroy(cache, path);
    }
}

// --- Several views at once

void UIManager::CloseAllUI() {
    _windowManager.CloseAll();
    _panelManager.CloseAll();
    _suspensionManager.CloseAll();
}

void UIManager::HideOrShowAllUI(bool hide, const Names& names) {
    for (const auto& layer : {panelTrans, suspensionTrans, bgTrans, interactiveTrans}) {
        if (layer) layer->Owner().SetActive(!hide);
    }
    // Showing the layers doesn't open the closed windows again.
    if (!hide) return;

    // The layer of the windows stays visible, since the windows in `names` stay open. Close the others one by
    // one.
    for (const std::string& path : m_windows.Paths()) {
        const bool staysOpen = std::ranges::count(names, path) > 0;
        if (!staysOpen) _windowManager.HideWindow(m_windows.Find(path));
    }
}

/// Returns the layer of the view with this path. Null if there is no such view, or if it's a toast: the layer
/// of the toasts is never hidden.
SceneObject* UIManager::LayerOf(const std::string& path) const {
    // OpenWindow() also opens views of other kinds, so the view's mode decides.
    if (const auto window = m_windows.Find(path)) {
        switch (window->uiMode) {
            case UIMode::Panel:
                return LayerObject(panelTrans);
            case UIMode::Window:
                return LayerObject(windowTrans);
            case UIMode::Suspension:
                return LayerObject(suspensionTrans);
            case UIMode::Background:
                return LayerObject(bgTrans);
            case UIMode::Interactive:
                return LayerObject(interactiveTrans);
            default:
                // Toasts have no layer that can be hidden, but there may be a panel with the same path.
                break;
        }
    }
    // Whatever was opened with OpenPanel() counts as a panel.
    return m_panels.Find(path) ? LayerObject(panelTrans) : nullptr;
}

void UIManager::HideOrShowOtherLayerExceptThisUI(bool hide, const std::string& openPath) {
    const SceneObject* ownLayer = LayerOf(openPath);
    // The layers of the windows and toasts are never hidden, so they aren't in this list.
    for (const auto& layer : {panelTrans, suspensionTrans, bgTrans, interactiveTrans}) {
        if (layer && &layer->Owner() != ownLayer) layer->Owner().SetActive(!hide);
    }
    // The view's own layer stays visible, so hide the other views in it one by one. They stay hidden until
    // they're opened again.
    if (hide && ownLayer) HideOthersInLayer(*ownLayer, openPath);
}

/// Hides the windows or panels in this layer that were opened by path, except those whose path is a part of
/// `openPath`.
void UIManager::HideOthersInLayer(const SceneObject& layer, const std::string& openPath) {
    const auto staysOpen = [&](const std::string& path) { return openPath.find(path) != std::string::npos; };
    if (&layer == LayerObject(windowTrans)) {
        for (const std::string& path : m_windows.Paths()) {
            if (!staysOpen(path)) _windowManager.HideWindow(m_windows.Find(path));
        }
    }
    if (&layer == LayerObject(panelTrans)) {
        for (const std::string& path : m_panels.Paths()) {
            if (!staysOpen(path)) _panelManager.HidePanel(m_panels.Find(path));
        }
    }
}

// --- In a headset

/// Returns the transform of the user's head. Null if the user has no headset.
engine::Transform* UIManager::Head() {
    if (!App::IsVR()) return nullptr;
    // `m_head` is null before the first call, and after the object of the head has been destroyed.
    if (m_head) return m_head.Get();

    // `GetHmdTrans` is an optional function that replaces the player's head by another one.
    if (GetHmdTrans)
        m_head = GetHmdTrans();
    else
        m_head = APPFramework::InputSDK::Player::Instance()->hmdTransform().Get();
    return m_head.Get();
}

void UIManager::OnFrame() {
    if (!m_followsHead || !App::IsVR()) return;

    // Check the position of the UI only once every `uiFollowTime` seconds.
    m_sinceLastCheck += engine::FrameTime();
    if (m_sinceLastCheck < uiFollowTime) return;
    m_sinceLastCheck = 0;
    MoveUI();
}

void UIManager::StopMoveUI() {
    m_followsHead = false;
    // If the UI is too far away from the user now, bring it back one last time.
    MoveUI();
}

/// Moves the UI in front of the user if it's too far away from there.
void UIManager::MoveUI() {
    const engine::Transform* head = Head();
    const bool staysInPlace = m_followMode == VRUILocationType::Location6Dof;
    if (!head || staysInPlace) return;

    const Vector3 eyes = head->Position(), forward = head->Forward();
    const Vector3 inFront = eyes + forward * UI_FAR;
    const bool staysAtEyeHeight = m_followMode == VRUILocationType::Location2Dof;
    const Vector3 goal = staysAtEyeHeight ? Vector3{inFront.x, eyes.y, inFront.z} : inFront;
    const bool isNearEnough = (Transform().Position() - goal).Length() < DISTANCE;
    if (isNearEnough) return;

    // Turn the UI towards the user while it's exactly where they look. That way, it's tilted if they look up
    // or down, and stays tilted at eye height. The UI faces the user if it looks at a point behind itself.
    const Vector3 behindUI = eyes + forward * (2 * UI_FAR);
    Transform().SetPosition(inFront);
    Transform().LookAt(behindUI);
    Transform().SetPosition(goal);

    headset::PlaceKeyboard(*head, UI_FAR);
    if (tipsTrans) headset::PlaceToasts(*tipsTrans, *head, UI_FAR);
}

bool UIManager::OnUIEventListener(const std::string& EventType, SceneObject&) {
    if (EventType == "Window") OnWiondowClick.Raise();
    if (EventType == "Blank") OnBlankClick.Raise();
    // The event ends here: listeners above this object don't get it.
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
