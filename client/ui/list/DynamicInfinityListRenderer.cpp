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

// A line is a row of a vertical list, or a column of a horizontal one. It has `RowCount` cells, one for each
// entry. Only the visible entries have an item view. When an entry scrolls out of the viewport, its item view
// moves to an entry that scrolls in. EntryRect() and VisibleRect() only serve to find out which entries are
// visible; PlaceItem() positions the item views.

// --- Setting up

void DynamicInfinityListRenderer::InitRendererList(DynamicInfinityItem::Handler OnSelect,
                                                   DynamicInfinityItem::Handler OnUpdate,
                                                   engine::Delegate<void()> callback) {
    if (m_initStarted) return;
    m_initStarted = true;
    App::Instance()->StartTask(Prepare(this, std::move(OnSelect), std::move(OnUpdate), std::move(callback)));
}

engine::Task<> DynamicInfinityListRenderer::Prepare(Self self, DynamicInfinityItem::Handler OnSelect,
                                                    DynamicInfinityItem::Handler OnUpdate,
                                                    engine::Delegate<void()> callback) {
    // Wait for the end of the frame, because the layout has set the size of the viewport by then. If the
    // list's object is inactive, also wait until it has been activated for the first time.
    do {
        co_await engine::EndOfFrame();
        if (!self) co_return;
    } while (!self->m_isCreated);

    self->ReadSizes();
    self->MakeItems(OnSelect, OnUpdate);
    // The list has no entries yet, so make room for as many as there are item views.
    self->Rebuild(self->m_neededViews);
    self->m_isReady = true;
    if (callback) callback();
}

void DynamicInfinityListRenderer::ReadSizes() {
    if (RowCount < 1 || LineDistance() <= 0)
        throw engine::InvalidArgumentError(
            "A list needs at least one cell per line, and cells with a size above 0");

    m_content = RectangleTransform::Of(Owner());
    const engine::SceneObject* viewport = Owner().Parent();
    m_viewportSize = RectangleOf(viewport).Size();
    m_contentSize = Content().Size();
    if (const auto scaler = Owner().GetComponentAbove<engine::ui::CanvasScaler>())
        UICanvasStandardSize = scaler->referenceResolution;

    m_scrollView = FindScrollView(*viewport);

    // Add only the padding at right angles to the direction of scrolling. Rebuild() adds the padding along
    // that direction.
    const Vector2 padding = isHorizontal ? Vector2{0, topPadding} : Vector2{leftPadding, 0};
    Content().SetSize(m_contentSize + padding);
}

engine::Maybe<ScrollView> DynamicInfinityListRenderer::FindScrollView(
    const engine::SceneObject& viewport) const {
    engine::Maybe<ScrollView> found = viewport.GetComponent<ScrollView>();
    for (const auto& [object, name] : ExtralDatas) {
        if (name != "mScrollRect" || !object) continue;
        if (const auto named = object->GetComponent<ScrollView>()) found = named;
    }
    return found;
}

void DynamicInfinityListRenderer::MakeItems(const DynamicInfinityItem::Handler& OnSelect,
                                            const DynamicInfinityItem::Handler& OnUpdate) {
    if (!RenderGO->GetComponent<DynamicInfinityItem>())
        throw std::logic_error("Render must extend DynamicInfinityItem");

    // While the list scrolls, one line more than fits can be visible, because the first and the last line are
    // cut off.
    const auto lines = static_cast<int>(std::ceil(ScrollAxisLength(m_viewportSize) / LineDistance())) + 1;
    m_neededViews = RowCount * lines;

    // If the viewport's size has changed, there are some item views already.
    while (m_itemViews.size() < static_cast<size_t>(m_neededViews)) {
        const auto item = MakeItem();
        item->OnSelectHandler = OnSelect;
        item->OnUpdateDataHandler = OnUpdate;
        m_itemViews.emplace_back(item);
    }
}

engine::Maybe<DynamicInfinityItem> DynamicInfinityListRenderer::MakeItem() const {
    engine::SceneObject* view = engine::Instantiate(*RenderGO, &Owner());
    view->Transform().SetLocalRotation({});
    view->Transform().SetLocalScale(engine::Vector3::One());
    view->SetLayer(Owner().Layer());
    return view->GetComponent<DynamicInfinityItem>();
}

/// Adapts the list to the viewport, whose size changes with the window's size or when the phone is turned.
void DynamicInfinityListRenderer::UpdateViewportSize() {
    const Vector2 size = RectangleOf(Owner().Parent()).Size();
    if (size == m_viewportSize) return;
    m_viewportSize = size;

    // All item views have the same handlers, so give new ones those of the first.
    const DynamicInfinityItem& first = *m_itemViews.front();
    MakeItems(first.OnSelectHandler, first.OnUpdateDataHandler);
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
    // The items of a vertical list are stretched to fill the width of the list.
    if (!isHorizontal) view.SetWidth(GetScaledCellSizeX());
}

RectangleTransform& DynamicInfinityListRenderer::Content() const {
    if (!m_content) throw std::logic_error("未提前初始化InitRendererList");
    return *m_content;
}

