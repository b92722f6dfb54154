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
    // --- Progress, from 0 to 1. With `changeRenderProgress`, the bar jumps there instead of moving smoothly.

    /// Sets the progress of an update, either of the application or of its content.
    void UpdateProcess(float progress, bool changeRenderProgress);
    void UpdateLoadingProcess(float progress, bool changeRenderProgress = false);
    void UpdateDownloadProcess(float progress, bool dontChangeMode = false,
                               bool changeRenderProgress = false);
    float CurShowProgress() const { return showProcess; }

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
    void SetData(const Config::Define::VersionData& vd);
    void SetClientVersionInfo();
    void LoadPersonalSpaceCarouseImg(int imgCount, const std::vector<std::string>& guideTextList);
    void LoadBigWorldCarouseImg(int imgCount, const std::vector<std::string>& guideTextList);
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

    void SwitchLayout(bool download);
    void ChangeCanvas(bool download);
    void ShowAtOnce(float progress);
    void ShowLoadingText(int percent);
    void ShowDownloadText(int percent);
    void EstimateRemainingTime();
    void AnimateProgress();
    static void MarkScreenCovered();
    static engine::Task<> ReenableWalking();

    float process = 0, showProcess = 0;
    TextUpdater updateLoadingText = nullptr;
    engine::Ref<engine::ui::CanvasScaler> canvasScaler;
    bool isDiskFull = false;

    /// `totalSize`: size of the download in megabytes. `downloadSpeed`: megabytes per second. `downloadTime`:
    /// seconds since the download began.
    float totalSize = 0, downloadSpeed = 0, downloadTime = 0;
    int downloadSeconds = 0, estimatedRemainTime = 0;
    /// The values of `process` and `downloadTime` at the last estimate of the remaining time.
    float lastProcess = 0, lastTime = 0;
    bool needUpdateRemainTime = false, m_estimated = false;

    /// Number of existing loading panels. If there are any, the user can't walk with the keyboard.
    static inline int s_panelCount = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading
