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

/// Returns the middle part of the picture, with the aspect ratio of `size`.
engine::Asset<engine::ui::Sprite> CropToAspect(Vector2 size,
                                               const engine::Asset<engine::ui::Sprite>& picture) {
    if (!picture || !picture->texture) return picture;
    auto cropped = engine::ui::Sprite::Of(picture->texture);
    const Vector2 full{static_cast<float>(cropped->texture->Width()),
                       static_cast<float>(cropped->texture->Height())};
    const Vector2 part = size * std::min(full.x / size.x, full.y / size.y);
    cropped->part = {(full.x - part.x) / 2, (full.y - part.y) / 2, part.x, part.y};
    return cropped;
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
    m_texts = std::move(texts);
    // Show a placeholder only if there are no pictures yet. Otherwise, the old pictures stay visible until
    // the new ones have loaded.
    Show(personalSpacePreview, !HasStrip() && folder == PERSONAL_SPACE);
    Show(bigworldPreivew, !HasStrip() && folder != PERSONAL_SPACE);
    m_loads = Fetch(folder, count);
    // SetImages() fills in each picture when it has loaded.
    m_pictures.assign(m_loads.size(), Sprite());
    m_hasNewPictures = true;
    StartSetup();
}

void CarouseImage::OpenMainAssetLoading(int count) {
    m_loads.clear();
    m_texts.clear();
    for (int i = 1; i <= EXPECTED_IMG_COUNT; ++i) {
        m_texts.push_back(
            MetaCore::Lang::Instance().FormatString(engine::Format("carouse_guide_text_{0}", i)));
    }

    m_pictures.clear();
    for (int i = 1; i <= std::min(count, EXPECTED_IMG_COUNT); ++i) {
        m_pictures.push_back(
            engine::Resources::Load<engine::ui::Sprite>(engine::Format("NewLoadingPanel/MainAsset/{0}", i)));
    }
    m_hasNewPictures = true;
    StartSetup();
}

/// Starts to set up the carousel for new pictures or for a new size. The pictures must have been requested
/// already.
void CarouseImage::StartSetup() {
    // If the carousel has stopped between two pictures, scroll to the current one at once: the old pictures
    // may stay visible until the new ones have loaded.
    if (HasStrip()) scrollRect->SetHorizontalPosition(PositionOf(m_currentPicture));
    StopMoving();
    m_setupTask.Stop();

    m_isSettingUp = true;
    m_currentPicture = 1;
    Owner().SetActive(true);
    // SetActive() may have started the task already, in OnEnabled().
    if (ActiveAndEnabled() && !m_setupTask.Running()) m_setupTask = StartTask(SetImages());
}

void CarouseImage::CloseLoading() {
    m_setupTask.Stop();
    m_isSettingUp = false;
    StopMoving();
    Owner().SetActive(false);

    // Cover the strip until the next pictures are there.
    if (carouseImgBg) carouseImgBg->SetEnabled(true);
    Show(bg1, true);

    // Release the old pictures.
    for (const auto& image : images) image->SetSprite(nullptr);
    m_pictures.clear();
    m_loads.clear();
    m_setupSize = {};  // HasStrip() returns false from now on
}

// ---- The strip
//
// The strip shows a copy of the last picture, then all pictures, then a copy of the first one. The pictures
// are numbered from 1, so the copies have the numbers 0 and `m_pictureCount` + 1.

/// Waits until the pictures have loaded, then shows them.
engine::Task<> CarouseImage::SetImages() {
    // If a picture can't be loaded, its place stays empty.
    for (size_t i = 0; i < m_loads.size(); ++i) {
        co_await m_loads[i];
        m_pictures[i] = m_loads[i]->Result();
        // If no pictures are visible yet, show the first one as soon as it has loaded, and the others later.
        if (i == 0 && !HasStrip()) co_await ShowStrip();
    }
    if (m_pictures.empty()) co_return;

    // If other pictures are visible, keep them for this minimum time, in seconds. Faster changes would look
    // like flickering.
    constexpr double MinSeconds = 1;
    const engine::Clock& clock = engine::Application::Get().clock;
    while (m_hasNewPictures && HasStrip() && clock.UnscaledTime() < m_shownSince + MinSeconds)
        co_await engine::NextFrame();
    co_await ShowStrip();
}

