#include "engine/base/Text.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

namespace engine {
namespace {

using testing::ElementsAre;

/// Very small and very large numbers are written with an exponent.
TEST(Text, FloatingNumbersTakeTheShortestFormThatReadsBack) {
    const struct {
        double value;
        const char* text;
    } doubles[] = {{12.9, "12.9"},
                   {1, "1"},
                   {-0.5, "-0.5"},
                   {0.1 + 0.2, "0.30000000000000004"},
                   {0.0001, "0.0001"},
                   {0.00001, "1E-05"},
                   {123456789012345, "123456789012345"},
                   {1e15, "1E+15"},
                   {1.5e-300, "1.5E-300"},
                   {std::numeric_limits<double>::max(), "1.7976931348623157E+308"}};
    for (const auto& c : doubles) {
        EXPECT_EQ(ToText(c.value), c.text);
        EXPECT_EQ(ParseDouble(c.text), c.value);
    }
    const struct {
        float value;
        const char* text;
    } floats[] = {{0.1f, "0.1"},
                  {1234567, "1234567"},
                  {1e7f, "1E+07"},
                  {16777216, "1.6777216E+07"},
                  {-1e-5f, "-1E-05"}};
    for (const auto& c : floats) {
        EXPECT_EQ(ToText(c.value), c.text);
        EXPECT_EQ(ParseFloat(c.text), c.value);
    }
}

TEST(Text, FloatingNumbersCanHaveAFixedNumberOfDecimals) {
    EXPECT_EQ(ToText(2.5, 2), "2.50");
    EXPECT_EQ(ToText(-1e9 - 0.126, 2), "-1000000000.13");
}

TEST(Text, NanAndInfinityAreWrittenAsWords) {
    EXPECT_EQ(ToText(std::nan("")), "NaN");
    EXPECT_EQ(ToText(-std::numeric_limits<float>::infinity()), "-Infinity");
}

TEST(Text, FloatingNumbersAreReadInManyForms) {
    const struct {
        const char* text;
        double value;
    } cases[] = {
        {" +12.5\n", 12.5}, {"1,234,567.5", 1234567.5},
        {"1e3", 1000},      {"1E+3", 1000},
        {".5", 0.5},        {"5.", 5},
        {"-00012", -12},    {"1e-400", 0},  // too small for a double
    };
    for (const auto& c : cases) EXPECT_EQ(ParseDouble(c.text), c.value) << c.text;
}

TEST(Text, InvalidAndTooLargeFloatingNumbersAreRefused) {
    for (const char* text :
         {"1e400", "1.2,3", ",1", "1e", "1.2.3", "- 1", "+-1", ".", "0x10", "NaN", "", "1 2"}) {
        EXPECT_EQ(ParseDouble(text), std::nullopt) << text;
    }
}

TEST(Text, WholeNumbersAreReadUpToTheLimitsOfTheirType) {
    EXPECT_EQ(ParseInteger<int32_t>(" -2147483648\t"), std::numeric_limits<int32_t>::min());
    EXPECT_EQ(ParseInteger<int64_t>("-9223372036854775808"), std::numeric_limits<int64_t>::min());
    EXPECT_EQ(ParseInteger<uint64_t>("+18446744073709551615"), std::numeric_limits<uint64_t>::max());
    EXPECT_EQ(ParseInteger<uint16_t>("65535"), 65535);
    EXPECT_EQ(ParseInteger<uint32_t>("-0"), 0u);

    // One beyond the limit, or far beyond it
    for (const char* text : {"2147483648", "-2147483649", "99999999999999999999"}) {
        EXPECT_EQ(ParseInteger<int32_t>(text), std::nullopt) << text;
    }
    EXPECT_EQ(ParseInteger<uint32_t>("-1"), std::nullopt);
    EXPECT_EQ(ParseInteger<uint16_t>("65536"), std::nullopt);
}

TEST(Text, InvalidWholeNumbersAreRefused) {
    for (const char* text : {"", "-", "+-1", "1.0", "1,000", "0x1", "1 1"}) {
        EXPECT_EQ(ParseInteger<int32_t>(text), std::nullopt) << text;
    }
}

TEST(Text, FormatReplacesNumbersInBracesByArguments) {
    EXPECT_EQ(Format("{1} {0} {1}", 1, "a"), "a 1 a");
    EXPECT_EQ(Format("{0}|{1}|{2}", "{1}", 0.5f, std::string()), "{1}|0.5|");
    EXPECT_EQ(Format("{0} {{0}}", true), "True {0}");     // double braces become single ones
    EXPECT_EQ(Format("{2} {x} {0", true), "{2} {x} {0");  // nothing to put in
}

TEST(Text, SplitKeepsEmptyPieces) {
    EXPECT_THAT(Split("a,,b", ","), ElementsAre("a", "", "b"));
    EXPECT_THAT(Split("", ","), ElementsAre(""));
    EXPECT_THAT(Split("a--b-", "--"), ElementsAre("a", "b-"));
}

TEST(Text, JoinPutsTheSeparatorBetweenAllPieces) { EXPECT_EQ(Join({"a", "", "b"}, ", "), "a, , b"); }

TEST(Text, ReplaceAllReplacesFromTheLeftAndIgnoresAnEmptyPattern) {
    EXPECT_EQ(ReplaceAll("aaa", "aa", "b"), "ba");
    EXPECT_EQ(ReplaceAll("abc", "", "x"), "abc");
}

TEST(Text, TrimRemovesBlanksAtBothEnds) { EXPECT_EQ(Trim(" \t欧 a\r\n"), "欧 a"); }

TEST(Text, ToUpperChangesOnlyAsciiLetters) { EXPECT_EQ(ToUpper("aZ1é"), "AZ1é"); }

TEST(Text, EqualsIgnoringCaseComparesTheWholeText) {
    EXPECT_TRUE(EqualsIgnoringCase("Content-Type", "content-type"));
    EXPECT_FALSE(EqualsIgnoringCase("a", "ab"));
}

TEST(Text, Utf8IsConvertedToOtherEncodingsAndBack) {
    // Characters with 1, 2, 3 and 4 bytes in UTF-8
    const std::string text = "a é 欧 😀";

    EXPECT_EQ(ToCodePoints(text), U"a é 欧 😀");
    EXPECT_EQ(ToUtf8(ToCodePoints(text)), text);
    EXPECT_EQ(ToUtf16(text), u"a é 欧 😀");
    EXPECT_EQ(ToUtf8(ToUtf16(text)), text);
    EXPECT_EQ(Utf16Length(text), 8u);  // 7 characters, of which the last one takes two units
}

TEST(Text, SingleSurrogatesInUtf16AreReplaced) {
    EXPECT_EQ(ToUtf8(std::u16string{0xD83D, 'a', 0xDE00}), "\uFFFDa\uFFFD");
}

TEST(Text, EachDamagedByteOfUtf8IsReplaced) {
    const struct {
        std::string_view damaged, repaired;
    } cases[] = {
        // a byte that never occurs, between ASCII characters, which are skipped eight at a time
        {"long enough \xFF to skip", "long enough \uFFFD to skip"},
        // too long an encoding of 0, and of U+07FF
        {"\xC0\x80", "\uFFFD\uFFFD"},
        {"\xE0\x9F\xBF", "\uFFFD\uFFFD\uFFFD"},
        // half of a surrogate pair
        {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},
        // beyond the last code point
        {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},
        // two of a character's three bytes, before another character and at the end
        {"\xE6\xAC"
         "a",
         "\uFFFD\uFFFD"
         "a"},
        {"\xE6\xAC", "\uFFFD\uFFFD"},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(IsValidUtf8(c.damaged)) << c.repaired;
        EXPECT_EQ(RepairUtf8(c.damaged), c.repaired);
        EXPECT_TRUE(IsValidUtf8(c.repaired));
    }
}

}  // namespace
}  // namespace engine
