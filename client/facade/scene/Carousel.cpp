#include "client/facade/scene/Carousel.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "client/player/rig/Bezier.h"

using engine::Vector3;

Vector3 Bezier::N_OrderBezierLerp(const std::vector<Vector3>& controlPoints, float t) {
    // Keep this object in a static variable, so that its list isn't allocated several times per frame.
    static Telvo::VR::Bezier curve;
    curve.m_ctrlPoints = controlPoints;
    return curve.GetPos(t);
}

// --- Item

/// Shows a sprite on the image of a child object. Finds `image` there, unless an earlier call has done so.
void Item::Show(engine::Ref<engine::ui::Image>& image, const char* child,
                engine::Asset<engine::ui::Sprite> sprite) {
    if (!image) {
        if (const auto object = Owner().Find(child)) image = object->GetComponent<engine::ui::Image>();
    }
    if (image) image->SetSprite(std::move(sprite));
}

void Item::SetImageSprite(engine::Asset<engine::ui::Sprite> sprite) {
    Show(m_Img, "icon", std::move(sprite));
}
void Item::SetCaptionImageSprite(engine::Asset<engine::ui::Sprite> sprite) {
    Show(m_caption_Img, "Caption", std::move(sprite));
}

void Item::MoveTo(Vector3 position, double seconds) {
    m_move.Stop();
    if (seconds > 0) {
        m_move = engine::Tweens::Get().Start(
            engine::Sequence(this).Append(engine::Tween::MoveLocal(&Transform(), seconds, position)));
    } else {
        Transform().SetLocalPosition(position);
    }
}

// --- The carousel. Each item has a position on a curve, from 0 at its beginning to 1 at its end. The item
// stands at the x coordinate that the curve has there. In each step, all items move along the curve, usually
// towards its beginning. An item that leaves the curve comes back at the other end with another picture.

namespace {

// Directions for SetImageSprite().
constexpr int32_t NextPicture = 1, PreviousPicture = -1;

}  // namespace

/// Calls `visit` with each item and its index.
template <typename Visit>
void BezierController::ForEachItem(Visit visit) {
    for (size_t i = 0; content && i < content->Owner().ChildCount(); ++i) {
        if (const auto item = content->Owner().Child(i).GetComponent<Item>()) visit(*item, i);
    }
}

float BezierController::ItemX(const Item& item) const {
    return Bezier::N_OrderBezierLerp(bezierPointList, item.BezierT()).x;
}

/// Places the items on the curve, and starts to move them.
void BezierController::OnStarted() {
    m_line = GetComponent<engine::LineRenderer>();
    const size_t count = content ? content->Owner().ChildCount() : 0;
    if (count == 0) return;
    // Distance between neighbouring items on the curve. `offest` is an extra distance that the scene can set.
    space = offest + std::abs(rightDis - leftDis) / static_cast<float>(count);
    InitItem();
    // Stop a MoveItems() that is already running: if a script has called InitItem() earlier, OnEnabled() has
    // started one.
    m_steps.Stop();
    m_steps = StartTask(MoveItems());
}

void BezierController::OnEnabled() {
    if (InitSuccess) m_steps = StartTask(MoveItems());
}

/// Distributes the items along the curve, and gives each its first picture.
void BezierController::InitItem() {
    ForEachItem([this](Item& item, size_t i) {
        item.SetBezierT(leftDis + space * static_cast<float>(i));
        item.MoveTo({ItemX(item), 0, 0});
        SetImageSprite(NextPicture, item);
    });
    InitSuccess = true;
}

/// Moves all items one step further every `waitSeconds`. Never ends by itself.
engine::Task<> BezierController::MoveItems() {
    while (true) {
        co_await engine::Seconds(waitSeconds);
        ForEachItem([this](Item& item, size_t) { objMove(item); });
    }
}

/// Moves an item one step along the curve.
void BezierController::objMove(Item& item) {
    // Items usually move towards the beginning of the curve. The scene's setting `offest` changes the steps:
    // 1 makes them twice as long, and with values below -1, items move towards the end.
    constexpr float Step = 0.0675f;
    float position = item.BezierT() - Step * (offest + 1);

    // An item that has left the curve at the end comes back at the beginning.
    const bool isBeyondEnd = position >= 1;
    if (isBeyondEnd) {
        position = std::fmod(position, 1.0f);
        SetImageSprite(NextPicture, item);
    }

    // An item that has left the curve at the beginning comes back near the end, at `rightDis`.
    const bool isBeforeBeginning = position <= 0;
    if (isBeforeBeginning) {
        const float distanceBeyond = std::abs(std::fmod(position, 1.0f));
        position = rightDis - distanceBeyond;
        SetImageSprite(PreviousPicture, item);
    }
    item.SetBezierT(position);

    // Items that come back at the other end jump there, the others glide.
    constexpr float GlideSeconds = 2;
    const bool jumps = isBeyondEnd || isBeforeBeginning;
    item.MoveTo({ItemX(item), 0, 0}, jumps ? 0 : GlideSeconds);
}

void BezierController::SetImageSprite(int32_t direction, Item& item) {
    const auto count = static_cast<int32_t>(spriteList.size());
    if (count == 0) return;

    // `currentIndex` is -1 until an item has got a picture. From there, a step forwards leads to the first
    // picture. A step backwards has to start at 0, to lead to the last picture.
    const int32_t lowestStart = direction < 0 ? 0 : -1;
    const int32_t start = std::max(currentIndex, lowestStart);
    const int32_t step = std::clamp(direction, -1, 1);
    currentIndex = (start + step + count) % count;
    item.SetImageSprite(spriteList[static_cast<size_t>(currentIndex)]);

    // Scenes have to define five captions. If there are more pictures, the captions repeat.
    constexpr size_t CaptionCount = 5;
    const size_t caption = static_cast<size_t>(currentIndex) % CaptionCount;
    if (caption < captionSpriteList.size()) item.SetCaptionImageSprite(captionSpriteList[caption]);
}

void BezierController::Bezier_Creat() {
    if (!m_line) return;

    // The line shows only the first tenth of the curve, whose parameter `t` goes from 0 to 1. Like the items,
    // the line is horizontal: it only has the x coordinates of the curve.
    std::array<Vector3, 10> points;
    for (size_t i = 0; i < points.size(); ++i) {
        const float t = static_cast<float>(i + 1) * 0.01f;
        points[i] = Bezier::OnlyKeepX(Bezier::N_OrderBezierLerp(bezierPointList, t));
    }
    // This function runs in each frame, but the curve rarely changes.
    const bool hasChanged = !std::ranges::equal(points, m_line->Points());
    if (hasChanged) m_line->SetPoints({points.begin(), points.end()});
}