void DynamicInfinityListRenderer::ReScaleItem() {
    m_contentSize = Content().Size();
    // Only the items of a vertical list are stretched to the list's width.
    if (isHorizontal) return;
    for (const auto& item : m_itemViews) RectangleOf(&item->Owner()).SetWidth(GetScaledCellSizeX());
}

float DynamicInfinityListRenderer::GetScaledCellSizeX() const {
    const auto columns = static_cast<float>(RowCount);
    return (m_contentSize.x - SpacingSize.x * (columns - 1)) / columns;
}

// --- Entries

void DynamicInfinityListRenderer::SetDataProvider(std::shared_ptr<DataProvider> entries) {
    Reposition();
    Rebuild(entries ? entries->Count() : 0);
    m_entries = std::move(entries);
}

void DynamicInfinityListRenderer::RefreshDataProvider() {
    if (!m_entries) throw std::logic_error("dataProviders 为空！请先使用SetDataProvider ");
    Rebuild(Count());

    // Return to the beginning if the entries don't fill the viewport. There's one line of item views more
    // than is needed to fill it.
    const int linesToFill = CeilDivide(m_neededViews, RowCount) - 1;
    const bool fillsViewport = CeilDivide(Count(), RowCount) >= linesToFill;
    if (!fillsViewport) Reposition();
}

void DynamicInfinityListRenderer::Rebuild(int count) {
    const float length = static_cast<float>(CeilDivide(count, RowCount)) * LineDistance();
    if (isHorizontal) {
        Content().SetWidth(leftPadding + length);
        m_scrollView->horizontal = true;
    } else {
        Content().SetHeight(topPadding + length);
        m_scrollView->vertical = topPadding + length > m_viewportSize.y;
    }
    // If the list has become shorter, it may have scrolled beyond its new end, so move it back.
    Content().SetAnchoredPosition(PositionAt(ScrollOffset()));
    m_laidOutCount = count;
    // Hide all item views. OnAfterFrame() shows the visible entries again.
    for (const auto& item : m_itemViews) item->SetDRect(std::nullopt);
}

DynamicRect DynamicInfinityListRenderer::EntryRect(int index) const {
    const auto line = static_cast<float>(index / RowCount), column = static_cast<float>(index % RowCount);
    // Coordinates decrease along the list: x in a horizontal list, y in a vertical one.
    if (isHorizontal)
        return {-line * GetBlockSizeX() - CellSize.x, column * GetBlockSizeY(), CellSize.x, CellSize.y,
                index};
    return {column * GetScaledBlockSizeX(), -line * GetBlockSizeY() - CellSize.y, GetScaledCellSizeX(),
            CellSize.y, index};
}

engine::Rectangle DynamicInfinityListRenderer::VisibleRect() const {
    // Coordinates decrease along the list, so they are lowest at the far end of the viewport.
    const float farEnd = -ScrollOffset() - ScrollAxisLength(m_viewportSize);
    if (isHorizontal) return {farEnd, 0, m_viewportSize.x, m_viewportSize.y};
    return {0, farEnd, m_viewportSize.x, m_viewportSize.y};
}

void DynamicInfinityListRenderer::OnAfterFrame() {
    if (!m_isReady || !m_entries) return;
    UpdateViewportSize();

    const engine::Rectangle visibleArea = VisibleRect();
    ShowVisibleEntries(visibleArea);
    // Hide the item views whose entries have left the viewport.
    for (const auto& item : m_itemViews) {
        if (item->DRect() && !item->DRect()->Overlaps(visibleArea)) item->SetDRect(std::nullopt);
    }
}

/// Shows the entries that have become visible.
void DynamicInfinityListRenderer::ShowVisibleEntries(const engine::Rectangle& visibleArea) {
    // Check only the lines that can be visible, and one more at each end. Overlaps() then finds out which of
    // their entries really are visible.
    const int lines = CeilDivide(m_laidOutCount, RowCount);
    const float viewportStart = ScrollOffset();
    const float viewportEnd = viewportStart + ScrollAxisLength(m_viewportSize);
    const int firstLine = ClampLine((viewportStart - ScrollAxisLength(CellSize)) / LineDistance() - 1, lines);
    const int endLine = ClampLine(viewportEnd / LineDistance() + 2, lines);
    for (int index = firstLine * RowCount; index < endLine * RowCount && index < m_laidOutCount; ++index) {
        if (EntryRect(index).Overlaps(visibleArea) && !IsShown(index)) ShowEntry(index, visibleArea);
    }
}

bool DynamicInfinityListRenderer::IsShown(int index) const {
    return std::any_of(m_itemViews.begin(), m_itemViews.end(),
                       [=](const auto& item) { return item->DRect() && item->DRect()->Index == index; });
}

