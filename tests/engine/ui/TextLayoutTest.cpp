#include "engine/ui/text/TextLayout.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/Text.h"
#include "engine/ui/text/Markup.h"

using namespace engine;
using namespace engine::ui;
using testing::ElementsAre;

namespace {

/// Returns settings for a font whose characters are all 10 wide and whose lines are 20 high. Lines break at
/// the width of `extents`.
TextSettings MakeSettings(Vector2 extents) {
    return {.family = &FontFamily::BoxGlyphs(), .size = 20, .extents = extents};
}

/// Returns the text of each line.
std::vector<std::string> ReadLines(const TextLayout& layout) {
    std::vector<std::string> lines;
    for (size_t i = 0; i < layout.Lines().size(); ++i) {
        const int start = layout.Lines()[i].start;
        const int end = i + 1 < layout.Lines().size() ? layout.Lines()[i + 1].start : layout.CharacterCount();
        lines.push_back(ToUtf8(std::u32string_view(layout.Text()).substr(start, end - start)));
    }
    return lines;
}

}  // namespace

TEST(TextLayout, EveryTextHasPlaceForCaretAtItsEnd) {
    // Characters are 10 wide and lines 20 high.
    struct Case {
        const char* text;
        int characters;
        size_t lines;
        Vector2 end;  // the caret's place after the last character, which is the last entry of Characters()
    };
    for (const Case& c : std::initializer_list<Case>{{"", 0, 1, {0, 0}},  // even an empty text has a line
                                                     {"abc", 3, 1, {30, 0}},
                                                     {"a\nb", 3, 2, {10, -20}},
                                                     {"a\n", 2, 2, {0, -20}},  // the last line is empty
                                                     {"\n\n", 2, 3, {0, -40}}}) {
        TextLayout layout;
        layout.Populate(c.text, MakeSettings({200, 100}));
        SCOPED_TRACE(c.text);
        EXPECT_EQ(layout.CharacterCount(), c.characters);
        ASSERT_EQ(layout.Characters().size(), c.characters + 1u);
        ASSERT_EQ(layout.Lines().size(), c.lines);
        EXPECT_EQ(layout.Lines().back().height, 20);
        EXPECT_EQ((Vector2{layout.Characters().back().x, layout.Characters().back().y}), c.end);
    }
}

TEST(TextLayout, LongLinesBreakBetweenWordsIfPossible) {
    // Characters are 10 wide.
    struct Case {
        const char* text;
        float width;
        std::vector<std::string> lines;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"one two three", 80, {"one two ", "three"}},            // 8 characters fit into a width of 80
             {"one two", 30, {"one ", "two"}},                        // the space may exceed the width
             {"unbreakable", 50, {"unbre", "akabl", "e"}},            // longer than a line
             {"在这里认识，新朋友", 50, {"在这里认", "识，新朋友"}},  // no comma begins a line
             {"“你好”世界", 30, {"“你", "好”世", "界"}},              // no closing quote begins a line
             {"a\n\nb", 50, {"a\n", "\n", "b"}}}) {                   // line feeds always break
        TextLayout layout;
        layout.Populate(c.text, MakeSettings({c.width, 100}));
        EXPECT_EQ(ReadLines(layout), c.lines);
    }
}

TEST(TextLayout, AlignmentPlacesTextRelativeToPivot) {
    TextLayout layout;
    // The pivot is in the middle, so the rectangle reaches from (-50, -30) to (50, 30). The text has a size
    // of 20 x 20.
    TextSettings settings = MakeSettings({100, 60});
    settings.pivot = {0.5f, 0.5f};
    settings.alignment = TextAlignment::LowerRight;
    layout.Populate("ab", settings);
    EXPECT_EQ(layout.Characters()[0].x, 50 - 20);
    EXPECT_EQ(layout.Lines()[0].top, -30 + 20);

    settings.alignment = TextAlignment::MiddleCentre;
    layout.Populate("ab", settings);
    EXPECT_EQ(layout.Characters()[0].x, -10);
    EXPECT_EQ(layout.Lines()[0].top, 10);
}

