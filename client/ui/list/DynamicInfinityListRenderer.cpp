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
    // Start the task on the application object, because the list's own tasks would stop if it's hidden.
    App::Instance()->StartTask(Prepare(this, std::move(OnSelect), std::move(OnUpdate), std::move(callback)));
}

/// Creates the item views, then calls `callback`. Ends early if the list is destroyed.
engine::Task<> DynamicInfinityListRenderer::Prepare(Self self, DynamicInfinityItem::Handler OnSelect,
                                                    DynamicInfinityItem::Handler OnUpdate,
                                                    engine::Delegate<void()> callback) {
    // Wait for the end of the frame, because the layout has set the size of the viewport by then. If the
    // list's object is inactive, also wait until it has been activated for the first time.
    do {
        co_await engine::EndOfFrame();
        if (!self) co_return;
    } while (!self->m_isCreated);

    self->SetUpContent();
    self->MakeItems(OnSelect, OnUpdate);
    // The list has no entries yet, so make room for as many as there are item views.
    self->Rebuild(self->m_neededViews);
    self->m_isReady = true;
    if (callback) callback();
}

/// Reads the sizes of the viewport and the content, finds the scroll view, and adds padding to the content.
void DynamicInfinityListRenderer::SetUpContent() {
    if (RowCount < 1 || LineDistance() <= 0)
        throw engine::InvalidArgumentError(
            "A list needs at least one cell per line, and cells with a size above 0");

    m_content = RectangleTransform::Of(Owner());
    const engine::SceneObject* viewport = Owner().Parent();
    m_viewportSize = RectangleOf(viewport).Size();
    m_contentSize = Content().Size();
    // UICanvasStandardSize is for item classes. The list itself doesn't use it.
    if (const auto scaler = Owner().GetComponentAbove<engine::ui::CanvasScaler>())
        UICanvasStandardSize = scaler->referenceResolution;

    m_scrollView = FindScrollView(*viewport);

    // Add only the padding at right angles to the direction of scrolling. Rebuild() adds the padding along
    // that direction.
    const Vector2 padding = isHorizontal ? Vector2{0, topPadding} : Vector2{leftPadding, 0};
    Content().SetSize(m_contentSize + padding);
}

/// Returns the scroll view that the template names in `ExtralDatas`; by default, that of the viewport.
engine::Maybe<ScrollView> DynamicInfinityListRenderer::FindScrollView(
    const engine::SceneObject& viewport) const {
    engine::Maybe<ScrollView> found = viewport.GetComponent<ScrollView>();
    for (const auto& [object, name] : ExtralDatas) {
        if (name != "mScrollRect" || !object) continue;
        if (const auto named = object->GetComponent<ScrollView>()) found = named;
    }
    return found;
}

/// Creates the item views that are missing for the current size of the viewport.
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

