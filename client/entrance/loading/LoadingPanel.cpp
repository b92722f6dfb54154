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

/// Shows the panel's look for downloads or, if `download` is false, the one for loading.
void LoadingPanel::SwitchLook(bool download) {
    if (loadingSafeArea && hotFixSafeArea) {
        loadingSafeArea->SetEnabled(!download);
        hotFixSafeArea->SetEnabled(download);
    }
    // Despite its name, `carouselImage` contains everything that only the download look has.
    carouselImage->SetActive(download);
    Show(loadingUI, !download);
    Show(processText, !download);
    Show(onTheWayIcon, download && HasDestination());
    ChangeCanvas(download);
    if (const auto background = GetComponent<engine::ui::Image>()) background->SetEnabled(!download);
}

/// Sets the scaling of the canvas for a download or, if `download` is false, for loading.
void LoadingPanel::ChangeCanvas(bool download) {
    if (!m_canvasScaler) m_canvasScaler = Owner().GetComponentAbove<engine::ui::CanvasScaler>();
    if (!m_canvasScaler) return;

    if (!download) {
        // Make the whole panel fit on the screen.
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
    EnsureLook(isDownloadRunning);
}

/// Does the same as SwitchLook(), unless the panel has this look already.
void LoadingPanel::EnsureLook(bool download) {
    // `carouselImage` contains the parts of the download look. A template without it has only one look.
    if (!carouselImage) return;
    const bool hasThisLook = carouselImage->Active() == download;
    if (hasThisLook) return;

    // Loading starts with an empty progress bar.
    if (!download) _loadingProcess->SetValue(0);
    SwitchLook(download);
}

void LoadingPanel::ChangeMode(bool downloadOrLoad, float progress) {
    // A template without `carouselImage` has only one look.
    if (!carouselImage) return;
    m_progress = progress;
    ShowAtOnce(progress);
    Write(processText, Format(Percentage, Percent(progress)));
    SwitchLook(downloadOrLoad);
    Show(_hotFixLoadingText, downloadOrLoad);
    Show(_loadingText, !downloadOrLoad);
}

// ---- Progress

/// Sets the progress bar to `progress` without an animation.
void LoadingPanel::ShowAtOnce(float progress) {
    _loadingProcess->SetValue(progress);
    m_shownProgress = progress;
}

void LoadingPanel::UpdateProcess(float progress, bool atOnce) {
    Show(_loadingText, false);
    // Show the download look or, at the end of the update, the loading look.
    InitCarouselImageIfHaveNot(progress);
    m_progress = progress;
    if (progress == 0) _loadingProcess->SetValue(MinBarValue);
    if (atOnce) ShowAtOnce(progress);
    ShowUpdateTexts(progress);
}

/// Shows the progress, size and remaining time of an update.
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

    // The text says "less than {0} minutes", so round up. Before the first estimate, it stays empty.
    const int minutes = m_remainingSeconds / 60 + 1;
    Write(hotFixProcessText, m_isRemainingTimeKnown ? Format("预计剩余时间：小于{0}分钟", minutes) : "");
}

void LoadingPanel::UpdateLoadingProcess(float progress, bool atOnce) {
    Show(_loadingText, true);
    if (progress == m_progress) return;

    EnsureLook(/*download=*/false);
    MoveBarTo(progress, atOnce);
    if (progress < 1) {
        m_textUpdater = &LoadingPanel::ShowLoadingText;
        return;
    }
    m_textUpdater = nullptr;
    Write(_loadingText, "加载完成");
    Write(processText, Format(Percentage, 100));
}

void LoadingPanel::UpdateDownloadProcess(float progress, bool keepLook, bool atOnce) {
    Show(_loadingText, false);
    Show(_hotFixLoadingText, true);
    // At the end of the download, this shows the loading look.
    if (!keepLook) InitCarouselImageIfHaveNot(progress);
    if (progress >= 1) {
        m_progress = progress;  // AnimateProgress() fills the bar
        ShowDownloadCompleted();
        m_textUpdater = nullptr;
        return;
    }

    MoveBarTo(progress, atOnce);
    m_textUpdater = &LoadingPanel::ShowDownloadText;
}

/// Lets the progress bar move to `progress`. With `atOnce`, the bar jumps there.
void LoadingPanel::MoveBarTo(float progress, bool atOnce) {
    m_progress = progress;
    // At the start, let the bar jump to the left. Otherwise, it would move back slowly.
    if (progress <= MinBarValue) {
        m_shownProgress = 0;
        _loadingProcess->SetValue(MinBarValue);
    }
    if (atOnce) ShowAtOnce(progress);
}

/// Shows in the panel's texts that a download has ended.
void LoadingPanel::ShowDownloadCompleted() {
    // Templates may lack one of these two texts. If there is only `_hotFixLoadingText`, it keeps its last
    // percentage.
    const bool hasBothTexts = _hotFixLoadingText && hotFixProcessText;
    if (hasBothTexts)
        Write(_hotFixLoadingText, "下载完成");
    else if (!_hotFixLoadingText)
        Write(hotFixProcessText, Format(Percentage, 100));
    Write(processText, Format(Percentage, 100));
}