/// Arranges the pictures side by side, and makes them visible.
engine::Task<> CarouseImage::ShowStrip() {
    const engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(Owner());
    // Wait until the layout has given the carousel a size.
    while (rectangle.Size().x <= 0 || rectangle.Size().y <= 0) co_await engine::NextFrame();
    if (m_hasNewPictures) {
        // The first of the new pictures appears now. SetImages() keeps them for a minimum time from here on.
        m_hasNewPictures = false;
        m_shownSince = engine::Application::Get().clock.UnscaledTime();
    }
    MakeStrip(rectangle.Size());
}

/// Arranges the pictures side by side in a strip, which is scrolled to show one of them.
void CarouseImage::MakeStrip(Vector2 carouselSize) {
    m_setupSize = carouselSize;
    m_pictureCount = static_cast<int>(m_pictures.size());

    // Make the pictures slightly larger than the carousel, so that there is no gap between two of them.
    const Vector2 size = carouselSize + Vector2{16, 9};
    for (size_t i = 0; i < images.size(); ++i) {
        const bool isLast = i + 1 == images.size();
        images[i]->Rectangle().SetSize(size);
        // The first and the last image show copies, for going round endlessly. If there are fewer pictures
        // than images between them, hide the unused ones.
        const bool isUsed = i <= m_pictures.size() || isLast;
        images[i]->Owner().SetActive(isUsed);
        const size_t picture = PictureIndexOf(i);
        if (picture < m_pictures.size()) images[i]->SetSprite(CropToAspect(size, m_pictures[picture]));
        images[i]->SetEnabled(true);
    }

    // The content needs its width before it can scroll, so compute the layout now.
    engine::ui::Layout::RebuildNow(*scrollRect->Content());
    scrollRect->SetHorizontalPosition(PositionOf(m_currentPicture));
    ShowDots();
    ShowGuideText();

    // Uncover the pictures.
    if (carouseImgBg) carouseImgBg->SetEnabled(false);
    if (const auto background = GetComponent<engine::ui::Image>()) background->SetColour({1, 1, 1, 0});
    for (const auto& cover : {bg1, bigworldPreivew, personalSpacePreview}) Show(cover, false);
    m_isSettingUp = false;
}

/// Returns the index in `m_pictures` of the picture that `images[image]` shows. The index may be out of
/// range, because there can be more images than pictures.
size_t CarouseImage::PictureIndexOf(size_t image) const {
    // The strip starts with a copy of the last picture, and ends with a copy of the first one.
    if (image == 0) return m_pictures.size() - 1;
    if (image + 1 == images.size()) return 0;
    return image - 1;
}

void CarouseImage::OnFrame() {
    if (m_isSettingUp) return;
    // Set up the pictures again if the carousel's size has changed, for example with the window.
    const bool hasNewSize = engine::RectangleTransform::Of(Owner())->Size() != m_setupSize;
    if (hasNewSize) {
        StartSetup();
        return;
    }

    // Move on to the next picture from time to time.
    if (m_pictureCount == 1 || m_isMoving || m_isSwiping) return;
    m_secondsSinceMove += engine::FrameTime();
    if (m_secondsSinceMove <= CAROUSE_INTERVAL) return;
    m_secondsSinceMove = 0;
    m_moveTask = StartTask(MoveImage(/*isNext=*/true));
}