TEST(TextLayout, LinesBelowRectangleAreDroppedOnlyWithoutKeepOverflow) {
    TextLayout layout;
    TextSettings settings = MakeSettings({50, 45});  // high enough for two lines of 20
    layout.Populate("a\nb\nc", settings);
    EXPECT_EQ(layout.Lines().size(), 3u);

    settings.keepOverflow = false;
    layout.Populate("a\nb\nc", settings);
    EXPECT_EQ(layout.Lines().size(), 2u);
    EXPECT_EQ(layout.CharacterCount(), 4);  // two letters and two line feeds
}

TEST(TextLayout, RangeAcrossTwoLinesHasRectangleOnEachLine) {
    // Characters are 10 wide and lines 20 high, so the text breaks after the space.
    TextLayout layout;
    layout.Populate("abcd efgh", MakeSettings({50, 100}));
    const auto rectangles = layout.RangeRectangles(/*first=*/2, /*count=*/5);
    ASSERT_EQ(rectangles.size(), 2u);
    EXPECT_EQ(rectangles[0], (Rectangle{20, -20, 30, 20}));  // "cd "
    EXPECT_EQ(rectangles[1], (Rectangle{0, -40, 20, 20}));   // "ef"
}

TEST(TextLayout, ChangedWidthDoesNotShapeTextAgain) {
    TextLayout layout;
    layout.Populate("在这里认识新朋友 and friends", MakeSettings({200, 100}));

    const uint64_t shaped = TextLayout::ShapeCount();
    for (const float width : {20.0f, 90.0f, 500.0f})
        layout.Populate("在这里认识新朋友 and friends", MakeSettings({width, 100}));
    EXPECT_EQ(TextLayout::ShapeCount(), shaped);
}

TEST(TextLayout, UnusualTextsGetEntryForEachCharacter) {
    std::string manyLines;
    for (int i = 0; i < 10000; ++i) manyLines += "第 " + std::to_string(i) + " 行 and more\n";
    const std::string texts[] = {manyLines,
                                 "\xFF\xC3\x28 \xE4\xBD",          // invalid UTF-8
                                 std::string("a\0b", 3),           // a null character
                                 "\u202E\u200Fשלום\u202C \u0645",  // marks for the writing direction
                                 "<b><i></b><color=#12><color=",   // damaged markup
                                 std::string(50000, 'x'),          // a very long word
                                 "e\u0301\u0301\u0301",            // several accents on one letter
                                 "\U0001F600\uE123"};              // an emoji, and a character no font has
    for (const std::string& text : texts) {
        for (const float width : {0.0f, 150.0f}) {
            TextLayout layout;
            layout.Populate(text, {.size = 20, .markup = true, .extents = {width, 0}});
            EXPECT_EQ(layout.Characters().size(), layout.Text().size() + 1);  // 1 for the end of the text
        }
    }
}

TEST(TextLayout, CharacterThatNoFontHasIsShownAsEmptyBox) {
    TextLayout layout;
    layout.Populate("好\uE123", {.size = 20, .extents = {200, 100}});  // no font has the second character
    ASSERT_EQ(layout.Glyphs().size(), 2u);

    const GlyphPicture box = layout.Glyphs()[1].face->Draw(layout.Glyphs()[1].glyph, {.pixels = 20});
    ASSERT_GT(box.width, 4);
    // The box has an outline, but its middle is empty.
    EXPECT_EQ(box.coverage.front(), 255);
    EXPECT_EQ(box.coverage[static_cast<size_t>(box.height / 2 * box.width + box.width / 2)], 0);
}

