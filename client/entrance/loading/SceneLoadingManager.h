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

/// Topics about the loading screen of a scene switch.
struct LoadingMessages {
    using Type = MetaCore::Message::Type;
    /// What went wrong, and who is told that the user wants to try again.
    using DownloadFailure = std::pair<std::string, std::function<void(bool)>>;
    /// Where to, and how many seconds it shall take.
    using SimulatedLoad = std::pair<std::shared_ptr<MetaCore::Message::LoadScene>, float>;

    static constexpr engine::Topic<SimulatedLoad> SimulateLoadSceneBegin{Type::SimulateLoadSceneBegin};
    static constexpr engine::Topic<> SimulateLoadSceneEnd{Type::SimulateLoadSceneEnd};
    static constexpr engine::Topic<DownloadFailure> AskForDealDownloadFailBegin{
        Type::AskForDealDownloadFailBegin};
    /// Answers the one above inside the post: a task that asks the user. Whoever asked for it runs it.
    static constexpr engine::Topic<std::shared_ptr<engine::Task<>>> AskForDealDownloadFailEnd{
        Type::AskForDealDownloadFailEnd};
    static constexpr engine::Topic<> CloseLoadingPanel{Type::CloseLoadingPanel};
    static constexpr const char* Restart = "LogicMsg_Restart";
    /// The screen is gone. True when a world or a space was entered meanwhile.
    static constexpr engine::Topic<bool> OnLoadingPanelEnd{"OnLoadingPanelEnd"};
};

/// The loading screen of a scene switch. While it is up the user hears nothing and can't walk or fall, and in
/// a headset sees nothing else.
///
/// Progress states and the wish to close wait in one queue and are shown one after the other, each with its
/// animation: a long row of small steps takes long. ILoadingService is the way in.
class SceneLoadingManager : public VR::SingletonDontDestroy<SceneLoadingManager> {
public:
    /// How far each phase gets before its end is told.
    static constexpr float MaxDownloadingProgress = 0.99f, MaxLoadingProgress = 0.9f,
                           MaxPreCloseLoadingPanelProgress = 0.95f;

    enum class LoadingProType { None, UpdateDownloadProcess, UpdateLoadingProcess };

    /// True when the screen is new or begins anew. One that is about to close begins anew too.
    bool OpenLoadingPanel(bool setProcess, bool forceNew);
    /// After all that waits; with `force` at once.
    void CloseLoadingPanel(bool force = false);
    /// `isOpenLoadingByThis`: the load may set the progress back to its beginning.
    void OnCoreEvent_SceneLoading(const MetaCore::Message::SceneLoading& state, bool isOpenLoadingByThis);

    void SetSpaceId(uint64_t id) { spaceId = id; }
    /// Some spaces have a picture of their own, which takes the place of the texts.
    void SetBGImage(uint64_t id);
    void ChangeLoadingProgress(float progress, LoadingProType type, bool changeRenderProgress = false);
    engine::Task<> EndDownloading(bool autoChangeToLoading);
    engine::Task<> EndLoading(float durationSec, bool close);
    /// Calls with a value each frame, for so many seconds.
    static engine::Task<> Lerp(float from, float end, float time, std::function<void(float)> onLerp);
    /// Ends what is being shown; the rest waits for the next state.
    void StopDealLoadMsgs() { dealLoadMsgs.Stop(); }
    /// The screen counts as gone, and voices are heard.
    void ClearloadingProgress();
    void KeepTop() {}

    bool IsLoading = false;
    float CurShowProgress() const;
    static int GetVrLoadingLayer();
    static bool BanLerp();
    static bool BanAutoClose();

    void OnCreated() override;
    /// Who wears a headset sees the hands on the loading screen while there is something to answer.
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(SceneLoadingManager, (VR::SingletonDontDestroy<SceneLoadingManager>), (), (), ())

private:
    using CoreEvent = MetaCore::Message::CoreEvent;
    using State = MetaCore::Message::SceneLoading;
    /// A state to show, or else something to do when its turn comes.
    struct Entry {
        std::optional<State> state;
        std::function<void()> action;
    };

    static std::shared_ptr<Adaptor::ILoadingServiceAdaptor> Adaptor();

    void RefreshLoadingPanel(bool setProcess);
    engine::Task<> WaitForSpaceName();
    void SetSpaceName(const std::string& name);
    void ChangeSetting(bool open);
    void ShowOnlyLoading();
    void ShowAll();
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

    // In a headset: what it was before.
    std::map<engine::Ref<engine::Camera>, uint32_t> cameradic;
    std::map<engine::Ref<engine::SceneObject>, int> m_layers;
    size_t nowSiblingIndex = 0;
    bool m_showsHands = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
