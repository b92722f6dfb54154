#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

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

    /// Opens the loading screen. See OpenExtra_SceneSwitch for the parameters; `startsNearlyFull` is
    /// `setProcess` there. If the screen is already open, starts it again only if `forceNew` is true or if it
    /// was about to close. Returns whether the screen is new or has started again.
    bool OpenLoadingPanel(bool startsNearlyFull, bool forceNew);
    /// Closes the screen when all queued states have been shown, or at once if `force` is true.
    void CloseLoadingPanel(bool force = false);
    /// Adds `state` to the queue of progress states. `resetsProgress`: whether the state BeginLoad sets the
    /// progress back to 0.
    void OnCoreEvent_SceneLoading(const MetaCore::Message::SceneLoading& state, bool resetsProgress);

    void SetSpaceId(uint64_t id) { spaceId = id; }
    /// Shows the picture of the space `id` instead of the loading screen's texts. Does nothing if the space
    /// has no picture, as is the case for most spaces.
    void SetBGImage(uint64_t id);
    /// Shows `progress` as that of a download or as that of loading, depending on `type`. The bar moves there
    /// slowly or, with `atOnce`, jumps.
    void ChangeLoadingProgress(float progress, LoadingProType type, bool atOnce = false);
    /// Fills the progress bar at the end of a download. After that, if `autoChangeToLoading` is true, shows
    /// the panel's loading look, with an empty bar.
    engine::Task<> EndDownloading(bool autoChangeToLoading);
    /// Moves the progress bar near its end or, if the screen is about to `close`, to its end.
    engine::Task<> EndLoading(float durationSec, bool close);
    /// Calls `onLerp` once per frame for `time` seconds, with values that go from `from` to `end`. If
    /// animations are turned off (see BanLerp()), calls it only once, with `end`.
    static engine::Task<> Lerp(float from, float end, float time, std::function<void(float)> onLerp);
    /// Stops showing progress states. States that are already queued wait until the next one is added.
    void StopDealLoadMsgs() { m_showStatesTask.Stop(); }
    /// Marks the loading screen as closed without destroying it, and makes voices audible again.
    void ClearloadingProgress();
    void KeepTop() {}

    bool IsLoading = false;
    float CurShowProgress() const;
    /// Returns the only layer that a headset's cameras draw during loading.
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
    /// The pictures for a kind of space: their number, and a text for each.
    struct Pictures {
        int count = 0;
        std::vector<std::string> texts;
    };
    /// An entry of `m_stateQueue`: a progress state or, if `state` is empty, an action.
    struct Entry {
        std::optional<State> state;
        std::function<void()> action;
    };

    static std::shared_ptr<Adaptor::ILoadingServiceAdaptor> Adaptor();
    bool ReopenLoadingPanel(bool startsNearlyFull, bool forceNew);
    void RefreshLoadingPanel(bool startsNearlyFull);
    void ShowDestination();
    engine::Task<> WaitForSpaceName();
    void SetSpaceName(const std::string& name);
    static std::optional<Pictures> FindPictures(const std::string& spaceKind);

    // --- Sound, movement and the view of the world (SuspendSession.cpp)

    void SuspendSession();
    void RestoreSession();
    void ChangeSetting(bool forLoading);
    void HideWorld();
    void ShowWorld();
    void ToggleGlobalVolume(bool audible);
    engine::Task<> LerpGlobalVolme(float end);
    void ToggleGlobalVolume_cinevo(bool audible);

    // --- Progress states, and closing

    void Queue(Entry entry, bool resetsProgress);
    engine::Task<> DealLoadStates(bool resetsProgress);
    engine::Task<> ShowState(State state, bool resetsProgress);
    engine::Task<> ShowLoadProgress(float progress);
    engine::Task<> CoCloseLoadingPanel(bool animated);
    void DestroyPanel();
    bool IsClosing() const;

    void OnCoreEvent(const std::shared_ptr<CoreEvent>& event);
    void OnSimulateLoadSceneBegin(const LoadingMessages::SimulatedLoad& load);
    engine::Task<> SimulateLoad(float duration);
    void OnAskForDealDownloadFail(const LoadingMessages::DownloadFailure& failure);
    static engine::Task<> CoDealDownloadFail(LoadingMessages::DownloadFailure failure,
                                             std::function<bool()> checkBreak);
    void Clean();

    /// The loading screen; null if it's closed.
    engine::Ref<LoadingPanel> m_panel;
    uint64_t spaceId = 0;
    /// Whether the user has entered a world or a space since the loading screen last closed.
    bool m_hasEnteredSpace = false;
    /// The progress states that haven't been shown yet, and requests to close the screen.
    std::deque<Entry> m_stateQueue;
    engine::TaskHandle m_spaceNameTask, m_showStatesTask, m_closeTask, m_simulationTask, m_volumeFade;

    // Whether sounds and videos are audible, and the volumes to restore when they become audible again.
    bool m_areSoundsAudible = true, m_areVideosAudible = true;
    float m_soundVolume = 0, m_videoVolume = 1;

    // The next three fields store what has to be restored after loading in a headset. `m_cameraMasks`: the
    // cameras' culling masks. `m_layers`: the objects' layers. `m_siblingIndex`: the index of the UI's root
    // among its siblings.
    std::map<engine::Ref<engine::Camera>, uint32_t> m_cameraMasks;
    std::map<engine::Ref<engine::SceneObject>, int> m_layers;
    size_t m_siblingIndex = 0;
    /// Whether the hands of a headset's user are visible in front of the loading screen.
    bool m_showsHands = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
