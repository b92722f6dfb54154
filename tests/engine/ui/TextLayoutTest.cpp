#include "engine/ui/text/TextLayout.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/Text.h"
#include "engine/ui/text/Markup.h"

using namespace engine;
using namespace engine::ui;
using testing::ElementsAre;

namespace {

/// Returns settings for the fixed font, whose characters are 10 wide and whose lines are 20 high.
TextSettings Fixed(Vector2 extents) {
    return {.family = &FontFamily::BoxGlyphs(), .size = 20, .extents = extents};
}

std::vector<std::string> LinesOf(const TextLayout& layout) {
    std::vector<std::string> lines;
    for (size_t i = 0; i < layout.Lines().size(); ++i) {
        const int start = layout.Lines()[i].start;
        const int end = i + 1 < layout.Lines().size() ? layout.Lines()[i + 1].start : layout.CharacterCount();
        lines.push_back(ToUtf8(std::u32string_view(layout.Text()).substr(start, end - start)));
    }
    return lines;
}

}  // namespace

TEST(TextLayout, KeepsAnEntryForTheEndAndALineForNothing) {
    struct Case {
        const char* text;
        int characters;
        size_t lines;
        Vector2 end;  // left edge and line top of the entry after the last character
    };
    for (const Case& c : std::initializer_list<Case>{{"", 0, 1, {0, 0}},
                                                     {"abc", 3, 1, {30, 0}},
                                                     {"a\nb", 3, 2, {10, -20}},
                                                     {"a\n", 2, 2, {0, -20}},
                                                     {"\n\n", 2, 3, {0, -40}}}) {
        TextLayout layout;
        layout.Populate(c.text, Fixed({200, 100}));
        SCOPED_TRACE(c.text);
        EXPECT_EQ(layout.CharacterCount(), c.characters);
        ASSERT_EQ(layout.Characters().size(), c.characters + 1u);
        ASSERT_EQ(layout.Lines().size(), c.lines);
        EXPECT_EQ(layout.Lines().back().height, 20);
        EXPECT_EQ((Vector2{layout.Characters().back().x, layout.Characters().back().y}), c.end);
    }
}

TEST(TextLayout, BreaksWhereReadersExpectIt) {
    struct Case {
        const char* text;
        float width;
        std::vector<std::string> lines;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"one two three", 80, {"one two ", "three"}},
             {"one two", 30, {"one ", "two"}},                        // the space may exceed the width
             {"unbreakable", 50, {"unbre", "akabl", "e"}},            // longer than a line
             {"在这里认识，新朋友", 50, {"在这里认", "识，新朋友"}},  // no comma begins a line
             {"“你好”世界", 30, {"“你", "好”世", "界"}},              // no closing quote begins a line
             {"a\n\nb", 50, {"a\n", "\n", "b"}}}) {
        TextLayout layout;
        layout.Populate(c.text, Fixed({c.width, 100}));
        EXPECT_EQ(LinesOf(layout), c.lines);
    }
}

TEST(TextLayout, PlacesTextByAlignmentAroundThePivot) {
    TextLayout layout;
    TextSettings settings = Fixed({100, 60});
    settings.pivot = {0.5f, 0.5f};
    settings.alignment = TextAlignment::LowerRight;
    layout.Populate("ab", settings);
    EXPECT_EQ(layout.Characters()[0].x, 30);
    EXPECT_EQ(layout.Lines()[0].top, -10);
    settings.alignment = TextAlignment::MiddleCentre;
    layout.Populate("ab", settings);
    EXPECT_EQ(layout.Characters()[0].x, -10);
    EXPECT_EQ(layout.Lines()[0].top, 10);
}

TEST(TextLayout, LeavesOutLinesBelowTheRectangleOnlyWhenAsked) {
    TextLayout layout;
    TextSettings settings = Fixed({50, 45});
    layout.Populate("a\nb\nc", settings);
    EXPECT_EQ(layout.Lines().size(), 3u);
    settings.keepOverflow = false;
    layout.Populate("a\nb\nc", settings);
    EXPECT_EQ(layout.Lines().size(), 2u);
    EXPECT_EQ(layout.CharacterCount(), 4);
}

TEST(TextLayout, GivesTheBoxesOfARangeLineByLine) {
    TextLayout layout;
    layout.Populate("abcd efgh", Fixed({50, 100}));
    const auto boxes = layout.RangeRectangles(2, 5);
    ASSERT_EQ(boxes.size(), 2u);
    EXPECT_EQ(boxes[0], (Rectangle{20, -20, 30, 20}));
    EXPECT_EQ(boxes[1], (Rectangle{0, -40, 20, 20}));
}

TEST(TextLayout, ShapesOnceForEveryWidth) {
    TextLayout layout;
    layout.Populate("在这里认识新朋友 and friends", Fixed({200, 100}));
    const uint64_t shaped = TextLayout::ShapeCount();
    for (const float width : {20.0f, 90.0f, 500.0f})
        layout.Populate("在这里认识新朋友 and friends", Fixed({width, 100}));
    EXPECT_EQ(TextLayout::ShapeCount(), shaped);
}

