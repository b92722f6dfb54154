#pragma once

#include <string>
#include <vector>

#include "client/entrance/loading/CarouseImage.h"
#include "client/ui/widgets/SafeArea.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/widgets/Slider.h"

namespace Telvo::Zuzi::QEL::Config::Define {
class VersionData;
}

namespace Telvo::Zuzi::QEL::Loading {

BOOST_DEFINE_ENUM_CLASS(BGType, Image, Movie)

/// The parts of a loading panel, which its template sets. `_loadingProcess` is required. Scene switches also
/// require `destination`, `carouseImageNew` and `_loadingText`. All other parts may be null.
struct LoadingPanelParts {
    // Parts that are shown while content is being loaded
    engine::Ref<engine::SceneObject> loadingUI;
    engine::Ref<engine::ui::TextGraphic> processText, _loadingText;
    engine::Ref<engine::ui::Slider> _loadingProcess;
    engine::Ref<UI::SafeArea> loadingSafeArea;

    // Parts that are shown during a download
    engine::Ref<engine::SceneObject> carouselImage;
    engine::Ref<engine::ui::TextGraphic> _hotFixLoadingText, hotFixProcessText;
    engine::Ref<UI::SafeArea> hotFixSafeArea;

    // Parts that are shown both during a download and while content is being loaded
    engine::Ref<CarouseImage> carouseImageNew;
    /// Shows the name of the place that the user is going to.
    engine::Ref<engine::ui::TextGraphic> destination;
    engine::Ref<engine::SceneObject> onTheWayIcon;
    engine::Ref<engine::ui::TextGraphic> _versionInfo;
    engine::Ref<engine::ui::RawImage> _movie;
    BGType bGType = BGType::Image;
};
BOOST_DESCRIBE_STRUCT(LoadingPanelParts, (),
                      (loadingUI, processText, _loadingText, _loadingProcess, loadingSafeArea, carouselImage,
                       _hotFixLoadingText, hotFixProcessText, hotFixSafeArea, carouseImageNew, destination,
                       onTheWayIcon, _versionInfo, _movie, bGType))

/// The loading screen, with pictures, a progress bar and texts. It has two looks: the download look shows
/// sizes and the remaining minutes, the loading look shows what is being done and a percentage.
///
/// LoadingService and SceneLoadingManager open the panel, set its progress and close it. The progress bar
/// moves smoothly towards the last progress that was set.
class LoadingPanel : public engine::Component, public LoadingPanelParts {
public:
    // --- Progress, from 0 to 1. With `atOnce`, the bar jumps there instead of moving smoothly.

    /// Sets the progress of an update, either of the application or of its content.
    void UpdateProcess(float progress, bool atOnce);
    void UpdateLoadingProcess(float progress, bool atOnce = false);
    void UpdateDownloadProcess(float progress, bool keepLook = false, bool atOnce = false);
    float CurShowProgress() const { return m_shownProgress; }

    // --- Looks

    void ChangeMode(bool downloadOrLoad, float progress);
    /// Shows the panel's parts for downloads if `progress` is below 1, otherwise its parts for loading.
    void InitCarouselImageIfHaveNot(float progress);
    bool IsDownloading() const { return carouselImage && carouselImage->ActiveInHierarchy(); }
    bool IsLoading() const { return !IsDownloading(); }

    // --- Sizes, versions and pictures

    /// Resets the panel for a download of `size` megabytes: shows the remaining time from now on, and the
    /// pictures that are shipped with the client.
    void OnStartDownload(float size);
    void SetData(const Config::Define::VersionData& version);
    void SetClientVersionInfo();
    void LoadPersonalSpaceCarouseImg(int count, const std::vector<std::string>& texts);
    void LoadBigWorldCarouseImg(int count, const std::vector<std::string>& texts);
    void CloseCarouseImg();
    /// A flag for downloaded modules. The client doesn't use it.
    bool hasEnterBigWorld = false;

    void OnCreated() override;
    void OnEnabled() override;
    void OnStarted() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LoadingPanel, (engine::Component, LoadingPanelParts), (), (), ())

private:
    /// Type of ShowLoadingText() and ShowDownloadText(), which show the progress in the panel's texts.
    using TextUpdater = void (LoadingPanel::*)(int percent);

    /// Shows the panel's parts for downloads if `download` is true, otherwise its parts for loading.
    void SwitchLayout(bool download);
    /// Does the same as SwitchLayout(), unless these parts are shown already.
    void EnsureLayout(bool download);
    /// Sets the scaling of the canvas for one of the panel's two looks.
    void ChangeCanvas(bool download);
    bool HasDestination() const;
    /// Sets the progress to which the bar moves. With `atOnce`, the bar jumps there.
    void MoveBarTo(float progress, bool atOnce);
    /// Sets the progress bar to `progress` without an animation.
    void ShowAtOnce(float progress);
    void ShowLoadingText(int percent);
    void ShowDownloadText(int percent);
    /// Shows the progress, size and remaining time of an update.
    void ShowUpdateTexts(float progress);
    void ShowDownloadCompleted();
    void ShowDiskFull();
    /// Estimates the remaining time once per second, until the download has ended. Called once per frame.
    void TrackDownload();
    void EstimateRemainingTime();
    /// Moves the progress bar towards the last progress that was set. Called once per frame.
    void AnimateProgress();
    static void MarkScreenCovered();
    static engine::Task<> ReenableWalking();

    /// `m_progress`: the last progress that was set. `m_shownProgress`: the progress that the bar shows,
    /// which moves towards `m_progress`. Both are from 0 to 1.
    float m_progress = 0, m_shownProgress = 0;
    /// Shows the percentage in every frame; null if the texts no longer change.
    TextUpdater m_showPercentage = nullptr;
    engine::Ref<engine::ui::CanvasScaler> m_canvasScaler;
    /// Whether the disk has become full, and the user hasn't been told yet.
    bool m_hasDiskFilledUp = false;

    /// `m_totalMegabytes`: size of the download in megabytes. `m_megabytesPerSecond`: megabytes per second.
    /// `m_downloadSeconds`: seconds since the download began.
    float m_totalMegabytes = 0, m_megabytesPerSecond = 0, m_downloadSeconds = 0;
    /// `m_nextEstimate`: value of `m_downloadSeconds` at which the next estimate is due.
    /// `m_remainingSeconds`: the last estimate, in seconds.
    int m_nextEstimate = 0, m_remainingSeconds = 0;
    /// The values of `m_progress` and `m_downloadSeconds` at the last estimate of the remaining time.
    float m_progressAtEstimate = 0, m_timeAtEstimate = 0;
    /// `m_isEstimating`: whether a download is running, so that estimates are needed.
    bool m_isEstimating = false, m_hasEstimate = false;

    /// Number of existing loading panels. If there are any, the user can't walk with the keyboard.
    static inline int s_panelCount = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading
