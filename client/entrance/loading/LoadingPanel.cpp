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
/// The lowest value of the progress bar while it's moving.
constexpr float MinBarValue = 0.01f;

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
    Show(onTheWayIcon, download && HasDestination());
    ChangeCanvas(download);
    if (const auto background = GetComponent<engine::ui::Image>()) background->SetEnabled(!download);
}

void LoadingPanel::ChangeCanvas(bool download) {
    if (!m_canvasScaler) m_canvasScaler = Owner().GetComponentAbove<engine::ui::CanvasScaler>();
    if (!m_canvasScaler) return;

    if (!download) {
        m_canvasScaler->match = engine::ui::ScreenMatch::Expand;
        m_canvasScaler->weight = 0;
        return;
    }
    // During a download, scale the panel by the screen's height. On a portrait screen, the width counts as
    // well, or texts side by side wouldn't fit.
    const engine::Vector2 screen = engine::ui::ScreenSize();
    const bool isPortrait = screen.y > screen.x;
    m_canvasScaler->match = engine::ui::ScreenMatch::WidthOrHeight;
    m_canvasScaler->weight = isPortrait ? 0.5f : 1;
}

bool LoadingPanel::HasDestination() const { return destination && !destination->Text().empty(); }

void LoadingPanel::InitCarouselImageIfHaveNot(float progress) {
    const bool isDownloadRunning = progress < 1;
    EnsureLayout(isDownloadRunning);
}

void LoadingPanel::EnsureLayout(bool download) {
    if (!carouselImage) return;
    const bool areTheseShown = carouselImage->Active() == download;
    if (areTheseShown) return;

    if (!download) _loadingProcess->SetValue(0);
    SwitchLayout(download);
}

void LoadingPanel::ChangeMode(bool downloadOrLoad, float progress) {
    if (!carouselImage) return;
    m_progress = progress;
    ShowAtOnce(progress);
    Write(processText, Format(Percentage, Percent(progress)));
    SwitchLayout(downloadOrLoad);
    Show(_hotFixLoadingText, downloadOrLoad);
    Show(_loadingText, !downloadOrLoad);
}

// ---- Progress

void LoadingPanel::ShowAtOnce(float progress) {
    _loadingProcess->SetValue(progress);
    m_shownProgress = progress;
}

void LoadingPanel::UpdateProcess(float progress, bool atOnce) {
    Show(_loadingText, false);
    InitCarouselImageIfHaveNot(progress);
    m_progress = progress;
    if (progress == 0) _loadingProcess->SetValue(MinBarValue);
    if (atOnce) ShowAtOnce(progress);
    ShowUpdateTexts(progress);
}

void LoadingPanel::ShowUpdateTexts(float progress) {
    if (m_totalMegabytes > 0) {
        const int downloaded = static_cast<int>(m_totalMegabytes * progress);
        const int total = static_cast<int>(m_totalMegabytes);
        const int speed = static_cast<int>(m_megabytesPerSecond);
        Write(_hotFixLoadingText,
              Lang::Instance().FormatString("being_update", downloaded, total, Percent(progress), speed));
    } else {
        // The size of the update is unknown, so show only the percentage.
        ShowDownloadText(Percent(progress));
    }

    // Show no remaining time before the first estimate.
    const int minutes = m_remainingSeconds / 60 + 1;
    Write(hotFixProcessText, m_hasEstimate ? Format("预计剩余时间：小于{0}分钟", minutes) : "");
}

void LoadingPanel::UpdateLoadingProcess(float progress, bool atOnce) {
    Show(_loadingText, true);
    if (progress == m_progress) return;

    EnsureLayout(/*download=*/false);
    MoveBarTo(progress, atOnce);
    if (progress < 1) {
        m_showPercentage = &LoadingPanel::ShowLoadingText;
        return;
    }
    m_showPercentage = nullptr;
    Write(_loadingText, "加载完成");
    Write(processText, Format(Percentage, 100));
}