/// Creates an item view from its template, `RenderGO`.
engine::Maybe<DynamicInfinityItem> DynamicInfinityListRenderer::MakeItem() const {
    engine::SceneObject* view = engine::Instantiate(*RenderGO, &Owner());
    // Don't adopt the template's own rotation, scale and layer.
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
    // `RowCount` is the number of entries in a line.
    const int line = index / RowCount, column = index % RowCount;
    const float x = GetBlockSizeX() * static_cast<float>(isHorizontal ? line : column);
    const float y = GetBlockSizeY() * static_cast<float>(isHorizontal ? column : line);

    // A view's position is that of its pivot. Its y coordinate decreases downwards, `y` increases.
    const Vector2 cornerToPivot{view.Pivot().x * CellSize.x, (1 - view.Pivot().y) * CellSize.y};
    view.SetAnchoredPosition3D({x + cornerToPivot.x, -y - cornerToPivot.y, 0});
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

/// Gives the content the length of `count` entries, and hides all item views. OnAfterFrame() then shows the
/// entries again.
void DynamicInfinityListRenderer::Rebuild(int count) {
    const float length = static_cast<float>(CeilDivide(count, RowCount)) * LineDistance();
    // The user can always drag a horizontal list, but a vertical one only if it's longer than the viewport.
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

/// Returns the area of an entry. It only serves to find out whether the entry is visible. A block is a cell
/// and the space after it.
DynamicRect DynamicInfinityListRenderer::EntryRect(int index) const {
    const auto line = static_cast<float>(index / RowCount), column = static_cast<float>(index % RowCount);
    // Coordinates decrease along the list: x in a horizontal list, y in a vertical one.
    if (isHorizontal)
        return {-line * GetBlockSizeX() - CellSize.x, column * GetBlockSizeY(), CellSize.x, CellSize.y,
                index};
    // The items of a vertical list are stretched to fill the width of the list.
    return {column * GetScaledBlockSizeX(), -line * GetBlockSizeY() - CellSize.y, GetScaledCellSizeX(),
            CellSize.y, index};
}

/// Returns the visible area, in the same coordinates as EntryRect().
engine::Rectangle DynamicInfinityListRenderer::VisibleRect() const {
    // These coordinates decrease along the list, even along a horizontal one, so they are lowest at the far
    // end of the viewport.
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
    // Check only the lines that can be visible, and one more at each end. `endLine` is the first line that
    // isn't checked. Overlaps() then finds out which entries really are visible.
    const int lineCount = CeilDivide(m_laidOutCount, RowCount);
    const float viewportStart = ScrollOffset();
    const float viewportEnd = viewportStart + ScrollAxisLength(m_viewportSize);
    const int firstLine =
        ClampLine((viewportStart - ScrollAxisLength(CellSize)) / LineDistance() - 1, lineCount);
    const int endLine = ClampLine(viewportEnd / LineDistance() + 2, lineCount);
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
    // MakeItems() has created enough views for all entries that can be visible at once.
    if (found == m_itemViews.end()) throw std::logic_error("Error");

    DynamicInfinityItem& item = **found;
    item.SetDRect(EntryRect(index));
    PlaceItem(item, index);
    // If entries have been removed since the last Rebuild(), this view shows old data until
    // RefreshDataProvider() is called.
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
    // At least this many entries fit into the viewport. The item views of the other two lines are for lines
    // that are cut off at its ends.
    const int fittingEntries = m_neededViews - 2 * RowCount;
    // Scroll no farther than to this entry. The entries from here to the end fill about one viewport.
    const int farthest = Count() - fittingEntries;
    const int target = std::max(0, std::min(index, farthest));
    // At `farthest`, also leave the space before the entry's line visible.
    const float spacing = target == farthest ? ScrollAxisLength(SpacingSize) : 0;
    ScrollTo(static_cast<float>(target / RowCount) * LineDistance() - spacing, seconds);
}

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

    // Number of lines that are above the viewport when the entry's line is the last one in it. For the first
    // lines, this is 0 or less: they're visible at the beginning of the list.
    const float linesThatFit = std::floor(m_viewportSize.y / LineDistance());
    const float linesAbove = static_cast<float>(line + 1) - linesThatFit;
    // Leave room for half a line below the entry. An entry in the first lines may be visible already; only
    // return to the beginning if it isn't.
    if (linesAbove >= 1)
        ScrollTo((linesAbove + 0.5f) * LineDistance(), seconds);
    else if (!IsShown(index))
        ScrollTo(0, seconds);
}

/// Returns the content's position for this scroll offset. Limits the offset to the two ends of the list,
/// because nothing would move the content back from beyond an end.
Vector2 DynamicInfinityListRenderer::PositionAt(float scrollOffset) const {
    const float end = ScrollAxisLength(GetMaxScrollPosition());
    const float offset = std::max(0.0f, std::min(scrollOffset, end));
    // To scroll forward, the content moves to the left or upwards.
    const Vector2 position = Content().AnchoredPosition();
    return isHorizontal ? Vector2{-offset, position.y} : Vector2{position.x, offset};
}

void DynamicInfinityListRenderer::ScrollTo(float scrollOffset, float seconds) {
    m_scrollView->StopMovement();
    m_scrollTask.Stop();
    m_scrollTask = App::Instance()->StartTask(AnimateScroll(this, PositionAt(scrollOffset), seconds));
}

/// Moves the content to `target` within this many seconds. Ends early if the list is destroyed.
engine::Task<> DynamicInfinityListRenderer::AnimateScroll(Self self, Vector2 target, float seconds) {
    const Vector2 start = self->Content().AnchoredPosition();
    float elapsed = 0;
    do {
        co_await engine::EndOfFrame();
        if (!self) co_return;

        elapsed += engine::FrameTime();
        const bool isMoving = elapsed < seconds;
        const Vector2 position = isMoving ? start + (target - start) * (elapsed / seconds) : target;
        self->Content().SetAnchoredPosition(position);
    } while (elapsed < seconds);
}

}  // namespace Telvo::Zuzi::QEL::UI
