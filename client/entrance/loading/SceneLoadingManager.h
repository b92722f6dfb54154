#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "client/core/Message.h"
#include "client/core/MessageNames.h"
#include "client/entrance/loading/ILoadingServiceAdaptor.h"
#include "client/framework/Singleton.h"
#include "engine/scene/Task.h"

namespace engine {
class Camera;
}

namespace Telvo::Zuzi::QEL::Loading {

/// Topics on the message bus about the loading screen of a scene switch.
struct LoadingMessages {
    using Type = MetaCore::Message::Type;
    /// The error message, and a callback that gets true if the user wants to try again.
    using DownloadFailure = std::pair<std::string, std::function<void(bool)>>;
    /// The scene to load, and the duration of the simulated loading in seconds.
    using SimulatedLoad = std::pair<std::shared_ptr<MetaCore::Message::LoadScene>, float>;

    static constexpr engine::Topic<SimulatedLoad> SimulateLoadSceneBegin{Type::SimulateLoadSceneBegin};
    static constexpr engine::Topic<> SimulateLoadSceneEnd{Type::SimulateLoadSceneEnd};
    static constexpr engine::Topic<DownloadFailure> AskForDealDownloadFailBegin{
        Type::AskForDealDownloadFailBegin};
    /// The response to AskForDealDownloadFailBegin. Its payload is a task that asks the user to try again,
    /// and ends when the user does. The sender of AskForDealDownloadFailBegin gets this response before its
    /// Post() returns, and has to start the task.
    static constexpr engine::Topic<std::shared_ptr<engine::Task<>>> AskForDealDownloadFailEnd{
        Type::AskForDealDownloadFailEnd};
    static constexpr engine::Topic<> CloseLoadingPanel{Type::CloseLoadingPanel};
    static constexpr const char* Restart = "LogicMsg_Restart";
    /// Posted when the loading screen has closed. The payload is true if the user has entered a world or a
    /// space since the loading screen last closed.
    static constexpr engine::Topic<bool> OnLoadingPanelEnd{"OnLoadingPanelEnd"};
};

/// Controls the loading screen of a scene switch. Use it through ILoadingService. While the screen is open,
/// the user hears nothing and can't walk or fall. In a headset, nothing else is visible.
///
/// Progress states wait in a queue, and so does the request to close the screen. The animation of each state
/// has to end before the next state is shown, so many small steps take a long time.
class SceneLoadingManager : public VR::SingletonDontDestroy<SceneLoadingManager> {
public:
    /// The progress bar stops at these values: at `MaxDownloadingProgress` until the download has ended, at
    /// `MaxLoadingProgress` until the scene has loaded, and at `MaxPreCloseLoadingPanelProgress` until the
    /// screen closes.
    static constexpr float MaxDownloadingProgress = 0.99f, MaxLoadingProgress = 0.9f,
                           MaxPreCloseLoadingPanelProgress = 0.95f;

    enum class LoadingProType { None, UpdateDownloadProcess, UpdateLoadingProcess };

    /// Opens the loading screen. See OpenExtra_SceneSwitch for the parameters. If the screen is already open,
    /// starts it again only if `forceNew` is true or if it was about to close. Returns whether the screen is
    /// new or has started again.
    bool OpenLoadingPanel(bool setProcess, bool forceNew);
    /// Closes the screen when all queued states have been shown, or at once if `force` is true.
    void CloseLoadingPanel(bool force = false);
    /// Adds `state` to the queue of progress states. `isOpenLoadingByThis`: whether the state BeginLoad sets
    /// the progress back to 0.
    void OnCoreEvent_SceneLoading(const MetaCore::Message::SceneLoading& state, bool isOpenLoadingByThis);

    void SetSpaceId(uint64_t id) { spaceId = id; }
    /// Shows the picture of the space `id` instead of the loading screen's texts. Does nothing if the space
    /// has no picture, as is the case for most spaces.
    void SetBGImage(uint64_t id);
    void ChangeLoadingProgress(float progress, LoadingProType type, bool changeRenderProgress = false);
    engine::Task<> EndDownloading(bool autoChangeToLoading);
    engine::Task<> EndLoading(float durationSec, bool close);
    /// Calls `onLerp` once per frame for `time` seconds, with values that go from `from` to `end`. If
    /// animations are turned off (see BanLerp()), calls it only once, with `end`.
    static engine::Task<> Lerp(float from, float end, float time, std::function<void(float)> onLerp);
    /// Stops showing progress states. States that are already queued wait until the next one is added.
    void StopDealLoadMsgs() { dealLoadMsgs.Stop(); }
    /// Marks the loading screen as closed without destroying it, and makes voices audible again.
    void ClearloadingProgress();
    void KeepTop() {}

    bool IsLoading = false;
    float CurShowProgress() const;
    static int GetVrLoadingLayer();
    static bool BanLerp();
    static bool BanAutoClose();

    void OnCreated() override;
    /// In a headset, shows the user's hands in front of the loading screen while a dialog is open.
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(SceneLoadingManager, (VR::SingletonDontDestroy<SceneLoadingManager>), (), (), ())

private:
    using CoreEvent = MetaCore::Message::CoreEvent;
    using State = MetaCore::Message::SceneLoading;
    /// An entry of the queue `loadStates`: a progress state or, if `state` is empty, an action.
    struct Entry {
        std::optional<State> state;
        std::function<void()> action;
    };

    static std::shared_ptr<Adaptor::ILoadingServiceAdaptor> Adaptor();

    void RefreshLoadingPanel(bool setProcess);
    engine::Task<> WaitForSpaceName();
    void SetSpaceName(const std::string& name);
    void ChangeSetting(bool open);
    void HideWorld();
    void ShowWorld();
    void ToggleGlobalVolume(bool audible);
    engine::Task<> LerpGlobalVolme(float end);
    void ToggleGlobalVolume_cinevo(bool audible);

    void Queue(Entry entry, bool isOpenLoadingByThis);
    engine::Task<> DealLoadStates(bool isOpenLoadingByThis);
    engine::Task<> ShowState(State state, bool isOpenLoadingByThis);
    engine::Task<> CoCloseLoadingPanel(bool animated);
    bool IsClosing() const;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void OnSimulateLoadSceneBegin(const LoadingMessages::SimulatedLoad& load);
    engine::Task<> SimulateLoad(float duration);
    void OnAskForDealDownloadFail(const LoadingMessages::DownloadFailure& failure);
    static engine::Task<> CoDealDownloadFail(LoadingMessages::DownloadFailure data,
                                             std::function<bool()> checkBreak);
    void Clean();

    engine::Ref<LoadingPanel> loadingProgress;
    uint64_t spaceId = 0;
    bool enterWorldOrSpace = false;
    std::deque<Entry> loadStates;
    engine::TaskHandle delayShowSpaceNameTask, dealLoadMsgs, closeLoadingPanel, simulateLoadSceneBegin,
        lerpGlobalVolme;

    bool toggleGlobalVolume = true, toggleGlobalVolume_cinevo = true;
    float tempGlobalVolume = 0, tempGlobalVolume_cinevo = 1;

    // The next three fields store what has to be restored after loading in a headset. `cameradic`: the
    // cameras' culling masks. `m_layers`: the objects' layers. `nowSiblingIndex`: the index of the UI's root
    // among its siblings.
    std::map<engine::Ref<engine::Camera>, uint32_t> cameradic;
    std::map<engine::Ref<engine::SceneObject>, int> m_layers;
    size_t nowSiblingIndex = 0;
    bool m_showsHands = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
