#include "client/facade/scene/Carousel.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "client/player/rig/Bezier.h"

using engine::Vector3;

Vector3 Bezier::N_OrderBezierLerp(const std::vector<Vector3>& bezierPointList, float t) {
    // Keep this object in a static variable, so that its list isn't allocated several times per frame.
    static Telvo::VR::Bezier curve;
    curve.m_ctrlPoints = bezierPointList;
    return curve.GetPos(t);
}

// --- Item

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
    m_way.Stop();
    if (seconds > 0)
        m_way = engine::Tweens::Get().Start(
            engine::Sequence(this).Append(engine::Tween::MoveLocal(&Transform(), seconds, position)));
    else
        Transform().SetLocalPosition(position);
}

// --- The carousel

template <typename Visit>
void BezierController::ForEachItem(Visit visit) {
    for (size_t i = 0; content && i < content->Owner().ChildCount(); ++i) {
        if (const auto item = content->Owner().Child(i).GetComponent<Item>()) visit(*item, i);
    }
}

float BezierController::ItemX(const Item& item) const {
    return Bezier::N_OrderBezierLerp(bezierPointList, item.BezierT()).x;
}

void BezierController::OnStarted() {
    line = GetComponent<engine::LineRenderer>();
    const size_t count = content ? content->Owner().ChildCount() : 0;
    if (count == 0) return;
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

void BezierController::InitItem() {
    ForEachItem([this](Item& item, size_t i) {
        item.SetBezierT(leftDis + space * static_cast<float>(i));
        item.MoveTo({ItemX(item), 0, 0});
        SetImageSprite(1, item);
    });
    InitSuccess = true;
}

engine::Task<> BezierController::MoveItems() {
    while (true) {
        co_await engine::Seconds(waitSeconds);
        ForEachItem([this](Item& item, size_t) { objMove(item); });
    }
}

void BezierController::objMove(Item& item) {
    constexpr float Step = 0.0675f, GlideSeconds = 2;
    const float moved = item.BezierT() - Step * (offest + 1);
    const bool after = moved >= 1, before = std::fmod(moved, 1.0f) <= 0;
    item.SetBezierT(after ? std::fmod(moved, 1.0f) : moved);
    if (after) SetImageSprite(1, item);
    if (before) {
        item.SetBezierT(rightDis - std::abs(std::fmod(item.BezierT(), 1.0f)));
        SetImageSprite(-1, item);
    }
    item.MoveTo({ItemX(item), 0, 0}, after || before ? 0 : GlideSeconds);
}

void BezierController::SetImageSprite(int32_t dir, Item& item) {
    const auto count = static_cast<int32_t>(spriteList.size());
    if (count == 0) return;
    currentIndex = (std::max(currentIndex, dir < 0 ? 0 : -1) + (dir > 0) - (dir < 0) + count) % count;
    item.SetImageSprite(spriteList[static_cast<size_t>(currentIndex)]);
    constexpr size_t Captions = 5;
    const size_t caption = static_cast<size_t>(currentIndex) % Captions;
    if (caption < captionSpriteList.size()) item.SetCaptionImageSprite(captionSpriteList[caption]);
}

void BezierController::Bezier_Creat() {
    if (!line) return;
    std::array<Vector3, 10> points;
    for (size_t i = 0; i < points.size(); ++i)
        points[i] =
            Bezier::OnlyKeepX(Bezier::N_OrderBezierLerp(bezierPointList, static_cast<float>(i + 1) * 0.01f));
    if (!std::ranges::equal(points, line->Points())) line->SetPoints({points.begin(), points.end()});
}