TEST(TextLayout, DefaultFontsHaveGlyphsForManyScriptsAndEmoji) {
    // No font has this character, so its face draws boxes.
    const FontFace& boxes = FontFamily::Default().FaceFor(U'\uE123', /*bold=*/false);
    TextLayout layout;
    for (const char* name : {"محمد", "שלום", "नमस्ते", "สวัสดี", "தமிழ்", "পূর্ণিমা", "😀❤️🎉👍🏽"}) {
        layout.Populate(name, {.size = 20, .extents = {200, 100}});
        ASSERT_FALSE(layout.Glyphs().empty()) << name;
        for (const TextLayout::Glyph& glyph : layout.Glyphs()) EXPECT_NE(glyph.face, &boxes) << name;
    }
}

TEST(TextLayout, HebrewInLatinTextRunsFromRightToLeft) {
    TextLayout layout;
    layout.Populate("Bo (אבג) 12", {.size = 20, .extents = {200, 100}});

    // The characters as they are seen from left to right
    std::vector<std::pair<float, char32_t>> characters;
    for (size_t i = 0; i < layout.Text().size(); ++i)
        characters.emplace_back(layout.Characters()[i].x, layout.Text()[i]);
    std::ranges::sort(characters);
    std::u32string seen;
    for (const auto& [x, character] : characters) seen += character;
    EXPECT_EQ(ToUtf8(seen), ToUtf8(U"Bo (גבא) 12"));

    // The first two Hebrew letters are the right part of all three.
    const Rectangle firstTwo = layout.RangeRectangles(/*first=*/4, /*count=*/2).at(0),
                    all = layout.RangeRectangles(/*first=*/4, /*count=*/3).at(0);
    EXPECT_GT(firstTwo.x, all.x);
    EXPECT_FLOAT_EQ(firstTwo.x + firstTwo.width, all.x + all.width);
}

TEST(Markup, KnownTagsBecomeSpansAndAllOthersStayText) {
    struct Case {
        const char* source;
        const char* text;
        std::vector<size_t> spanStarts;  // 0, and wherever the style of `text` changes
    };
    for (const Case& c : std::initializer_list<Case>{
             {"a<b>b</b>c", "abc", {0, 1, 2}},
             {"<color=#FF0000>r</color>", "r", {0, 1}},
             {"<color=\"#0091FF\">1MB</color>/2", "1MB/2", {0, 3}},  // the colour may be in quotes
             {"1 < 2 > 1 <x> </b>", "1 < 2 > 1 <x> </b>", {0}},      // no tag here opens a style
             {"<color=red>x", "<color=red>x", {0}},                  // names of colours aren't known
             {"<b>open", "open", {0}},                               // applies to the rest of the text
             {"<color=#0091FF><u>a</u></color>b", "ab", {0, 1}}}) {
        const MarkedText marked = ReadMarkup(c.source);
        EXPECT_EQ(ToUtf8(marked.text), c.text);
        std::vector<size_t> spanStarts;
        for (const TextSpan& span : marked.spans) spanStarts.push_back(span.begin);
        EXPECT_EQ(spanStarts, c.spanStarts) << c.source;
    }
}

TEST(Markup, OverlappingTagsEndIndependently) {
    const MarkedText overlapping = ReadMarkup("<b>1<i>2</b>3</i>4");
    ASSERT_EQ(overlapping.spans.size(), 4u);  // one for each digit
    EXPECT_TRUE(overlapping.spans[1].bold && overlapping.spans[1].italic);
    EXPECT_TRUE(!overlapping.spans[2].bold && overlapping.spans[2].italic);
    EXPECT_TRUE(!overlapping.spans[3].bold && !overlapping.spans[3].italic);
}

TEST(Markup, OuterColourContinuesAfterInnerOne) {
    const MarkedText nested = ReadMarkup("<color=#FF0000>1<color=#0091FF>2</color>3</color>");
    ASSERT_GE(nested.spans.size(), 3u);
    EXPECT_TRUE(nested.spans[2].colour == nested.spans[0].colour);
}
