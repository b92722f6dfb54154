#include "client/entrance/loading/LoadingPanel.h"

#include <algorithm>
#include <cmath>

#include "client/config/application/VersionData.h"
#include "client/core/GlobalData.h"
#include "client/core/Lang.h"
#include "client/entrance/loading/Utils.h"
#include "client/entrance/windows/FullDisk.h"
#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"
#include "client/player/PlayerControlMessages.h"
#include "engine/render/Drawing.h"
#include "engine/scene/Application.h"
#include "engine/ui/ScreenSpace.h"

namespace Telvo::Zuzi::QEL::Loading {

using APPFramework::Native::DeviceInterface;
using engine::Format;
using MetaCore::Lang;
using MetaCore::PlayerControlMessages;

namespace {

constexpr const char* Percentage = "{0}%";

int Percent(float progress) { return static_cast<int>(std::nearbyint(progress * 100)); }

void Write(const engine::Ref<engine::ui::TextGraphic>& label, const std::string& text) {
    if (label) label->SetText(text);
}

}  // namespace

// ---- Looks

void LoadingPanel::SwitchLayout(bool download) {
    if (loadingSafeArea && hotFixSafeArea) {
        loadingSafeArea->SetEnabled(!download);
        hotFixSafeArea->SetEnabled(download);
    }
    carouselImage->SetActive(download);
    Show(loadingUI, !download);
    Show(processText, !download);
    Show(onTheWayIcon, download && destination && !destination->Text().empty());
    ChangeCanvas(download);
    if (const auto background = GetComponent<engine::ui::Image>()) background->SetEnabled(!download);
}

void LoadingPanel::ChangeCanvas(bool download) {
    if (!canvasScaler) canvasScaler = Owner().GetComponentAbove<engine::ui::CanvasScaler>();
    if (!canvasScaler) return;
    canvasScaler->match = download ? engine::ui::ScreenMatch::WidthOrHeight : engine::ui::ScreenMatch::Expand;
    const engine::Vector2 screen = engine::ui::ScreenSize();
    // During a download, scale the panel by the screen's height. On a portrait screen, the width counts as
    // well, or texts side by side wouldn't fit.
    canvasScaler->weight = !download ? 0 : screen.y > screen.x ? 0.5f : 1;
}

void LoadingPanel::InitCarouselImageIfHaveNot(float progress) {
    const bool download = progress < 1;
    if (!carouselImage || carouselImage->Active() == download) return;
    if (!download) _loadingProcess->SetValue(0);
    SwitchLayout(download);
}

void LoadingPanel::ChangeMode(bool downloadOrLoad, float progress) {
    if (!carouselImage) return;
    process = progress;
    ShowAtOnce(progress);
    Write(processText, Format(Percentage, Percent(progress)));
    SwitchLayout(downloadOrLoad);
    Show(_hotFixLoadingText, downloadOrLoad);
    Show(_loadingText, !downloadOrLoad);
}

// ---- Progress

void LoadingPanel::ShowAtOnce(float progress) {
    _loadingProcess->SetValue(progress);
    showProcess = progress;
}

void LoadingPanel::UpdateProcess(float progress, bool changeRenderProgress) {
    Show(_loadingText, false);
    InitCarouselImageIfHaveNot(progress);
    process = progress;
    if (progress == 0) _loadingProcess->SetValue(0.01f);
    if (changeRenderProgress) ShowAtOnce(progress);
    const auto whole = [](float number) { return static_cast<int>(number); };
    // If the size of the update is unknown, show only the percentage.
    if (totalSize > 0)
        Write(_hotFixLoadingText,
              Lang::Instance().FormatString("being_update", whole(totalSize * progress), whole(totalSize),
                                            Percent(progress), whole(downloadSpeed)));
    else
        ShowDownloadText(Percent(progress));
    // Show no remaining time before the first estimate.
    Write(hotFixProcessText,
          m_estimated ? Format("预计剩余时间：小于{0}分钟", estimatedRemainTime / 60 + 1) : "");
}

void LoadingPanel::UpdateLoadingProcess(float progress, bool changeRenderProgress) {
    Show(_loadingText, true);
    if (progress == process) return;
    InitCarouselImageIfHaveNot(1);
    process = progress;
    if (progress <= 0.01f) {
        showProcess = 0;
        _loadingProcess->SetValue(0.01f);
    }
    if (changeRenderProgress) ShowAtOnce(progress);
    updateLoadingText = progress < 1 ? &LoadingPanel::ShowLoadingText : nullptr;
    if (progress < 1) return;
    Write(_loadingText, "加载完成");
    Write(processText, Format(Percentage, 100));
}

void LoadingPanel::UpdateDownloadProcess(float progress, bool dontChangeMode, bool changeRenderProgress) {
    Show(_loadingText, false);
    Show(_hotFixLoadingText, true);
    if (!dontChangeMode) InitCarouselImageIfHaveNot(progress);
    process = progress;
    if (progress >= 1) {
        if (!_hotFixLoadingText)
            Write(hotFixProcessText, Format(Percentage, 100));
        else if (hotFixProcessText)
            Write(_hotFixLoadingText, "下载完成");
        Write(processText, Format(Percentage, 100));
        updateLoadingText = nullptr;
        return;
    }
    if (progress <= 0.01f) {
        showProcess = 0;
        _loadingProcess->SetValue(0.01f);
    }
    if (changeRenderProgress) ShowAtOnce(progress);
    updateLoadingText = &LoadingPanel::ShowDownloadText;
}

void LoadingPanel::ShowLoadingText(int percent) {
    Write(_loadingText,
          percent < 90 ? "正在为您加载资源，请耐心等待..." : "加载即将完成，完成后将自动进入...");
    Write(processText, Format(Percentage, percent));
}

void LoadingPanel::ShowDownloadText(int percent) {
    if (_hotFixLoadingText) return Write(_hotFixLoadingText, Format("正在为您更新资源，已完成{0}%", percent));
    Write(hotFixProcessText, Format(Percentage, percent));
    Write(processText, Format(Percentage, percent));
}

/// Tells the renderer that the panel covers the screen, so that it draws the world behind less often. Does
/// nothing in a headset, where the user still sees the world around the panel.
void LoadingPanel::MarkScreenCovered() {
    if (!APPFramework::Utility::App::IsVR()) engine::render::MarkScreenCovered();
}

/// Shows the latest progress. This has to happen after all tasks of the frame have run, because tasks set the
/// progress.
void LoadingPanel::OnAfterFrame() {
    if (IsDownloading())
        // Adapt the scaling in every frame, because the user may rotate the device during a download.
        ChangeCanvas(true);
    else
        engine::Application::Get().BoostFrameRate();
    MarkScreenCovered();
    if (onTheWayIcon && !onTheWayIcon->Active() && destination && !destination->Text().empty() &&
        MetaCore::GlobalData::Instance().IsLogin())
        onTheWayIcon->SetActive(true);
    if (needUpdateRemainTime) EstimateRemainingTime();
    AnimateProgress();
    if (updateLoadingText) (this->*updateLoadingText)(Percent(showProcess));
    if (std::exchange(isDiskFull, false)) {
        Write(_loadingText, FullDisk::NoDownload);
        Utils::ShowNotice(*this, FullDisk::Title, FullDisk::NoDownload, "知道了");
    }
}

void LoadingPanel::EstimateRemainingTime() {
    downloadTime += engine::FrameTime();
    if (downloadTime > static_cast<float>(downloadSeconds)) {
        ++downloadSeconds;
        const float gained = process - lastProcess;
        // If the progress is lower than before, the download has started again. In that case, keep the last
        // estimate.
        if (gained > 0) {
            estimatedRemainTime = static_cast<int>((1 - process) / gained * (downloadTime - lastTime));
            m_estimated = true;
        }
        downloadSpeed = std::max(gained, 0.0f) * totalSize;
        lastProcess = process;
        lastTime = downloadTime;
    }
    if (process < 1) return;
    estimatedRemainTime = 0;
    needUpdateRemainTime = false;
}

void LoadingPanel::AnimateProgress() {
    if (process > 0.7f && processText && processText->Owner().ActiveInHierarchy()) {
        showProcess = (showProcess + process) / 2;
        _loadingProcess->SetValue((_loadingProcess->Value() + process) / 2);
        Write(processText, Format(Percentage, static_cast<int>((showProcess + 0.005f) * 100)));
        return;
    }
    const float seconds = engine::FrameTime();
    showProcess += (process - showProcess) * engine::Clamp01(seconds * (showProcess > 0.95f ? 0.2f : 0.8f));
    if (loadingUI && !loadingUI->Active() && showProcess != 0) loadingUI->SetActive(true);
    _loadingProcess->SetValue(std::clamp(showProcess, 0.01f, 1.0f));
}

// ---- Sizes, versions and pictures

void LoadingPanel::OnStartDownload(float size) {
    totalSize = size;
    downloadTime = lastProcess = lastTime = 0;
    downloadSeconds = 1;
    needUpdateRemainTime = true;
    m_estimated = false;
    if (carouseImageNew) carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
}

void LoadingPanel::SetData(const Config::Define::VersionData& vd) {
    Write(_versionInfo,
          Lang::Instance().FormatString("update_version_info", DeviceInterface::Instance()->GetAppVersion(),
                                        vd.LastVersion));
}

void LoadingPanel::SetClientVersionInfo() {
    Show(_versionInfo, true);
    std::string version = DeviceInterface::Instance()->GetAppVersion();
    // Show only the first three parts of the version.
    size_t end = 0;
    for (int part = 0; part < 3 && end != std::string::npos; ++part) end = version.find('.', end + 1);
    if (end != std::string::npos) version.resize(end);
    Write(_versionInfo, Lang::Instance().FormatString("current_version", version));
}

void LoadingPanel::LoadPersonalSpaceCarouseImg(int imgCount, const std::vector<std::string>& guideTextList) {
    if (imgCount != 0 && carouseImageNew) carouseImageNew->OpenPersonalSpaceLoading(imgCount, guideTextList);
}

void LoadingPanel::LoadBigWorldCarouseImg(int imgCount, const std::vector<std::string>& guideTextList) {
    if (imgCount != 0 && carouseImageNew) carouseImageNew->OpenBigWorldLoading(imgCount, guideTextList);
}

void LoadingPanel::CloseCarouseImg() {
    if (carouseImageNew) carouseImageNew->CloseLoading();
}

// ---- Creation and destruction

void LoadingPanel::OnCreated() {
    ++s_panelCount;
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(MetaCore::Message::Type::OnDiskFull,
                  {this, [this](const engine::Message&) { isDiskFull = true; }}, true);
    if (carouselImage) {
        carouselImage->SetActive(false);
        Show(processText, true);
        if (loadingSafeArea && hotFixSafeArea) {
            loadingSafeArea->SetEnabled(true);
            hotFixSafeArea->SetEnabled(false);
        }
    }
    if (bGType == BGType::Movie && _movie) _movie->Owner().SetActive(true);
    _loadingProcess->SetValue(0);
    bus.Post(PlayerControlMessages::ConferenceDisableAWSD);
}

void LoadingPanel::OnEnabled() {
    Write(_loadingText, "");
    MarkScreenCovered();
}

/// Sets the scaling of the canvas. That isn't possible in OnCreated(), because the panel isn't on a canvas
/// yet.
void LoadingPanel::OnStarted() { ChangeCanvas(carouselImage && carouselImage->Active()); }

void LoadingPanel::OnDestroyed() {
    --s_panelCount;
    // Restore the scaling, because other windows use the same canvas.
    if (canvasScaler) ChangeCanvas(false);
    APPFramework::Utility::App::Instance()->StartTask(ReenableWalking());
}

engine::Task<> LoadingPanel::ReenableWalking() {
    co_await engine::Seconds(0.5);
    if (s_panelCount == 0) engine::MessageBus::Get().Post(PlayerControlMessages::ConferenceEnableAWSD);
}

}  // namespace Telvo::Zuzi::QEL::Loading