TEST(TextLayout, SurvivesWhateverItIsGiven) {
    std::string many;
    for (int i = 0; i < 10000; ++i) many += "第 " + std::to_string(i) + " 行 and more\n";
    const std::string texts[] = {many,
                                 "\xFF\xC3\x28 \xE4\xBD",
                                 std::string("a\0b", 3),
                                 "\u202E\u200Fשלום\u202C \u0645",
                                 "<b><i></b><color=#12><color=",
                                 std::string(50000, 'x'),
                                 "e\u0301\u0301\u0301",
                                 "\U0001F600\uE123"};
    for (const std::string& text : texts) {
        for (const float width : {0.0f, 150.0f}) {
            TextLayout layout;
            layout.Populate(text, {.size = 20, .markup = true, .extents = {width, 0}});
            EXPECT_EQ(layout.Characters().size(), layout.Text().size() + 1);
        }
    }
}

TEST(TextLayout, ShowsABoxForWhatNoFontHas) {
    TextLayout layout;
    layout.Populate("好\uE123", {.size = 20, .extents = {200, 100}});
    ASSERT_EQ(layout.Glyphs().size(), 2u);
    const GlyphPicture box = layout.Glyphs()[1].face->Draw(layout.Glyphs()[1].glyph, {.pixels = 20});
    ASSERT_GT(box.width, 4);
    EXPECT_EQ(box.coverage.front(), 255);
    EXPECT_EQ(box.coverage[static_cast<size_t>(box.height / 2 * box.width + box.width / 2)], 0);
}

TEST(TextLayout, NamesShowTheLettersOfTheirScriptInItsDirection) {
    const FontFace& boxes = FontFamily::Default().FaceFor(U'\uE123', false);
    TextLayout layout;
    for (const char* name : {"محمد", "שלום", "नमस्ते", "สวัสดี", "தமிழ்", "পূর্ণিমা", "😀❤️🎉👍🏽"}) {
        layout.Populate(name, {.size = 20, .extents = {200, 100}});
        ASSERT_FALSE(layout.Glyphs().empty()) << name;
        for (const TextLayout::Glyph& glyph : layout.Glyphs()) EXPECT_NE(glyph.face, &boxes) << name;
    }
    layout.Populate("Bo (אבג) 12", {.size = 20, .extents = {200, 100}});
    std::u32string seen(11, ' ');
    std::vector<int> order(11);
    for (int i = 0; i < 11; ++i) order[static_cast<size_t>(i)] = i;
    std::ranges::sort(order, {}, [&](int i) { return layout.Characters()[static_cast<size_t>(i)].x; });
    for (size_t i = 0; i < order.size(); ++i) seen[i] = layout.Text()[static_cast<size_t>(order[i])];
    EXPECT_EQ(ToUtf8(seen), ToUtf8(U"Bo (גבא) 12"));
    const Rectangle first = layout.RangeRectangles(4, 2).at(0), all = layout.RangeRectangles(4, 3).at(0);
    EXPECT_GT(first.x, all.x);
    EXPECT_FLOAT_EQ(first.x + first.width, all.x + all.width);
}

TEST(Markup, TurnsTagsIntoSpansAndLeavesTheRest) {
    struct Case {
        const char* source;
        const char* text;
        std::vector<size_t> begins;
    };
    for (const Case& c : std::initializer_list<Case>{{"a<b>b</b>c", "abc", {0, 1, 2}},
                                                     {"<color=#FF0000>r</color>", "r", {0, 1}},
                                                     {"<color=\"#0091FF\">1MB</color>/2", "1MB/2", {0, 3}},
                                                     {"1 < 2 > 1 <x> </b>", "1 < 2 > 1 <x> </b>", {0}},
                                                     {"<color=red>x", "<color=red>x", {0}},
                                                     {"<b>open", "open", {0}},
                                                     {"<color=#0091FF><u>a</u></color>b", "ab", {0, 1}}}) {
        const MarkedText marked = ReadMarkup(c.source);
        EXPECT_EQ(ToUtf8(marked.text), c.text);
        std::vector<size_t> begins;
        for (const TextSpan& span : marked.spans) begins.push_back(span.begin);
        EXPECT_EQ(begins, c.begins) << c.source;
    }
    const MarkedText overlapping = ReadMarkup("<b>1<i>2</b>3</i>4");
    ASSERT_EQ(overlapping.spans.size(), 4u);
    EXPECT_TRUE(overlapping.spans[1].bold && overlapping.spans[1].italic);
    EXPECT_TRUE(!overlapping.spans[2].bold && overlapping.spans[2].italic);
    EXPECT_TRUE(!overlapping.spans[3].bold && !overlapping.spans[3].italic);
    const MarkedText nested = ReadMarkup("<color=#FF0000>1<color=#0091FF>2</color>3</color>");
    ASSERT_GE(nested.spans.size(), 3u);
    EXPECT_TRUE(nested.spans[2].colour == nested.spans[0].colour);
}