void LoadingPanel::ShowLoadingText(int percent) {
    Write(_loadingText,
          percent < 90 ? "正在为您加载资源，请耐心等待..." : "加载即将完成，完成后将自动进入...");
    Write(processText, Format(Percentage, percent));
}

/// Shows the percentage of a download in a sentence. If the template has no text for the sentence, shows only
/// the number, in the other texts.
void LoadingPanel::ShowDownloadText(int percent) {
    if (_hotFixLoadingText) {
        Write(_hotFixLoadingText, Format("正在为您更新资源，已完成{0}%", percent));
    } else {
        Write(hotFixProcessText, Format(Percentage, percent));
        Write(processText, Format(Percentage, percent));
    }
}

/// Tells the renderer that the panel covers the screen in this frame, so the world behind it is drawn less
/// often. Does nothing in a headset, where the panel doesn't cover everything.
void LoadingPanel::DrawWorldLessOften() {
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
    DrawWorldLessOften();

    // Show the icon beside the destination as soon as the user is signed in.
    const bool isIconHidden = onTheWayIcon && !onTheWayIcon->Active();
    if (isIconHidden && HasDestination() && MetaCore::GlobalData::Instance().IsLogin())
        onTheWayIcon->SetActive(true);

    if (m_isTrackingDownload) TrackDownload();
    AnimateProgress();
    // Show the percentage. This calls ShowDownloadText() or ShowLoadingText().
    if (m_textUpdater) (this->*m_textUpdater)(Percent(m_shownProgress));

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

/// Estimates the remaining time once per second, until the download has ended. Called once per frame.
void LoadingPanel::TrackDownload() {
    m_downloadSeconds += engine::FrameTime();
    const bool isEstimateDue = m_downloadSeconds > static_cast<float>(m_nextEstimateSeconds);
    if (isEstimateDue) {
        ++m_nextEstimateSeconds;
        EstimateRemainingTime();
    }

    if (m_progress < 1) return;
    // The download has ended, so stop estimating.
    m_remainingSeconds = 0;
    m_isTrackingDownload = false;
}

/// Calculates the remaining time and the speed from the progress since the last estimate.
void LoadingPanel::EstimateRemainingTime() {
    const float progressMade = m_progress - m_lastEstimateProgress;
    // If the progress is lower than before, the download has started again. In that case, keep the last
    // estimate.
    if (progressMade > 0) {
        m_remainingSeconds =
            static_cast<int>((1 - m_progress) / progressMade * (m_downloadSeconds - m_lastEstimateSeconds));
        m_isRemainingTimeKnown = true;
    }
    // The last estimate was a second ago, so this is the speed per second.
    m_megabytesPerSecond = std::max(progressMade, 0.0f) * m_totalMegabytes;
    m_lastEstimateProgress = m_progress;
    m_lastEstimateSeconds = m_downloadSeconds;
}

/// Moves the progress bar towards the last progress that was set. Called once per frame.
void LoadingPanel::AnimateProgress() {
    // `m_shownProgress` and the bar follow `m_progress`. Near the end, if the percentage is visible, let them
    // catch up quickly: halve the remaining distance in each frame.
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
    // `loadingUI` contains the progress bar, so it has to be visible during a download as well.
    if (loadingUI && !loadingUI->Active() && m_shownProgress != 0) loadingUI->SetActive(true);
    _loadingProcess->SetValue(std::clamp(m_shownProgress, MinBarValue, 1.0f));
}

// ---- Sizes, versions and pictures

void LoadingPanel::OnStartDownload(float size) {
    m_totalMegabytes = size;
    m_downloadSeconds = m_lastEstimateProgress = m_lastEstimateSeconds = 0;
    m_nextEstimateSeconds = 1;
    m_isTrackingDownload = true;
    m_isRemainingTimeKnown = false;
    // Show the pictures that are shipped with the client, because they need no download.
    if (carouseImageNew) carouseImageNew->OpenMainAssetLoading(CarouseImage::EXPECTED_IMG_COUNT);
}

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

    engine::MessageBus& bus = engine::MessageBus::Get();
    // OnAfterFrame() then tells the user that the disk is full.
    const auto onDiskFull = [this](const engine::Message&) { m_hasDiskFilledUp = true; };
    bus.Subscribe(MetaCore::Message::Type::OnDiskFull, {this, onDiskFull}, engine::Immediately);

    // Start with the loading look.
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
    DrawWorldLessOften();
}

/// Sets the scaling of the canvas. That isn't possible in OnCreated(), because the panel isn't on a canvas
/// yet.
void LoadingPanel::OnStarted() { ChangeCanvas(carouselImage && carouselImage->Active()); }

void LoadingPanel::OnDestroyed() {
    --s_panelCount;
    // Restore the scaling, because other windows use the same canvas.
    if (m_canvasScaler) ChangeCanvas(/*download=*/false);
    // The panel's own tasks end now, so let the application run this one.
    APPFramework::Utility::App::Instance()->StartTask(ReenableWalking());
}

/// Lets the user walk with the keyboard again, after half a second.
engine::Task<> LoadingPanel::ReenableWalking() {
    co_await engine::Seconds(0.5);
    // Another panel may have opened meanwhile.
    if (s_panelCount == 0) engine::MessageBus::Get().Post(PlayerControlMessages::ConferenceEnableAWSD);
}

}  // namespace Telvo::Zuzi::QEL::Loading