void LoadingPanel::UpdateDownloadProcess(float progress, bool keepLook, bool atOnce) {
    Show(_loadingText, false);
    Show(_hotFixLoadingText, true);
    if (!keepLook) InitCarouselImageIfHaveNot(progress);
    if (progress >= 1) {
        m_progress = progress;
        ShowDownloadCompleted();
        m_showPercentage = nullptr;
        return;
    }

    MoveBarTo(progress, atOnce);
    m_showPercentage = &LoadingPanel::ShowDownloadText;
}

void LoadingPanel::MoveBarTo(float progress, bool atOnce) {
    m_progress = progress;
    // At the start, let the bar jump to the left. Otherwise, it would move back slowly.
    if (progress <= MinBarValue) {
        m_shownProgress = 0;
        _loadingProcess->SetValue(MinBarValue);
    }
    if (atOnce) ShowAtOnce(progress);
}

void LoadingPanel::ShowDownloadCompleted() {
    // Templates may lack one of the two texts for downloads.
    if (!_hotFixLoadingText)
        Write(hotFixProcessText, Format(Percentage, 100));
    else if (hotFixProcessText)
        Write(_hotFixLoadingText, "下载完成");
    Write(processText, Format(Percentage, 100));
}

void LoadingPanel::ShowLoadingText(int percent) {
    Write(_loadingText,
          percent < 90 ? "正在为您加载资源，请耐心等待..." : "加载即将完成，完成后将自动进入...");
    Write(processText, Format(Percentage, percent));
}

void LoadingPanel::ShowDownloadText(int percent) {
    if (_hotFixLoadingText) {
        Write(_hotFixLoadingText, Format("正在为您更新资源，已完成{0}%", percent));
    } else {
        Write(hotFixProcessText, Format(Percentage, percent));
        Write(processText, Format(Percentage, percent));
    }
}

/// Tells the renderer that the panel covers the screen, so that it draws the world behind less often. Does
/// nothing in a headset, where the user still sees the world around the panel.
void LoadingPanel::MarkScreenCovered() {
    if (!APPFramework::Utility::App::IsVR()) engine::render::MarkScreenCovered();
}

/// Shows the latest progress. This has to happen after all tasks of the frame have run, because tasks set the
/// progress.
void LoadingPanel::OnAfterFrame() {
    if (IsDownloading()) {
        // Adapt the scaling in every frame, because the user may rotate the device during a download.
        ChangeCanvas(/*download=*/true);
    } else {
        // Loading needs many frames, so faster frames shorten it.
        engine::Application::Get().BoostFrameRate();
    }
    MarkScreenCovered();

    const bool isIconHidden = onTheWayIcon && !onTheWayIcon->Active();
    if (isIconHidden && HasDestination() && MetaCore::GlobalData::Instance().IsLogin())
        onTheWayIcon->SetActive(true);

    if (m_isEstimating) TrackDownload();
    AnimateProgress();
    // Show the percentage in the text for downloads or in the one for loading.
    if (m_showPercentage) (this->*m_showPercentage)(Percent(m_shownProgress));

    // The disk has become full since the last frame.
    if (m_hasDiskFilledUp) {
        m_hasDiskFilledUp = false;
        ShowDiskFull();
    }
}

void LoadingPanel::ShowDiskFull() {
    Write(_loadingText, FullDisk::NoDownload);
    Utils::ShowNotice(*this, FullDisk::Title, FullDisk::NoDownload, "知道了");
}

void LoadingPanel::TrackDownload() {
    m_downloadSeconds += engine::FrameTime();
    const bool isEstimateDue = m_downloadSeconds > static_cast<float>(m_nextEstimate);
    if (isEstimateDue) {
        ++m_nextEstimate;
        EstimateRemainingTime();
    }

    if (m_progress < 1) return;
    // The download has ended, so stop estimating.
    m_remainingSeconds = 0;
    m_isEstimating = false;
}

/// Calculates the remaining time and the speed from the progress since the last estimate.
void LoadingPanel::EstimateRemainingTime() {
    const float gained = m_progress - m_progressAtEstimate;
    // If the progress is lower than before, the download has started again. In that case, keep the last
    // estimate.
    if (gained > 0) {
        m_remainingSeconds =
            static_cast<int>((1 - m_progress) / gained * (m_downloadSeconds - m_timeAtEstimate));
        m_hasEstimate = true;
    }
    m_megabytesPerSecond = std::max(gained, 0.0f) * m_totalMegabytes;
    m_progressAtEstimate = m_progress;
    m_timeAtEstimate = m_downloadSeconds;
}

