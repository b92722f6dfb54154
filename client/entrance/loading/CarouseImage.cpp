#include "client/entrance/loading/CarouseImage.h"

#include <algorithm>
#include <cmath>

#include "client/core/Lang.h"
#include "client/entrance/loading/Utils.h"
#include "engine/assets/Resources.h"
#include "engine/render/Texture.h"
#include "engine/scene/Application.h"
#include "engine/ui/ScreenSpace.h"
#include "engine/ui/layout/Layout.h"

namespace Telvo::Zuzi::QEL::Loading {

using engine::Vector2;

namespace {

/// The pictures stop scrolling once their position, from 0 to 1, is this close to the goal.
constexpr float Tolerance = 0.001f;

/// Returns the middle part of the picture, cut to the same aspect ratio as `place`.
engine::Asset<engine::ui::Sprite> CropToAspect(Vector2 place,
                                               const engine::Asset<engine::ui::Sprite>& picture) {
    if (!picture || !picture->texture) return picture;
    auto cut = engine::ui::Sprite::Of(picture->texture);
    const Vector2 whole{static_cast<float>(cut->texture->Width()),
                        static_cast<float>(cut->texture->Height())};
    const Vector2 part = place * std::min(whole.x / place.x, whole.y / place.y);
    cut->part = {(whole.x - part.x) / 2, (whole.y - part.y) / 2, part.x, part.y};
    return cut;
}

}  // namespace

// ---- Picture sets

CarouseImage::Loads CarouseImage::Fetch(const std::string& folder, int count) {
    Loads loads;
    for (int i = 1; i <= std::min(count, EXPECTED_IMG_COUNT); ++i) {
        loads.push_back(engine::Catalog::OfClient().LoadAsset<engine::ui::Sprite>(
            engine::Format("mobile/NewLoadIngPanel/CarouseImages/{0}/{1}.jpg", folder, i)));
    }
    return loads;
}

void CarouseImage::OpenPersonalSpaceLoading(int count, std::vector<std::string> texts) {
    OpenLoading(PERSONAL_SPACE, count, std::move(texts));
}

void CarouseImage::OpenBigWorldLoading(int count, std::vector<std::string> texts) {
    OpenLoading(BIGWORLD, count, std::move(texts));
}

void CarouseImage::OpenLoading(const std::string& folder, int count, std::vector<std::string> texts) {
    guideTextList = std::move(texts);
    // Show a placeholder only if there are no pictures yet. Otherwise, the old pictures stay visible until
    // the new ones have loaded.
    Show(personalSpacePreview, !HasStrip() && folder == PERSONAL_SPACE);
    Show(bigworldPreivew, !HasStrip() && folder != PERSONAL_SPACE);
    handles = Fetch(folder, count);
    bgSprites.assign(handles.size(), Sprite());
    m_hasNewPictures = true;
    StartSetup();
}

void CarouseImage::OpenMainAssetLoading(int count) {
    handles.clear();
    guideTextList.clear();
    for (int i = 1; i <= EXPECTED_IMG_COUNT; ++i) {
        guideTextList.push_back(
            MetaCore::Lang::Instance().FormatString(engine::Format("carouse_guide_text_{0}", i)));
    }
    bgSprites.clear();
    for (int i = 1; i <= std::min(count, EXPECTED_IMG_COUNT); ++i) {
        bgSprites.push_back(
            engine::Resources::Load<engine::ui::Sprite>(engine::Format("NewLoadingPanel/MainAsset/{0}", i)));
    }
    m_hasNewPictures = true;
    StartSetup();
}

void CarouseImage::StartSetup() {
    // If the carousel has stopped between two pictures, scroll to the current one at once: the old pictures
    // may stay visible until the new ones have loaded.
    if (HasStrip()) scrollRect->SetHorizontalPosition(PositionOf(curImgIndex));
    StopMoving();
    setImg.Stop();
    m_isSettingUp = true;
    curImgIndex = 1;
    Owner().SetActive(true);
    // SetActive() may have started the task already, in OnEnabled().
    if (ActiveAndEnabled() && !setImg.Running()) setImg = StartTask(SetImages());
}

void CarouseImage::CloseLoading() {
    setImg.Stop();
    m_isSettingUp = false;
    StopMoving();
    Owner().SetActive(false);
    if (carouseImgBg) carouseImgBg->SetEnabled(true);
    Show(bg1, true);
    for (const auto& image : images) image->SetSprite(nullptr);
    bgSprites.clear();
    handles.clear();
    m_size = {};
}

// ---- The strip

engine::Task<> CarouseImage::SetImages() {
    /// Minimum time for which pictures are shown, in seconds. Faster changes would look like flickering.
    constexpr double MinSeconds = 1;
    const engine::Clock& clock = engine::Application::Get().clock;
    // If a picture can't be loaded, its place stays empty.
    for (size_t i = 0; i < handles.size(); ++i) {
        co_await handles[i];
        bgSprites[i] = handles[i]->Result();
        // If no pictures are visible yet, show the first one as soon as it has loaded, and the others later.
        if (i == 0 && !HasStrip()) co_await ShowStrip();
    }
    if (bgSprites.empty()) co_return;
    while (m_hasNewPictures && HasStrip() && clock.UnscaledTime() < m_shownSince + MinSeconds)
        co_await engine::NextFrame();
    co_await ShowStrip();
}

engine::Task<> CarouseImage::ShowStrip() {
    const engine::RectangleTransform& own = *engine::RectangleTransform::Of(Owner());
    while (own.Size().x <= 0 || own.Size().y <= 0) co_await engine::NextFrame();
    if (std::exchange(m_hasNewPictures, false))
        m_shownSince = engine::Application::Get().clock.UnscaledTime();
    MakeStrip(own.Size());
}

void CarouseImage::MakeStrip(Vector2 place) {
    m_size = place;
    imgCount = static_cast<int>(bgSprites.size());
    // Make the pictures slightly larger than the carousel, so that there is no gap between two of them.
    const Vector2 size = place + Vector2{16, 9};
    for (size_t i = 0; i < images.size(); ++i) {
        const bool last = i + 1 == images.size();
        images[i]->Rectangle().SetSize(size);
        images[i]->Owner().SetActive(i <= bgSprites.size() || last);
        const size_t picture = i == 0 ? bgSprites.size() - 1 : last ? 0 : i - 1;
        if (picture < bgSprites.size()) images[i]->SetSprite(CropToAspect(size, bgSprites[picture]));
        images[i]->SetEnabled(true);
    }
    // The content needs its width before it can scroll, so compute the layout now.
    engine::ui::Layout::RebuildNow(*scrollRect->Content());
    scrollRect->SetHorizontalPosition(PositionOf(curImgIndex));
    ShowDots();
    ShowGuideText();
    if (carouseImgBg) carouseImgBg->SetEnabled(false);
    if (const auto surface = GetComponent<engine::ui::Image>()) surface->SetColour({1, 1, 1, 0});
    for (const auto& cover : {bg1, bigworldPreivew, personalSpacePreview}) Show(cover, false);
    m_isSettingUp = false;
}

void CarouseImage::OnFrame() {
    if (m_isSettingUp) return;
    // Set up the pictures again if the carousel's size has changed, for example with the window.
    if (engine::RectangleTransform::Of(Owner())->Size() != m_size) return StartSetup();
    if (imgCount == 1 || isMoving || isDragging) return;
    timer += engine::FrameTime();
    if (timer <= CAROUSE_INTERVAL) return;
    timer = 0;
    moveImg = StartTask(MoveImage(true));
}

engine::Task<> CarouseImage::MoveImage(bool isNext) {
    isMoving = true;
    const int place = curImgIndex + (isNext ? 1 : -1);
    const float goal = PositionOf(place);
    SetCurImgIndex(place);
    if (imgCount > 1) ShowDots();
    ShowGuideText();
    for (float position = scrollRect->HorizontalPosition(); std::abs(position - goal) > Tolerance;) {
        const float seconds = engine::FrameTime();
        position += (goal - position) * std::clamp(seconds * 10, 0.0f, 0.25f);
        scrollRect->SetHorizontalPosition(position);
        co_await engine::NextFrame();
    }
    // Before the first picture is a copy of the last one, and behind the last one a copy of the first. If
    // such a copy is visible now, jump to the original.
    scrollRect->SetHorizontalPosition(PositionOf(curImgIndex));
    isMoving = false;
}

void CarouseImage::SetCurImgIndex(int index) {
    if (index > imgCount) index -= imgCount;
    if (index <= 0) index += imgCount;
    curImgIndex = index;
}

void CarouseImage::ShowDots() {
    for (size_t i = 0; i < dots.size(); ++i) {
        const int picture = static_cast<int>(i) + 1;
        dots[i]->SetActive(picture <= imgCount);
        dots[i]->Find("Selected")->SetActive(picture == curImgIndex);
        dots[i]->Find("Normal")->SetActive(picture != curImgIndex);
    }
    if (!dots.empty()) dots[0]->Parent()->SetActive(imgCount > 1);
}

void CarouseImage::ShowGuideText() {
    if (!guideText) return;
    const size_t index = static_cast<size_t>(curImgIndex);
    guideText->Owner().SetActive(index <= guideTextList.size());
    if (index <= guideTextList.size()) guideText->SetText(guideTextList[index - 1]);
}

void CarouseImage::StopMoving() {
    moveImg.Stop();
    isMoving = isDragging = false;
    timer = 0;
}

void CarouseImage::OnEnabled() {
    if (m_isSettingUp) setImg = StartTask(SetImages());
}

void CarouseImage::OnDisabled() {
    if (!m_isSettingUp) scrollRect->SetHorizontalPosition(PositionOf(curImgIndex));
    StopMoving();
}

// ---- Swipes

void CarouseImage::OnBeginDrag(engine::ui::PointerData& data) {
    if (imgCount == 1) return;
    isDragging = true;
    startDragPos = data.position.x;
}

void CarouseImage::OnDrag(engine::ui::PointerData& data) {
    engine::RectangleTransform* content = scrollRect->Content();
    if (imgCount == 1 || isMoving || m_isSettingUp || !content) return;
    const engine::RectangleTransform& own = *engine::RectangleTransform::Of(Owner());
    const auto from = engine::ui::ScreenToLocal(own, data.position - data.delta, data.PressCamera());
    const auto to = engine::ui::ScreenToLocal(own, data.position, data.PressCamera());
    if (from && to) content->SetAnchoredPosition(content->AnchoredPosition() + Vector2{to->x - from->x, 0});
}

void CarouseImage::OnEndDrag(engine::ui::PointerData& data) {
    if (imgCount == 1) return;
    isDragging = false;
    timer = 0;
    if (!isMoving && !m_isSettingUp) moveImg = StartTask(MoveImage(data.position.x < startDragPos));
}

}  // namespace Telvo::Zuzi::QEL::Loading
