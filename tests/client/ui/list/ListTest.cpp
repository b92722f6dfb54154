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
        Configure(false, 2);
    }
    ~Lists() override { Logger::Shared().SetSink(before); }

    /// `inLine`: number of entries in a row or, in a horizontal list, in a column.
    void Configure(bool horizontal, int inLine) {
        panel->SetParam(*list, *item, horizontal, horizontal ? 100 : 245, horizontal ? 245 : 100, 10, 10,
                        inLine);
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
    /// Runs frames of 0.1 s.
    void RunFrames(int frames) {
        for (int i = 0; i < frames; ++i) {
            app->clock.AddTime(0.1);
            app->RunFrame();
        }
    }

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
    // Up to six rows are at least partly visible while the list scrolls. With two entries each, that's 12.
    Fill(1000);
    const auto views = holder->GetComponentsBelow<NumberItem>(true);
    EXPECT_EQ(views.size(), 12u);
    EXPECT_EQ(content->Size().y, 55000);

    // Ten rows further down, the views show other entries.
    EXPECT_THAT(ScrollToAndGetShown({0, 1100}), ElementsAre(20, 21, 22, 23, 24, 25, 26, 27, 28, 29));
    // The row of entries above the viewport ends exactly where the viewport begins, so it isn't shown.
    EXPECT_EQ(ScrollToAndGetShown({0, 1210 - 10}).front(), 22);
    const NumberItem* view = holder->GetComponentBelow<NumberItem>();
    const RectangleTransform& place = *RectangleTransform::Of(view->Owner());
    EXPECT_EQ(place.AnchoredPosition().y, -110 * static_cast<float>(view->shown / 2) - 100);
    EXPECT_EQ(place.Size(), Vector2(245, 100));

    // At the end of the list, the views are still the same.
    list->LocateRenderItemAtIndex(999, 0);
    app->RunFrame();
    EXPECT_EQ(content->AnchoredPosition().y, 54500);
    app->RunFrame();
    EXPECT_EQ(Shown().back(), 999);
    EXPECT_EQ(holder->GetComponentsBelow<NumberItem>(true), views);
}

TEST_F(Lists, ResizedViewportIsFilledFromTheSamePosition) {
    Fill(1000);
    ScrollToAndGetShown({0, 1100});

    // 9, 5 and 7 rows are at least partly visible.
    for (const auto& [height, last] : {std::pair{900.0f, 37}, {500.0f, 29}, {700.0f, 33}}) {
        RectangleTransform::Of(*viewport)->SetSize({500, height});
        app->RunFrame();
        EXPECT_EQ(Shown().front(), 20);
        EXPECT_EQ(Shown().back(), last);
    }
}

TEST_F(Lists, ExactlyTheEntriesInsideTheViewportAreShown) {
    std::mt19937 random(5);
    const SceneObject& blank = *holder;
    for (const bool horizontal : {false, true}) {
        for (const int inLine : {1, 2}) {
            SCOPED_TRACE(Format("horizontal: {0}, entries in a line: {1}", horizontal, inLine));
            holder = Instantiate(blank, viewport);
            list = holder->GetComponent<DynamicInfinityListRenderer>();
            content = RectangleTransform::Of(*holder);
            Configure(horizontal, inLine);
            Fill(301);

            for (int i = 0; i < 300; ++i) {
                const int length = (301 + inLine - 1) / inLine * 110;
                // Every second position is a multiple of 10, so that many are exactly on the edge of an
                // entry.
                const int at = static_cast<int>(random() % static_cast<unsigned>(length)) / (i % 2 ? 10 : 1);
                const int scrolled = i % 2 ? at * 10 : at;
                // An entry is 100 long. The viewport shows the 500 that follow `scrolled`.
                std::vector<int> expected;
                for (int entry = 0; entry < 301; ++entry) {
                    const int begin = entry / inLine * 110;
                    if (begin < scrolled + 500 && begin + 100 > scrolled) expected.push_back(entry);
                }
                const auto offset = static_cast<float>(scrolled);
                const Vector2 position = horizontal ? Vector2{-offset, 0} : Vector2{0, offset};
                ASSERT_EQ(ScrollToAndGetShown(position), expected) << scrolled;
            }
        }
    }
}

TEST_F(Lists, ListFollowsAddedAndRemovedEntries) {
    // Three entries fit into the viewport, so there's nothing to scroll.
    Fill(3);
    EXPECT_THAT(Shown(), ElementsAre(0, 1, 2));
    EXPECT_FALSE(scroll->vertical);

    for (int i = 3; i < 100; ++i) panel->Add(i);
    EXPECT_TRUE(scroll->vertical);
    EXPECT_EQ(ScrollToAndGetShown({0, 1100}).front(), 20);

    // The next entry moves up, and the list stays where it is.
    panel->Remove(20);
    app->RunFrame();
    EXPECT_EQ(Shown().front(), 21);
    EXPECT_EQ(content->AnchoredPosition().y, 1100);
}