/// Scrolls to the next or, if `isNext` is false, to the previous picture.
engine::Task<> CarouseImage::MoveImage(bool isNext) {
    m_isMoving = true;
    // This may be the copy before the first picture or behind the last one.
    const int neighbour = m_currentPicture + (isNext ? 1 : -1);
    const float goal = PositionOf(neighbour);
    SetCurrentPicture(neighbour);
    if (m_pictureCount > 1) ShowDots();
    ShowGuideText();

    float position = scrollRect->HorizontalPosition();
    while (std::abs(position - goal) > Tolerance) {
        // Cover a share of the remaining distance in each frame, so that the movement slows down.
        const float share = std::clamp(engine::FrameTime() * 10, 0.0f, 0.25f);
        position += (goal - position) * share;
        scrollRect->SetHorizontalPosition(position);
        co_await engine::NextFrame();
    }

    // Before the first picture is a copy of the last one, and behind the last one a copy of the first. If
    // such a copy is visible now, jump to the original.
    scrollRect->SetHorizontalPosition(PositionOf(m_currentPicture));
    m_isMoving = false;
}

void CarouseImage::SetCurrentPicture(int index) {
    // Go on with the first picture after the last one, and the other way round.
    if (index > m_pictureCount) index -= m_pictureCount;
    if (index <= 0) index += m_pictureCount;
    m_currentPicture = index;
}

void CarouseImage::ShowDots() {
    for (size_t i = 0; i < dots.size(); ++i) {
        const int picture = static_cast<int>(i) + 1;
        dots[i]->SetActive(picture <= m_pictureCount);
        dots[i]->Find("Selected")->SetActive(picture == m_currentPicture);
        dots[i]->Find("Normal")->SetActive(picture != m_currentPicture);
    }
    if (!dots.empty()) dots[0]->Parent()->SetActive(m_pictureCount > 1);
}

void CarouseImage::ShowGuideText() {
    if (!guideText) return;
    const size_t number = static_cast<size_t>(m_currentPicture);
    const bool hasText = number <= m_texts.size();
    guideText->Owner().SetActive(hasText);
    if (hasText) guideText->SetText(m_texts[number - 1]);
}

void CarouseImage::StopMoving() {
    m_moveTask.Stop();
    m_isMoving = m_isSwiping = false;
    m_secondsSinceMove = 0;
}

void CarouseImage::OnCreated() {
    // The pictures get their size from the carousel's rectangle, so it can't work without one.
    if (engine::RectangleTransform::Of(Owner())) return;
    engine::LogError("CarouseImage needs a RectangleTransform, but \"{0}\" has a plain Transform",
                     Owner().Name());
    SetEnabled(false);
}

void CarouseImage::OnEnabled() {
    // Start the setup that was requested or interrupted while the carousel was hidden.
    if (m_isSettingUp) m_setupTask = StartTask(SetImages());
}

void CarouseImage::OnDisabled() {
    // A movement ends now, so don't stay between two pictures.
    if (!m_isSettingUp) scrollRect->SetHorizontalPosition(PositionOf(m_currentPicture));
    StopMoving();
}

// ---- Swipes

void CarouseImage::OnBeginDrag(engine::ui::PointerData& data) {
    if (m_pictureCount == 1) return;
    m_isSwiping = true;
    m_swipeStart = data.position.x;
}

void CarouseImage::OnDrag(engine::ui::PointerData& data) {
    engine::RectangleTransform* content = scrollRect->Content();
    if (m_pictureCount == 1 || m_isMoving || m_isSettingUp || !content) return;

    // Move the pictures sideways, together with the finger.
    const engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(Owner());
    const auto from = engine::ui::ScreenToLocal(rectangle, data.position - data.delta, data.PressCamera());
    const auto to = engine::ui::ScreenToLocal(rectangle, data.position, data.PressCamera());
    if (from && to) content->SetAnchoredPosition(content->AnchoredPosition() + Vector2{to->x - from->x, 0});
}

/// Scrolls to the next or the previous picture after a swipe.
void CarouseImage::OnEndDrag(engine::ui::PointerData& data) {
    if (m_pictureCount == 1) return;
    m_isSwiping = false;
    m_secondsSinceMove = 0;
    // Ignore the swipe if the pictures are scrolling already, or are about to be replaced.
    if (m_isMoving || m_isSettingUp) return;
    const bool wasSwipedLeft = data.position.x < m_swipeStart;
    m_moveTask = StartTask(MoveImage(/*isNext=*/wasSwipedLeft));
}

}  // namespace Telvo::Zuzi::QEL::Loading
