#include <random>

#include "client/ui/list/ScrollViewPanel.h"
#include "engine/scene/FieldValues.h"
#include "tests/engine/ui/UiStage.h"

using namespace Telvo::Zuzi::QEL::UI;
using namespace engine;
using engine::ui::ScrollView;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::ThrowsMessage;

namespace {

/// The view of an entry. `shown` is the entry's number.
class NumberItem : public DynamicInfinityItem {
public:
    int shown = -1;
    void OnRenderer() override { shown = *GetData<int>(); }
};

class NumberPanel : public ScrollViewPanel<int> {
public:
    using ScrollViewPanel::m_dataList;
    int refreshed = 0;
    void OnRefreshUI() override { ++refreshed; }
};

/// Fixture with an empty list of numbers in a viewport of 500 x 500. The list scrolls vertically and has two
/// entries per row. With the space between them, rows are 110 apart.
class Lists : public UiStage {
protected:
    Lists() {
        before = Logger::Shared().SetSink([this](Severity severity, std::string_view line) {
            if (severity == Severity::Error || severity == Severity::Exception) errors += line;
        });
        viewport = Box("View", canvas, {0, 0, 500, 500});
        scroll = viewport->AddComponent<ScrollView>();
        holder = SceneObject::Create("Content", viewport, true);
        content = RectangleTransform::Of(*holder);
        content->SetAnchors({0, 1}, {0, 1});
        content->SetPivot({0, 1});
        content->SetAnchoredPosition({0, 0});
        content->SetSize({500, 500});
        scroll->SetContent(content);
        item = Box("Item", viewport, {0, 0, 245, 100});
        RectangleTransform::Of(*item)->SetAnchors({0, 1}, {0, 1});
        item->AddComponent<NumberItem>();
        item->SetActive(false);
        list = holder->AddComponent<DynamicInfinityListRenderer>();
        panel = viewport->AddComponent<NumberPanel>();
        Configure(/*horizontal=*/false, /*entriesPerLine=*/2);
    }
    ~Lists() override { Logger::Shared().SetSink(before); }

    /// Sets in which direction the list scrolls. `entriesPerLine`: number of entries in a row or, in a
    /// horizontal list, in a column.
    void Configure(bool horizontal, int entriesPerLine) {
        const float width = horizontal ? 100.0f : 245.0f, height = horizontal ? 245.0f : 100.0f;
        constexpr float Space = 10;
        panel->SetParam(*list, *item, horizontal, width, height, Space, Space, entriesPerLine);
    }
    /// Fills the list with the numbers from 0 to `count - 1`.
    void Fill(int count) {
        panel->InitRendererList({}, {}, {});
        ASSERT_TRUE(app->RunUntil([&] { return list->HasInited(); }));
        panel->m_dataList->entries.resize(static_cast<size_t>(count));
        for (int i = 0; i < count; ++i) panel->m_dataList->entries[static_cast<size_t>(i)] = i;
        panel->RefreshUI();
        app->RunFrame();
    }
    /// Returns the entries that are shown.
    std::vector<int> Shown() const {
        std::vector<int> numbers;
        for (const NumberItem* view : holder->GetComponentsBelow<NumberItem>())
            numbers.push_back(view->shown);
        std::sort(numbers.begin(), numbers.end());
        return numbers;
    }
    std::vector<int> ScrollToAndGetShown(Vector2 position) {
        content->SetAnchoredPosition(position);
        app->RunFrame();
        return Shown();
    }
    /// Scrolls until this row is at the top of the viewport. Returns the entries that are shown.
    std::vector<int> ScrollToRow(int row) {
        return ScrollToAndGetShown({0, RowHeight * static_cast<float>(row)});
    }
    /// Waits until the list has stopped. Returns how far it has scrolled from its beginning.
    float WaitForPosition() {
        RunFrames(3);
        return content->AnchoredPosition().y;
    }
    /// Runs frames of 0.1 s.
    void RunFrames(int frames) {
        for (int i = 0; i < frames; ++i) {
            app->clock.AddTime(0.1);
            app->RunFrame();
        }
    }

    /// With the space after it.
    static constexpr float RowHeight = 110;
    SceneObject *viewport, *holder, *item;
    ScrollView* scroll;
    RectangleTransform* content;
    DynamicInfinityListRenderer* list;
    NumberPanel* panel;
    Logger::Sink before;
    std::string errors;
};

}  // namespace

TEST_F(Lists, ThousandEntriesShareTwelveViews) {
    Fill(1000);
    const auto views = holder->GetComponentsBelow<NumberItem>(true);
    EXPECT_EQ(views.size(), 12u);

    // At the end of the list, the views are still the same.
    list->LocateRenderItemAtIndex(999, /*seconds=*/0);
    EXPECT_EQ(WaitForPosition(), 54500);
    EXPECT_EQ(Shown().back(), 999);
    EXPECT_EQ(holder->GetComponentsBelow<NumberItem>(true), views);
}