void LoadingPanel::AnimateProgress() {
    // `m_shownProgress` and the bar follow `m_progress`. Near the end, if the percentage is visible, halve
    // the remaining distance in each frame.
    if (m_progress > 0.7f && processText && processText->Owner().ActiveInHierarchy()) {
        m_shownProgress = (m_shownProgress + m_progress) / 2;
        _loadingProcess->SetValue((_loadingProcess->Value() + m_progress) / 2);
        // Half a percent is added, so that the conversion to a whole number rounds instead of cutting off.
        Write(processText, Format(Percentage, static_cast<int>((m_shownProgress + 0.005f) * 100)));
        return;
    }

    // Otherwise, cover this share of the remaining distance per second.
    const float shareOfDistance = m_shownProgress > 0.95f ? 0.2f : 0.8f;
    m_shownProgress +=
        (m_progress - m_shownProgress) * engine::Clamp01(engine::FrameTime() * shareOfDistance);
    if (loadingUI && !loadingUI->Active() && m_shownProgress != 0) loadingUI->SetActive(true);
    _loadingProcess->SetValue(std::clamp(m_shownProgress, MinBarValue, 1.0f));
}

// ---- Sizes, versions and pictures

void LoadingPanel::OnStartDownload(float size) {
    m_totalMegabytes = size;
    m_downloadSeconds = m_progressAtEstimate = m_timeAtEstimate = 0;
    m_nextEstimate = 1;
    m_isEstimating = true;
    m_hasEstimate = false;
    if (carouseImageNew) carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
}

/// Shows the installed version and the new one.
void LoadingPanel::SetData(const Config::Define::VersionData& version) {
    Write(_versionInfo,
          Lang::Instance().FormatString("update_version_info", DeviceInterface::Instance()->GetAppVersion(),
                                        version.LastVersion));
}

void LoadingPanel::SetClientVersionInfo() {
    Show(_versionInfo, true);
    std::string version = DeviceInterface::Instance()->GetAppVersion();
    // Show only the first three parts of the version, so cut it off at the third dot.
    size_t dot = 0;
    for (int count = 1; count <= 3 && dot != std::string::npos; ++count) dot = version.find('.', dot + 1);
    if (dot != std::string::npos) version.resize(dot);
    Write(_versionInfo, Lang::Instance().FormatString("current_version", version));
}

void LoadingPanel::LoadPersonalSpaceCarouseImg(int count, const std::vector<std::string>& texts) {
    if (count != 0 && carouseImageNew) carouseImageNew->OpenPersonalSpaceLoading(count, texts);
}

void LoadingPanel::LoadBigWorldCarouseImg(int count, const std::vector<std::string>& texts) {
    if (count != 0 && carouseImageNew) carouseImageNew->OpenBigWorldLoading(count, texts);
}

void LoadingPanel::CloseCarouseImg() {
    if (carouseImageNew) carouseImageNew->CloseLoading();
}

// ---- Creation and destruction

void LoadingPanel::OnCreated() {
    ++s_panelCount;

    constexpr bool Immediately = true;
    engine::MessageBus& bus = engine::MessageBus::Get();
    const auto onDiskFull = [this](const engine::Message&) { m_hasDiskFilledUp = true; };
    bus.Subscribe(MetaCore::Message::Type::OnDiskFull, {this, onDiskFull}, Immediately);

    // Start with the parts for loading.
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

    // While a loading panel exists, the user can't walk with the keyboard.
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
    if (m_canvasScaler) ChangeCanvas(/*download=*/false);
    APPFramework::Utility::App::Instance()->StartTask(ReenableWalking());
}

engine::Task<> LoadingPanel::ReenableWalking() {
    co_await engine::Seconds(0.5);
    // Another panel may have opened meanwhile.
    if (s_panelCount == 0) engine::MessageBus::Get().Post(PlayerControlMessages::ConferenceEnableAWSD);
}

}  // namespace Telvo::Zuzi::QEL::Loading
