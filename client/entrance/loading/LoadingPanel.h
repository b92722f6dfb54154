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

/// What a loading panel's template names. Any of it may be missing but the slider.
struct LoadingPanelParts {
    // Of the load look.
    engine::Ref<engine::SceneObject> loadingUI;
    engine::Ref<engine::ui::TextGraphic> processText, _loadingText;
    engine::Ref<engine::ui::Slider> _loadingProcess;
    engine::Ref<UI::SafeArea> loadingSafeArea;

    // Of the download look.
    engine::Ref<engine::SceneObject> carouselImage;
    engine::Ref<engine::ui::TextGraphic> _hotFixLoadingText, hotFixProcessText;
    engine::Ref<UI::SafeArea> hotFixSafeArea;

    // Of both.
    engine::Ref<CarouseImage> carouseImageNew;
    /// Where the user is going.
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

/// The loading screen: a picture carousel, and what is being done in one of two looks. The download look has
/// sizes and the minutes that remain, the load look a text and a percentage.
///
/// It only shows what it is told; LoadingService and SceneLoadingManager open and close it. The shown
/// progress runs after the one that was set last.
class LoadingPanel : public engine::Component, public LoadingPanelParts {
public:
    // --- Progress, from 0 to 1. With `changeRenderProgress` it is shown at once.

    /// Of a content update.
    void UpdateProcess(float progress, bool changeRenderProgress);
    void UpdateLoadingProcess(float progress, bool changeRenderProgress = false);
    void UpdateDownloadProcess(float progress, bool dontChangeMode = false,
                               bool changeRenderProgress = false);
    float CurShowProgress() const { return showProcess; }

    // --- Looks

    void ChangeMode(bool downloadOrLoad, float progress);
    /// The download look as long as there is something left.
    void InitCarouselImageIfHaveNot(float progress);
    bool IsDownloading() const { return carouselImage && carouselImage->ActiveInHierarchy(); }
    bool IsLoading() const { return !IsDownloading(); }

    // --- What stands beside it

    /// Of so many megabytes: shows how long it takes, and the built-in pictures.
    void OnStartDownload(float size);
    void SetData(const Config::Define::VersionData& vd);
    void SetClientVersionInfo();
    void LoadPersonalSpaceCarouseImg(int imgCount, const std::vector<std::string>& guideTextList);
    void LoadBigWorldCarouseImg(int imgCount, const std::vector<std::string>& guideTextList);
    void CloseCarouseImg();
    /// For session modules.
    bool hasEnterBigWorld = false;

    void OnCreated() override;
    void OnEnabled() override;
    void OnStarted() override;
    void OnAfterFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LoadingPanel, (engine::Component, LoadingPanelParts), (), (), ())

private:
    /// Shows a percentage in the words of the present look.
    using TextUpdater = void (LoadingPanel::*)(int percent);

    void ShowLook(bool download);
    void ChangeCanvas(bool download);
    void ShowAtOnce(float progress);
    void ShowLoadingText(int percent);
    void ShowDownloadText(int percent);
    void EstimateRemainingTime();
    void FollowProgress();
    static void CoverWorld();
    static engine::Task<> LetWalkAgain();

    float process = 0, showProcess = 0;
    TextUpdater updateLoadingText = nullptr;
    engine::Ref<engine::ui::CanvasScaler> canvasScaler;
    bool isDiskFull = false;

    /// Of a download: megabytes, megabytes a second, seconds.
    float totalSize = 0, downloadSpeed = 0, downloadTime = 0;
    int downloadSeconds = 0, estimatedRemainTime = 0;
    /// As they were at the last estimate.
    float lastProcess = 0, lastTime = 0;
    bool needUpdateRemainTime = false, m_estimated = false;

    /// Keyboard walking is off while there is any.
    static inline int s_panels = 0;
};

}  // namespace Telvo::Zuzi::QEL::Loading