/// Shows the entry in a free item view: one that is hidden, or one that has just left the viewport and hasn't
/// been hidden yet.
void DynamicInfinityListRenderer::ShowEntry(int index, const engine::Rectangle& visibleArea) {
    const auto isFree = [&](const auto& item) {
        return !item->DRect() || !item->DRect()->Overlaps(visibleArea);
    };
    const auto found = std::find_if(m_itemViews.begin(), m_itemViews.end(), isFree);
    if (found == m_itemViews.end()) throw std::logic_error("Error");

    DynamicInfinityItem& item = **found;
    item.SetDRect(EntryRect(index));
    PlaceItem(item, index);
    // There may be fewer entries than at the last Rebuild().
    if (index < Count()) item.SetData(m_entries->At(index));
}

// --- Scrolling

float DynamicInfinityListRenderer::ScrollOffset() const {
    const Vector2 position = Content().AnchoredPosition();
    return isHorizontal ? -position.x : position.y;
}

void DynamicInfinityListRenderer::Reposition() {
    RectangleTransform& content = Content();
    m_scrollView->StopMovement();
    m_scrollTask.Stop();
    content.SetAnchoredPosition({content.AnchoredPosition().x, 0});
}

Vector2 DynamicInfinityListRenderer::GetMaxScrollPosition() const {
    return Content().Size() - RectangleOf(&m_scrollView->Owner()).Size();
}

void DynamicInfinityListRenderer::CheckIndex(int index) const {
    if (index < 0 || index >= Count())
        throw engine::InvalidArgumentError(engine::Format("Locate Index Error {0}", index));
}

void DynamicInfinityListRenderer::LocateRenderItemAtTarget(const engine::Payload& target, float seconds) {
    LocateRenderItemAtIndex(m_entries ? m_entries->IndexOf(target) : -1, seconds);
}

void DynamicInfinityListRenderer::LocateRenderItemAtIndex(int index, float seconds) {
    CheckIndex(index);
    // The last entries can't get to the beginning of the viewport, so scroll no farther than to the entry
    // `farthest`. From there on, the list has one line fewer than the viewport shows. There's one line of
    // item views more than the viewport shows, hence the two lines here.
    const int farthest = Count() + 2 * RowCount - m_neededViews;
    const int target = std::max(0, std::min(index, farthest));
    // If the list stops there, the space before that line stays visible.
    const float spacing = target == farthest ? ScrollAxisLength(SpacingSize) : 0;
    ScrollTo(static_cast<float>(target / RowCount) * LineDistance() - spacing, seconds);
}

/// Like the function above, but only fits lists with one entry per line: it adds two entries instead of two
/// lines.
void DynamicInfinityListRenderer::LocateRenderItemAtIndexOld(int index, float seconds) {
    CheckIndex(index);
    const int farthest = Count() - m_neededViews + 2;
    const int target = std::max(0, std::min(index, farthest));
    ScrollTo(static_cast<float>(target / RowCount) * LineDistance(), seconds);
}

void DynamicInfinityListRenderer::LocateRenderItemAtIndex(const engine::Payload& target, float seconds) {
    const int index = m_entries ? m_entries->IndexOf(target) : -1;
    if (index < 0) {
        LoggerUtils::LogError(engine::Format("Locate Index Error {0}", index));
        return;
    }

    const int line = index / RowCount;
    if (isHorizontal) {
        ScrollTo(static_cast<float>(line) * LineDistance(), seconds);
        return;
    }

    // Scroll until the entry is near the bottom of the viewport. An entry on the first lines can't get there,
    // so return to the beginning of the list for it, unless it's visible already.
    const float linesThatFit = std::floor(m_viewportSize.y / LineDistance());
    const float linesAbove = static_cast<float>(line + 1) - linesThatFit;
    if (linesAbove >= 1)
        ScrollTo((linesAbove + 0.5f) * LineDistance(), seconds);
    else if (!IsShown(index))
        ScrollTo(0, seconds);
}

/// Returns the content's position for this scroll distance. Limits the distance to the two ends of the list,
/// because nothing would move the content back from beyond an end.
Vector2 DynamicInfinityListRenderer::PositionAt(float scrolled) const {
    scrolled = std::max(0.0f, std::min(scrolled, ScrollAxisLength(GetMaxScrollPosition())));
    const Vector2 position = Content().AnchoredPosition();
    return isHorizontal ? Vector2{-scrolled, position.y} : Vector2{position.x, scrolled};
}

void DynamicInfinityListRenderer::ScrollTo(float scrolled, float seconds) {
    m_scrollView->StopMovement();
    m_scrollTask.Stop();
    m_scrollTask = App::Instance()->StartTask(AnimateScroll(this, PositionAt(scrolled), seconds));
}

engine::Task<> DynamicInfinityListRenderer::AnimateScroll(Self self, Vector2 target, float duration) {
    const Vector2 start = self->Content().AnchoredPosition();
    float elapsed = 0;
    do {
        co_await engine::EndOfFrame();
        if (!self) co_return;

        elapsed += engine::FrameTime();
        const bool isMoving = elapsed < duration;
        const Vector2 position = isMoving ? start + (target - start) * (elapsed / duration) : target;
        self->Content().SetAnchoredPosition(position);
    } while (elapsed < duration);
}

}  // namespace Telvo::Zuzi::QEL::UI