TEST_F(Lists, EachRowIsShownInItsPlace) {
    // Rows have two entries, so row 10 begins with entry 20.
    Fill(1000);
    EXPECT_EQ(content->Size().y, 500 * RowHeight);
    EXPECT_THAT(ScrollToRow(10), ElementsAre(20, 21, 22, 23, 24, 25, 26, 27, 28, 29));
    for (const NumberItem* view : holder->GetComponentsBelow<NumberItem>()) {
        const RectangleTransform& place = *RectangleTransform::Of(view->Owner());
        const float upperEdge = RowHeight * static_cast<float>(view->shown / 2), height = 100;
        EXPECT_EQ(place.AnchoredPosition().y, -(upperEdge + height));
        EXPECT_EQ(place.Size(), Vector2(245, height));
    }

    // Row 10 ends exactly where the viewport begins now, so it isn't shown any more.
    EXPECT_EQ(ScrollToAndGetShown({0, 10 * RowHeight + 100}).front(), 22);
}

TEST_F(Lists, ResizedViewportIsFilledFromTheSamePosition) {
    Fill(1000);
    ScrollToRow(10);
    // Rows have two entries. The viewport shows 9, 5 and 7 rows, the last one only in part.
    for (const auto& [height, lastEntry] : {std::pair{900.0f, 37}, {500.0f, 29}, {700.0f, 33}}) {
        RectangleTransform::Of(*viewport)->SetSize({500, height});
        app->RunFrame();
        EXPECT_EQ(Shown().front(), 20);
        EXPECT_EQ(Shown().back(), lastEntry);
    }
}

TEST_F(Lists, ExactlyTheEntriesInsideTheViewportAreShown) {
    constexpr int EntryCount = 301, EntryLength = 100, LineDistance = 110, ViewportLength = 500;
    std::mt19937 random(5);
    const SceneObject& emptyList = *holder;
    for (const bool horizontal : {false, true}) {
        for (const int perLine : {1, 2}) {
            SCOPED_TRACE(Format("horizontal: {0}, entries in a line: {1}", horizontal, perLine));
            holder = Instantiate(emptyList, viewport);
            list = holder->GetComponent<DynamicInfinityListRenderer>();
            content = RectangleTransform::Of(*holder);
            Configure(horizontal, perLine);
            Fill(EntryCount);

            for (int i = 0; i < 300; ++i) {
                const int listLength = (EntryCount + perLine - 1) / perLine * LineDistance;
                int scrolled = static_cast<int>(random() % static_cast<unsigned>(listLength));
                // Round every second position, so that many are exactly on the edge of an entry.
                if (i % 2) scrolled = scrolled / 10 * 10;

                std::vector<int> expected;
                for (int entry = 0; entry < EntryCount; ++entry) {
                    const int begin = entry / perLine * LineDistance, end = begin + EntryLength;
                    if (begin < scrolled + ViewportLength && end > scrolled) expected.push_back(entry);
                }
                const auto offset = static_cast<float>(scrolled);
                const Vector2 position = horizontal ? Vector2{-offset, 0} : Vector2{0, offset};
                ASSERT_EQ(ScrollToAndGetShown(position), expected) << scrolled;
            }
        }
    }
}

TEST_F(Lists, ListFollowsAddedAndRemovedEntries) {
    // Three entries don't fill the viewport, so there's nothing to scroll.
    Fill(3);
    EXPECT_THAT(Shown(), ElementsAre(0, 1, 2));
    EXPECT_FALSE(scroll->vertical);

    for (int i = 3; i < 100; ++i) panel->Add(i);
    EXPECT_TRUE(scroll->vertical);
    EXPECT_EQ(ScrollToRow(10).front(), 20);  // rows have two entries

    // The next entry takes the place of the removed one.
    panel->Remove(20);
    app->RunFrame();
    EXPECT_EQ(Shown().front(), 21);
    EXPECT_EQ(content->AnchoredPosition().y, 10 * RowHeight);
}

TEST_F(Lists, ListReturnsToItsBeginningWhenShownAgainOrTooShort) {
    Fill(100);
    EXPECT_EQ(ScrollToRow(10).front(), 20);
    panel->refreshed = 0;
    viewport->SetActive(false);
    viewport->SetActive(true);
    app->RunFrame();
    EXPECT_EQ(Shown().front(), 0);
    EXPECT_EQ(panel->refreshed, 1);

    // Eight entries don't fill the viewport.
    ScrollToRow(2);
    panel->m_dataList->entries.resize(8);
    panel->RefreshUI_NoSort();
    EXPECT_EQ(content->AnchoredPosition().y, 0);
}

TEST_F(Lists, ListScrollsToEntryWithinTheGivenTime) {
    // Rows have two entries, so entry 40 is in row 20.
    Fill(100);
    list->LocateRenderItemAtIndex(40, /*seconds=*/0.2f);
    app->RunFrame(0.1);
    EXPECT_NEAR(content->AnchoredPosition().y, 10 * RowHeight, 0.01f);
    EXPECT_EQ(WaitForPosition(), 20 * RowHeight);
    list->LocateRenderItemAtIndexOld(50, /*seconds=*/0);
    EXPECT_EQ(WaitForPosition(), 25 * RowHeight);

    // This function scrolls until the entry is near the bottom. Below the 21st row, which has entry 41, half
    // a row becomes visible, too. Four rows fit.
    panel->LocateRenderItemAtTargetTwo(41, /*seconds=*/0);
    EXPECT_EQ(WaitForPosition(), (21 - 4 + 0.5f) * RowHeight);
}

TEST_F(Lists, ListScrollsNoFartherThanToItsEnds) {
    constexpr float ViewportHeight = 500;
    Fill(100);
    list->LocateRenderItemAtIndex(99, /*seconds=*/0);
    EXPECT_EQ(WaitForPosition(), 50 * RowHeight - ViewportHeight);

    // An added entry gets a row of its own.
    panel->Add(100);
    panel->LocateRenderItemAtTargetTwo(100, /*seconds=*/0);
    EXPECT_EQ(WaitForPosition(), 51 * RowHeight - ViewportHeight);

    panel->LocateRenderItemAtTargetTwo(0, /*seconds=*/0);
    EXPECT_EQ(WaitForPosition(), 0);
}

TEST_F(Lists, ScrollingToMissingEntryIsAnError) {
    Fill(100);
    EXPECT_THAT([&] { list->LocateRenderItemAtIndex(100, /*seconds=*/0); },
                ThrowsMessage<std::invalid_argument>("Locate Index Error 100"));
    // No entry is the number 500, so its index is -1.
    EXPECT_THAT([&] { panel->LocateRenderItemAtTarget(500, /*seconds=*/0); },
                ThrowsMessage<std::invalid_argument>("Locate Index Error -1"));
    EXPECT_EQ(errors, "");

    // This function logs the error instead.
    panel->LocateRenderItemAtTargetTwo(500, /*seconds=*/0);
    EXPECT_THAT(errors, HasSubstr("Locate Index Error -1"));
}

TEST_F(Lists, HorizontalListScrollsToEntryAndKeepsItsPosition) {
    constexpr float ColumnWidth = 110, ViewportWidth = 500;
    Configure(/*horizontal=*/true, /*entriesPerLine=*/1);
    Fill(100);
    // The list stops at its end, before entry 99 is at the left edge.
    constexpr float End = 100 * ColumnWidth - ViewportWidth;
    for (const auto& [entry, scrolled] : {std::pair{0, 0.0f}, {30, 30 * ColumnWidth}, {99, End}}) {
        panel->LocateRenderItemAtTargetTwo(entry, /*seconds=*/0);
        RunFrames(2);
        EXPECT_EQ(content->AnchoredPosition().x, -scrolled) << entry;
        EXPECT_THAT(Shown(), testing::Contains(entry));

        panel->LocateRenderItemAtTarget(entry, /*seconds=*/0);
        RunFrames(2);
        EXPECT_THAT(Shown(), testing::Contains(entry));
    }

    // The list stays there when it's refreshed, unless it has become too short.
    panel->RefreshUI();
    EXPECT_EQ(content->AnchoredPosition().x, -End);
    panel->m_dataList->entries.resize(50);
    panel->RefreshUI();
    EXPECT_EQ(content->AnchoredPosition().x, -(50 * ColumnWidth - ViewportWidth));
}

TEST_F(Lists, IncompleteSetUpIsReported) {
    // InitRendererList() hasn't been called, and there are no entries.
    EXPECT_THAT([&] { list->SetDataProvider(panel->m_dataList); },
                ThrowsMessage<std::logic_error>("未提前初始化InitRendererList"));
    EXPECT_THAT([&] { list->RefreshDataProvider(); },
                ThrowsMessage<std::logic_error>("dataProviders 为空！请先使用SetDataProvider "));

    // The template for the views of the entries has no DynamicInfinityItem.
    item->GetComponent<NumberItem>()->Remove();
    panel->InitRendererList({}, {}, {});
    RunFrames(2);
    EXPECT_THAT(errors, HasSubstr("Render must extend DynamicInfinityItem"));
    EXPECT_FALSE(list->HasInited());
}

TEST_F(Lists, DestroyedListsCauseNoErrors) {
    SceneObject* inactiveList = SceneObject::Create("Inactive", viewport, true);
    inactiveList->SetActive(false);
    inactiveList->AddComponent<DynamicInfinityListRenderer>()->InitRendererList({}, {}, {});
    SceneObject* scrollingList = holder;
    Fill(100);
    list->LocateRenderItemAtIndex(50, /*seconds=*/5);
    RunFrames(2);

    inactiveList->Destroy();
    scrollingList->Destroy();
    RunFrames(3);
    EXPECT_EQ(errors, "");
}