TEST_F(Lists, ListReturnsToItsBeginningWhenShownAgainOrTooShort) {
    Fill(100);
    EXPECT_EQ(ScrollToAndGetShown({0, 1100}).front(), 20);
    viewport->SetActive(false);
    viewport->SetActive(true);
    app->RunFrame();
    EXPECT_EQ(Shown().front(), 0);
    // Fill() was the first time.
    EXPECT_EQ(panel->refreshed, 2);

    // Eight entries don't fill the viewport.
    content->SetAnchoredPosition({0, 200});
    panel->m_dataList->entries.resize(8);
    panel->RefreshUI_NoSort();
    EXPECT_EQ(content->AnchoredPosition().y, 0);
}

TEST_F(Lists, ListScrollsToEntryButNotBeyondItsEnds) {
    Fill(100);
    const auto finalPosition = [&] {
        RunFrames(3);
        return content->AnchoredPosition();
    };

    // Entry 40 is in row 20. The list takes 0.2 s to get there.
    list->LocateRenderItemAtIndex(40, 0.2f);
    app->clock.AddTime(0.1);
    app->RunFrame();
    EXPECT_NEAR(content->AnchoredPosition().y, 2200 * app->clock.FrameTime() / 0.2f, 0.01f);
    EXPECT_EQ(finalPosition().y, 2200);
    list->LocateRenderItemAtIndexOld(200 / 4, 0);
    EXPECT_EQ(finalPosition().y, 2750);

    // This function scrolls until the entry's row, the 21st, is near the bottom. Four whole rows fit.
    panel->LocateRenderItemAtTargetTwo(41, 0);
    EXPECT_EQ(finalPosition().y, (21 - 4 + 0.5f) * 110);

    // The list can scroll to its current end, even if entries were added after it was set up.
    panel->Add(100);
    panel->LocateRenderItemAtTargetTwo(100, 0);
    EXPECT_EQ(finalPosition().y, 51 * 110 - 500);
    panel->LocateRenderItemAtTargetTwo(0, 0);
    EXPECT_EQ(finalPosition().y, 0);
}

TEST_F(Lists, ScrollingToMissingEntryIsAnError) {
    Fill(101);
    EXPECT_THAT([&] { panel->LocateRenderItemAtTarget(500, 0); },
                ThrowsMessage<std::invalid_argument>("Locate Index Error -1"));
    EXPECT_THAT([&] { list->LocateRenderItemAtIndex(101, 0); },
                ThrowsMessage<std::invalid_argument>("Locate Index Error 101"));
    EXPECT_EQ(errors, "");

    // This function only logs the error.
    panel->LocateRenderItemAtTargetTwo(500, 0);
    EXPECT_THAT(errors, HasSubstr("Locate Index Error -1"));
}

TEST_F(Lists, HorizontalListScrollsToEntryAndKeepsItsPosition) {
    Configure(true, 1);
    Fill(100);
    // Columns are 110 apart. The last entry can't get to the left edge, so the list stops at its end.
    const std::vector<std::pair<int, float>> cases = {{0, 0}, {30, -3300}, {99, 500 - 11000}};
    for (const auto& [entry, expected] : cases) {
        panel->LocateRenderItemAtTargetTwo(entry, 0);
        RunFrames(2);
        EXPECT_EQ(content->AnchoredPosition().x, expected) << entry;
        EXPECT_THAT(Shown(), testing::Contains(entry));
        panel->LocateRenderItemAtTarget(entry, 0);
        RunFrames(2);
        EXPECT_THAT(Shown(), testing::Contains(entry));
    }

    // A horizontal list stays where it is when its entries change, unless it would be beyond its end.
    panel->RefreshUI();
    EXPECT_EQ(content->AnchoredPosition().x, 500 - 11000);
    panel->m_dataList->entries.resize(50);
    panel->RefreshUI();
    EXPECT_EQ(content->AnchoredPosition().x, 500 - 5500);
}

TEST_F(Lists, IncompleteSetUpIsReported) {
    // InitRendererList() hasn't been called.
    EXPECT_THAT([&] { list->SetDataProvider(panel->m_dataList); },
                ThrowsMessage<std::logic_error>("未提前初始化InitRendererList"));

    // The list has no entries.
    EXPECT_THAT([&] { list->RefreshDataProvider(); },
                ThrowsMessage<std::logic_error>("dataProviders 为空！请先使用SetDataProvider "));

    // The template of the item views has no DynamicInfinityItem.
    item->GetComponent<NumberItem>()->Remove();
    panel->InitRendererList({}, {}, {});
    RunFrames(2);
    EXPECT_THAT(errors, HasSubstr("Render must extend DynamicInfinityItem"));
    EXPECT_FALSE(list->HasInited());
}

TEST_F(Lists, DestroyedListsCauseNoErrors) {
    SceneObject* neverActive = SceneObject::Create("Other", viewport, true);
    neverActive->SetActive(false);
    neverActive->AddComponent<DynamicInfinityListRenderer>()->InitRendererList({}, {}, {});
    // This list is still scrolling when it's destroyed.
    Fill(100);
    list->LocateRenderItemAtIndex(50, 5);
    RunFrames(2);

    neverActive->Destroy();
    holder->Destroy();
    RunFrames(3);
    EXPECT_EQ(errors, "");
}
