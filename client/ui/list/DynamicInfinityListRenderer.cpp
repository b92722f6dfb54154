#include "client/ui/list/DynamicInfinityListRenderer.h"

#include <cmath>

#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/base/Errors.h"
#include "engine/scene/Application.h"
#include "engine/ui/Canvas.h"

namespace Telvo::Zuzi::QEL::UI {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::RectangleTransform;
using engine::Vector2;
using engine::ui::ScrollView;

namespace {

/// Returns the object's rectangle. Throws if the object is null or isn't on a canvas.
RectangleTransform& RectangleOf(const engine::SceneObject* object) {
    return *engine::Maybe(RectangleTransform::Of(*engine::Maybe(object)));
}

int CeilDivide(int count, int by) { return (count + by - 1) / by; }

/// Rounds `line` down and limits it to the range from 0 to `limit`. Returns 0 for NaN.
int ClampLine(float line, int limit) { return line > 0 ? static_cast<int>(std::min<float>(line, limit)) : 0; }

}  // namespace

// --- Setting up

void DynamicInfinityListRenderer::InitRendererList(DynamicInfinityItem::Handler OnSelect,
                                                   DynamicInfinityItem::Handler OnUpdate,
                                                   engine::Delegate<void()> callback) {
    if (std::exchange(m_initStarted, true)) return;
    App::Instance()->StartTask(Prepare(this, std::move(OnSelect), std::move(OnUpdate), std::move(callback)));
}

engine::Task<> DynamicInfinityListRenderer::Prepare(Self self, DynamicInfinityItem::Handler OnSelect,
                                                    DynamicInfinityItem::Handler OnUpdate,
                                                    engine::Delegate<void()> callback) {
    // Wait for the end of the frame, because the layout has set the size of the viewport by then.
    do {
        co_await engine::EndOfFrame();
        if (!self) co_return;
    } while (!self->IsMonoIni);
    self->ReadSizes();
    self->MakeItems(OnSelect, OnUpdate);
    self->Rebuild(self->mRendererCount);
    self->mHasInited = true;
    if (callback) callback();
}

void DynamicInfinityListRenderer::ReadSizes() {
    if (RowCount < 1 || BlockLength() <= 0)
        throw engine::InvalidArgumentError(
            "A list needs at least one cell per line, and cells with a size above 0");
    mRectTransformContainer = RectangleTransform::Of(Owner());
    const engine::SceneObject* viewport = Owner().Parent();
    mMaskSize = RectangleOf(viewport).Size();
    ContentSize = Content().Size();
    if (const auto scaler = Owner().GetComponentAbove<engine::ui::CanvasScaler>())
        UICanvasStandardSize = scaler->referenceResolution;
    mScrollRect = viewport->GetComponent<ScrollView>();
    for (const auto& [place, name] : ExtralDatas) {
        const auto other = name == "mScrollRect" && place ? place->GetComponent<ScrollView>() : nullptr;
        if (other) mScrollRect = other;
    }
    // Add only the padding at right angles to the direction of scrolling. Rebuild() adds the padding along
    // that direction.
    Content().SetSize(ContentSize + (isHorizontal ? Vector2{0, topPadding} : Vector2{leftPadding, 0}));
}

void DynamicInfinityListRenderer::MakeItems(const DynamicInfinityItem::Handler& OnSelect,
                                            const DynamicInfinityItem::Handler& OnUpdate) {
    if (!RenderGO->GetComponent<DynamicInfinityItem>())
        throw std::logic_error("Render must extend DynamicInfinityItem");
    const auto lines = static_cast<int>(std::ceil(ScrollAxisLength(mMaskSize) / BlockLength())) + 1;
    mRendererCount = RowCount * lines;
    while (mList_items.size() < static_cast<size_t>(mRendererCount)) {
        engine::SceneObject* view = engine::Instantiate(*RenderGO, &Owner());
        view->Transform().SetLocalRotation({});
        view->Transform().SetLocalScale(engine::Vector3::One());
        view->SetLayer(Owner().Layer());
        const auto item = view->GetComponent<DynamicInfinityItem>();
        item->OnSelectHandler = OnSelect;
        item->OnUpdateDataHandler = OnUpdate;
        mList_items.emplace_back(item);
    }
}

/// Adapts the list to the viewport, whose size changes with the window's size or when the phone is turned.
void DynamicInfinityListRenderer::UpdateViewportSize() {
    const Vector2 size = RectangleOf(Owner().Parent()).Size();
    if (size == mMaskSize) return;
    mMaskSize = size;
    const DynamicInfinityItem& one = *mList_items.front();
    MakeItems(one.OnSelectHandler, one.OnUpdateDataHandler);
    Rebuild(Count());
}

/// Places the item view so that its upper left corner is at the entry's position, wherever the view's pivot
/// is.
void DynamicInfinityListRenderer::PlaceItem(DynamicInfinityItem& item, int index) const {
    RectangleTransform& view = RectangleOf(&item.Owner());
    const int line = index / RowCount, column = index % RowCount;
    const float x = GetBlockSizeX() * static_cast<float>(isHorizontal ? line : column);
    const float y = GetBlockSizeY() * static_cast<float>(isHorizontal ? column : line);
    view.SetAnchoredPosition3D({x + view.Pivot().x * CellSize.x, -y - (1 - view.Pivot().y) * CellSize.y, 0});
    if (!isHorizontal) view.SetWidth(GetScaledCellSizeX());
}

RectangleTransform& DynamicInfinityListRenderer::Content() const {
    if (!mRectTransformContainer) throw std::logic_error("未提前初始化InitRendererList");
    return *mRectTransformContainer;
}

void DynamicInfinityListRenderer::ReScaleItem() {
    ContentSize = Content().Size();
    if (isHorizontal) return;
    for (const auto& item : mList_items) RectangleOf(&item->Owner()).SetWidth(GetScaledCellSizeX());
}

float DynamicInfinityListRenderer::GetScaledCellSizeX() const {
    const auto columns = static_cast<float>(RowCount);
    return (ContentSize.x - SpacingSize.x * (columns - 1)) / columns;
}

// --- Entries

void DynamicInfinityListRenderer::SetDataProvider(std::shared_ptr<DataProvider> datas) {
    Reposition();
    Rebuild(datas ? datas->Count() : 0);
    mDataProviders = std::move(datas);
}

void DynamicInfinityListRenderer::RefreshDataProvider() {
    if (!mDataProviders) throw std::logic_error("dataProviders 为空！请先使用SetDataProvider ");
    Rebuild(Count());
    if (CeilDivide(mRendererCount, RowCount) - 2 >= CeilDivide(Count(), RowCount)) Reposition();
}

void DynamicInfinityListRenderer::Rebuild(int count) {
    const float length = static_cast<float>(CeilDivide(count, RowCount)) * BlockLength();
    if (isHorizontal) {
        Content().SetWidth(leftPadding + length);
        mScrollRect->horizontal = true;
    } else {
        Content().SetHeight(topPadding + length);
        mScrollRect->vertical = topPadding + length > mMaskSize.y;
    }
    // If the list has become shorter, it may have scrolled beyond its new end, so move it back.
    Content().SetAnchoredPosition(PositionAt(ScrollOffset()));
    m_placeCount = count;
    for (const auto& item : mList_items) item->SetDRect(std::nullopt);
}

DynamicRect DynamicInfinityListRenderer::EntryRect(int index) const {
    const auto line = static_cast<float>(index / RowCount), column = static_cast<float>(index % RowCount);
    if (isHorizontal)
        return {-line * GetBlockSizeX() - CellSize.x, column * GetBlockSizeY(), CellSize.x, CellSize.y,
                index};
    return {column * GetScaledBlockSizeX(), -line * GetBlockSizeY() - CellSize.y, GetScaledCellSizeX(),
            CellSize.y, index};
}

engine::Rectangle DynamicInfinityListRenderer::VisibleRect() const {
    const float low = -ScrollOffset() - ScrollAxisLength(mMaskSize);
    return {isHorizontal ? low : 0, isHorizontal ? 0 : low, mMaskSize.x, mMaskSize.y};
}

void DynamicInfinityListRenderer::OnAfterFrame() {
    if (!mHasInited || !mDataProviders) return;
    UpdateViewportSize();
    const engine::Rectangle mask = VisibleRect();
    // Check only the lines that can be visible, and one more at each end. Overlaps() then finds out which of
    // their entries really are visible.
    const int lines = CeilDivide(m_placeCount, RowCount);
    const int first = ClampLine((ScrollOffset() - ScrollAxisLength(CellSize)) / BlockLength() - 1, lines);
    const int behind = ClampLine((ScrollOffset() + ScrollAxisLength(mMaskSize)) / BlockLength() + 2, lines);
    for (int index = first * RowCount; index < std::min(behind * RowCount, m_placeCount); ++index) {
        if (EntryRect(index).Overlaps(mask) && !IsShown(index)) ShowEntry(index, mask);
    }
    for (const auto& item : mList_items) {
        if (item->DRect() && !item->DRect()->Overlaps(mask)) item->SetDRect(std::nullopt);
    }
}

bool DynamicInfinityListRenderer::IsShown(int index) const {
    return std::any_of(mList_items.begin(), mList_items.end(),
                       [=](const auto& item) { return item->DRect() && item->DRect()->Index == index; });
}

/// Shows the entry in a free item view: one that is hidden, or one that has just left the viewport and hasn't
/// been hidden yet.
void DynamicInfinityListRenderer::ShowEntry(int index, const engine::Rectangle& mask) {
    const auto free = std::find_if(mList_items.begin(), mList_items.end(), [&](const auto& item) {
        return !item->DRect() || !item->DRect()->Overlaps(mask);
    });
    if (free == mList_items.end()) throw std::logic_error("Error");
    DynamicInfinityItem& item = **free;
    item.SetDRect(EntryRect(index));
    PlaceItem(item, index);
    if (index < Count()) item.SetData(mDataProviders->At(index));
}

// --- Scrolling

float DynamicInfinityListRenderer::ScrollOffset() const {
    const Vector2 position = Content().AnchoredPosition();
    return isHorizontal ? -position.x : position.y;
}

void DynamicInfinityListRenderer::Reposition() {
    RectangleTransform& content = Content();
    mScrollRect->StopMovement();
    m_Coroutine.Stop();
    content.SetAnchoredPosition({content.AnchoredPosition().x, 0});
}

Vector2 DynamicInfinityListRenderer::GetMaxScrollPosition() const {
    return Content().Size() - RectangleOf(&mScrollRect->Owner()).Size();
}

void DynamicInfinityListRenderer::CheckIndex(int index) const {
    if (index < 0 || index >= Count())
        throw engine::InvalidArgumentError(engine::Format("Locate Index Error {0}", index));
}

void DynamicInfinityListRenderer::LocateRenderItemAtTarget(const engine::Payload& target, float delay) {
    LocateRenderItemAtIndex(mDataProviders ? mDataProviders->IndexOf(target) : -1, delay);
}

void DynamicInfinityListRenderer::LocateRenderItemAtIndex(int index, float delay) {
    CheckIndex(index);
    const int limit = Count() + 2 * RowCount - mRendererCount;
    const int first = std::max(0, std::min(index, limit));
    const float extra = first == limit ? ScrollAxisLength(SpacingSize) : 0;
    ScrollTo(static_cast<float>(first / RowCount) * BlockLength() - extra, delay);
}

void DynamicInfinityListRenderer::LocateRenderItemAtIndexOld(int index, float delay) {
    CheckIndex(index);
    const int first = std::max(0, std::min(index, Count() - mRendererCount + 2));
    ScrollTo(static_cast<float>(first / RowCount) * BlockLength(), delay);
}

void DynamicInfinityListRenderer::LocateRenderItemAtIndex(const engine::Payload& target, float delay) {
    const int index = mDataProviders ? mDataProviders->IndexOf(target) : -1;
    if (index < 0) return LoggerUtils::LogError(engine::Format("Locate Index Error {0}", index));
    const int line = index / RowCount;
    if (isHorizontal) return ScrollTo(static_cast<float>(line) * BlockLength(), delay);
    // Scroll until the entry is near the bottom of the viewport. An entry on the first lines can't get there,
    // so return to the beginning of the list for it, unless it's visible already.
    const float beyond = static_cast<float>(line + 1) - std::floor(mMaskSize.y / BlockLength());
    if (beyond >= 1)
        ScrollTo((beyond + 0.5f) * BlockLength(), delay);
    else if (!IsShown(index))
        ScrollTo(0, delay);
}

/// Returns the content's position for this scroll distance. Limits the distance to the two ends of the list,
/// because nothing would move the content back from beyond an end.
Vector2 DynamicInfinityListRenderer::PositionAt(float scrolled) const {
    scrolled = std::max(0.0f, std::min(scrolled, ScrollAxisLength(GetMaxScrollPosition())));
    const Vector2 position = Content().AnchoredPosition();
    return isHorizontal ? Vector2{-scrolled, position.y} : Vector2{position.x, scrolled};
}

void DynamicInfinityListRenderer::ScrollTo(float scrolled, float delay) {
    mScrollRect->StopMovement();
    m_Coroutine.Stop();
    m_Coroutine = App::Instance()->StartTask(AnimateScroll(this, PositionAt(scrolled), delay));
}

engine::Task<> DynamicInfinityListRenderer::AnimateScroll(Self self, Vector2 target, float delay) {
    const Vector2 start = self->Content().AnchoredPosition();
    float elapsed = 0;
    do {
        co_await engine::EndOfFrame();
        if (!self) co_return;
        elapsed += engine::FrameTime();
        self->Content().SetAnchoredPosition(elapsed < delay ? start + (target - start) * (elapsed / delay)
                                                            : target);
    } while (elapsed < delay);
}

}  // namespace Telvo::Zuzi::QEL::UI
