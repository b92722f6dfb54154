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
    // Parts of the loading look. `loadingUI` contains the others.

    engine::Ref<engine::SceneObject> loadingUI;
    /// `processText`: the percentage. `_loadingText`: what is being done.
    engine::Ref<engine::ui::TextGraphic> processText, _loadingText;
    /// The progress bar. The download look shows it as well.
    engine::Ref<engine::ui::Slider> _loadingProcess;
    engine::Ref<UI::SafeArea> loadingSafeArea;

    // Parts of the download look. `carouselImage` contains the others.

    engine::Ref<engine::SceneObject> carouselImage;
    /// `_hotFixLoadingText`: the state of the download. `hotFixProcessText`: the remaining time of an update.
    /// If the template lacks `_hotFixLoadingText`, also the percentage of a download.
    engine::Ref<engine::ui::TextGraphic> _hotFixLoadingText, hotFixProcessText;
    engine::Ref<UI::SafeArea> hotFixSafeArea;

    // Parts of both looks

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
    /// Sets the progress of loading a scene.
    void UpdateLoadingProcess(float progress, bool atOnce = false);
    /// Sets the progress of a download for a scene. With `keepLook`, the panel keeps its download look when
    /// the progress reaches 1.
    void UpdateDownloadProcess(float progress, bool keepLook = false, bool atOnce = false);
    float CurShowProgress() const { return m_shownProgress; }

    // --- Looks

    /// Shows the download look if `downloadOrLoad` is true, otherwise the loading look. The progress bar
    /// jumps to `progress`.
    void ChangeMode(bool downloadOrLoad, float progress);
    /// Shows the download look if `progress` is below 1, otherwise the loading look.
    void InitCarouselImageIfHaveNot(float progress);
    bool IsDownloading() const { return carouselImage && carouselImage->ActiveInHierarchy(); }
    bool IsLoading() const { return !IsDownloading(); }

    // --- Sizes, versions and pictures

    /// Resets the panel for a download of `size` megabytes: shows the remaining time from now on, and the
    /// pictures that are shipped with the client.
    void OnStartDownload(float size);
    /// Shows the installed version and the new one.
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

    void SwitchLook(bool download);
    void EnsureLook(bool download);
    void ChangeCanvas(bool download);
    bool HasDestination() const;
    void MoveBarTo(float progress, bool atOnce);
    void ShowAtOnce(float progress);
    void ShowLoadingText(int percent);
    void ShowDownloadText(int percent);
    void ShowUpdateTexts(float progress);
    void ShowDownloadCompleted();
    void ShowDiskFull();
    void TrackDownload();
    void EstimateRemainingTime();
    void AnimateProgress();
    static void DrawWorldLessOften();
    static engine::Task<> ReenableWalking();

    /// `m_progress`: the last progress that was set. `m_shownProgress`: the progress that the bar shows,
    /// which moves towards `m_progress`. Both are from 0 to 1.
    float m_progress = 0, m_shownProgress = 0;
    /// Called in every frame to show the percentage; null if the texts no longer change.
    TextUpdater m_textUpdater = nullptr;
    engine::Ref<engine::ui::CanvasScaler> m_canvasScaler;
    /// Whether the disk has become full, and the user hasn't been told yet.
    bool m_hasDiskFilledUp = false;

    /// `m_totalMegabytes`: size of the download in megabytes. `m_megabytesPerSecond`: megabytes per second.
    /// `m_downloadSeconds`: seconds since the download began.
    float m_totalMegabytes = 0, m_megabytesPerSecond = 0, m_downloadSeconds = 0;
    /// `m_nextEstimateSeconds`: value of `m_downloadSeconds` at which the next estimate of the remaining time
    /// is due. `m_remainingSeconds`: the last estimate.
    int m_nextEstimateSeconds = 0, m_remainingSeconds = 0;
    /// The values of `m_progress` and `m_downloadSeconds` at the last estimate of the remaining time.
    float m_lastEstimateProgress = 0, m_lastEstimateSeconds = 0;
    /// `m_isTrackingDownload`: whether a download is running, so that TrackDownload() has to be called.
    bool m_isTrackingDownload = false, m_isRemainingTimeKnown = false;

    /// Number of existing loading panels. If there are any, the user can't walk with the keyboard.
    static inline int s_panelCount = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading
