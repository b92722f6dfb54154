#include <gmock/gmock.h>

#include <limits>

#include "engine/base/JsonMapping.h"

namespace engine {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

/// Returns the text of the JsonError that `call` throws, or an empty string if there is none.
template <typename Call>
std::string JsonErrorOf(Call&& call) {
    try {
        call();
    } catch (const JsonError& error) {
        return error.what();
    }
    return "";
}

TEST(JsonData, ParsedValueHasItsKindAndIsWrittenBack) {
    using enum JsonData::Kind;
    const struct {
        const char* text;
        JsonData::Kind kind;
        const char* asString;  // ToString(): the plain value, for people
        const char* written;   // Write(): JSON
    } cases[] = {
        // Whole numbers are an Int up to 32 bits, a Long up to 64 bits, and otherwise a Double.
        {"2147483647", Int, "2147483647", "2147483647"},
        {"2147483648", Long, "2147483648", "2147483648"},
        {"-9223372036854775808", Long, "-9223372036854775808", "-9223372036854775808"},
        {"18446744073709551615", Long, "18446744073709551615", "18446744073709551615"},
        {"18446744073709551616", Double, "1.8446744073709552E+19", "1.8446744073709552E+19"},
        // Numbers with a fraction or an exponent are Doubles, even if their value is whole. Then Write() adds
        // ".0", so that they are read as Doubles again.
        {"12.9", Double, "12.9", "12.9"},
        {"1.0", Double, "1", "1.0"},
        {"1e2", Double, "100", "100.0"},
        {"0.00001", Double, "1E-05", "1E-05"},
        {"true", Boolean, "True", "true"},
        // Escapes, a surrogate pair, and single surrogates, which are replaced by U+FFFD
        {"\"\\u6b27\\n\\u0001/\\\"\"", String, "欧\n\x01/\"", "\"欧\\n\\u0001/\\\"\""},
        {R"("\ud83d\ude00")", String, "😀", "\"😀\""},
        {R"("小明\ud83d \uDE00\ud83d\ud83d\ude00 \\ud83d")", String, "小明\uFFFD \uFFFD\uFFFD😀 \\ud83d",
         "\"小明\uFFFD \uFFFD\uFFFD😀 \\\\ud83d\""},
        {"null", None, "(none)", "null"},
        {" [ ] ", Array, "(list)", "[]"},
        {"{}", Object, "(object)", "{}"},
    };
    for (const auto& c : cases) {
        const JsonData json = JsonData::Parse(c.text);
        EXPECT_EQ(json.GetKind(), c.kind) << c.text;
        EXPECT_EQ(json.ToString(), c.asString) << c.text;
        EXPECT_EQ(json.Write(), c.written) << c.text;
        EXPECT_EQ(JsonData::Parse(json.Write()), json) << c.text;
    }
}

TEST(JsonData, WritesTextThatGivesTheSameDataAgain) {
    JsonData json;
    json["float"] = 0.1f;
    json["text"] = "欧斯楚 a\"longer text\\ with\t\t signs in it\n";
    json["control"] = "JSON must escape \x1F but not \x7F";
    json["damaged"] =
        "a\xFF"
        "b";
    json["nan"] = std::numeric_limits<double>::quiet_NaN();
    json["id"] = std::numeric_limits<uint64_t>::max();
    json["inner"]["list"].Add(1);
    json["inner"]["list"].Add(true);
    json["inner"]["list"][0] = -1;  // replaces the 1

    const std::string text = R"({"float":0.1,"text":"欧斯楚 a\"longer text\\ with\t\t signs in it\n",)"
                             "\"control\":\"JSON must escape \\u001f but not \x7F\",\"damaged\":\"a\uFFFDb\","
                             R"("nan":null,"id":18446744073709551615,"inner":{"list":[-1,true]}})";
    EXPECT_EQ(json.Write(), text);
    EXPECT_EQ(JsonData::Parse(text).Write(), text);
}

TEST(JsonData, AccessThrowsForAnAbsentElementAndForAMemberOfANumberOrList) {
    JsonData json = JsonData::Parse(R"({"list":[-1,true],"empty":[],"id":18446744073709551615})");

    EXPECT_EQ(JsonErrorOf([&] { json["list"][2]; }), "the array has no element 2");
    EXPECT_EQ(JsonErrorOf([&] { json.At("absent"); }), "\"absent\" is missing");
    // "id" is a number and "empty" a list, so neither can have a member "x".
    EXPECT_NE(JsonErrorOf([&] { json["id"]["x"]; }), "");
    EXPECT_NE(JsonErrorOf([&] { json.At("empty").GetValue("x", 5); }), "");
}

TEST(JsonData, GetValueConvertsAnyValueToTheTypeOfTheFallback) {
    const JsonData json = JsonData::Parse(
        R"({"text12":" 12 ","float":12.9,"null":null,"abc":"abc","big":3000000000,"one":1,"two":2,"true":true,
            "textTrue":"true","huge":1e300,"group":"1,234.5","list":[],"id":18446744073709551615,"wide":"-3000000000"})");
    const struct {
        const char* key;
        // The results for the fallbacks 5, int64_t(5), true, 5.0f and "5"
        int32_t asInt;
        int64_t asLong;
        bool asBool;
        float asFloat;
        const char* asText;
    } cases[] = {
        {"text12", 12, 12, false, 12, " 12 "},
        {"float", 12, 12, false, 12.9f, "12.9"},  // whole numbers lose the fraction
        // Only a null and an absent key give the fallback.
        {"null", 5, 5, true, 5, "5"},
        {"absent", 5, 5, true, 5, "5"},
        // Only true and the number 1 are true.
        {"true", 0, 0, true, 0, "True"},
        {"textTrue", 0, 0, false, 0, "true"},
        {"one", 1, 1, true, 1, "1"},
        {"two", 2, 2, false, 2, "2"},
        // A number that the type can't hold gives 0, except that a float becomes infinite.
        {"big", 0, 3000000000, false, 3e9f, "3000000000"},
        {"wide", 0, -3000000000, false, -3e9f, "-3000000000"},
        {"id", 0, 0, false, 1.8446744e19f, "18446744073709551615"},
        {"huge", 0, 0, false, std::numeric_limits<float>::infinity(), "1E+300"},
        // Values without a number give 0 as well. Only a float is read from digits with "," between them.
        {"group", 0, 0, false, 1234.5f, "1,234.5"},
        {"abc", 0, 0, false, 0, "abc"},
        {"list", 0, 0, false, 0, "(list)"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(json.GetValue(c.key, 5), c.asInt) << c.key;
        EXPECT_EQ(json.GetValue(c.key, int64_t(5)), c.asLong) << c.key;
        EXPECT_EQ(json.GetValue(c.key, true), c.asBool) << c.key;
        EXPECT_EQ(json.GetValue(c.key, 5.0f), c.asFloat) << c.key;
        EXPECT_EQ(json.GetValue(c.key, "5"), c.asText) << c.key;
    }
}

TEST(JsonData, TryGetValueTellsANullFromAnAbsentKey) {
    const JsonData json = JsonData::Parse(R"({"null":null})");

    // Both calls set the pointer to null.
    const JsonData* value = &json;
    EXPECT_TRUE(json.TryGetValue("null", value));
    EXPECT_EQ(value, nullptr);
    value = &json;
    EXPECT_FALSE(json.TryGetValue("absent", value));
    EXPECT_EQ(value, nullptr);
}

TEST(JsonData, GetValueTurnsANoneIntoAnObjectUnlessItIsConst) {
    JsonData json;  // a None

    // The key is absent, so both calls return the fallback.
    EXPECT_EQ(std::as_const(json).GetValue("x", 5), 5);
    EXPECT_TRUE(json.IsNone());

    EXPECT_EQ(json.GetValue("x", 5), 5);
    EXPECT_TRUE(json.IsObject());
}

TEST(JsonData, StrictReadersThrowForAnotherKindAndForNumbersThatDontFit) {
    const JsonData json =
        JsonData::Parse(R"({"int":7,"long":3000000000,"id":18446744073709551615,"text":"7"})");

    // These fit.
    EXPECT_EQ(json.At("int").AsDouble(), 7);
    EXPECT_EQ(json.At("id").AsUnsigned(), std::numeric_limits<uint64_t>::max());

    // The number is too large, or negative.
    EXPECT_NE(JsonErrorOf([&] { json.At("long").AsInt(); }), "");
    EXPECT_NE(JsonErrorOf([&] { json.At("id").AsLong(); }), "");
    EXPECT_NE(JsonErrorOf([&] { JsonData(-1).AsUnsigned(); }), "");

    // The value is of another kind.
    EXPECT_NE(JsonErrorOf([&] { json.At("text").AsInt(); }), "");
    EXPECT_NE(JsonErrorOf([&] { json.At("int").AsText(); }), "");
    EXPECT_NE(JsonErrorOf([&] { json.At("int").AsBool(); }), "");
}

TEST(JsonData, ErrorForBadTextNamesThePlaceButNotTheContent) {
    EXPECT_EQ(JsonErrorOf([] { JsonData::Parse("{\"token\":\n  secret}"); }),
              "line 2, column 3: this isn't valid JSON");
    for (const char* text :
         {"", "{", "[1,]", "{\"a\" 1}", "01", "1 2", "\"\xFF\"", "\"a", "nan", "{'a':1}", "1e999"}) {
        EXPECT_THAT(JsonErrorOf([&] { JsonData::Parse(text); }), HasSubstr("line 1")) << text;
    }
}

TEST(JsonData, ParsesAtMost256NestedLists) {
    const auto nestedLists = [](size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };

    EXPECT_EQ(JsonData::Parse(nestedLists(256)).Write(), nestedLists(256));
    EXPECT_NE(JsonErrorOf([&] { JsonData::Parse(nestedLists(257)); }), "");
    // So deep that a parser without the limit would overflow the stack.
    EXPECT_NE(JsonErrorOf([&] { JsonData::Parse(nestedLists(1000000)); }), "");
}

/// Objects with up to 12 members find keys by a linear search, larger ones by a hash table. So take the same
/// steps with objects of several sizes.
TEST(JsonData, MembersKeepTheirOrderAtEverySize) {
    for (const int size : {3, 12, 13, 14, 500, 200000}) {
        // {"k0":0,"k1":1,...,"k1":"new"}: the second "k1" replaces the value of the first one, in its place.
        std::string text = "{";
        for (int i = 0; i < size; ++i) text += Format("\"k{0}\":{0},", i);
        JsonData json = JsonData::Parse(text + "\"k1\":\"new\"}");
        ASSERT_EQ(json.Count(), static_cast<size_t>(size));
        EXPECT_EQ(json.Members()[1], JsonData::Member("k1", "new"));
        EXPECT_EQ(json.Members()[2].first, "k2");

        // A key that is removed and added again moves to the end.
        EXPECT_TRUE(json.Remove("k0"));
        EXPECT_FALSE(json.Remove("k0"));
        json["k0"] = true;
        EXPECT_EQ(json.Members().front().first, "k1");
        EXPECT_EQ(json.Members().back(), JsonData::Member("k0", true));

        // All other keys are still found, and no further one.
        for (int i = 2; i < size; ++i) ASSERT_EQ(json.GetValue(Format("k{0}", i), -1), i);
        EXPECT_FALSE(json.Has(Format("k{0}", size)));
    }
}

TEST(JsonData, PartOfAVeryDeepTreeCanReplaceTheTree) {
    // {"a":[{"a":[...]}]}, so deep that recursive destructors would overflow the stack.
    JsonData json;
    JsonData* deepest = &json;
    for (int i = 0; i < 500000; ++i) {
        const bool isInList = i % 2 == 1;
        deepest = isInList ? &deepest->Add({}) : &(*deepest)["a"];
    }
    *deepest = "end";

    json = std::move(json["a"]);
    json = std::move(json[0]);

    EXPECT_TRUE(json.IsObject());  // the next {"a":...}
}

BOOST_DEFINE_ENUM_CLASS(Shape, Round, Square)

struct Lantern {
    int64_t id = 0;
    std::string name = "lamp";
    Vector3 place;
};
BOOST_DESCRIBE_STRUCT(Lantern, (), (id, name, place))

struct BigLamp : Lantern {
    std::map<int32_t, std::string> rooms;
    Shape shape = Shape::Round;
    std::optional<uint8_t> level;
    std::vector<Lantern> parts;
    std::map<std::string, float> colours;
    std::shared_ptr<Lantern> twin;
    JsonData extra;
};
BOOST_DESCRIBE_STRUCT(BigLamp, (Lantern), (rooms, shape, level, parts, colours, twin, extra))

TEST(JsonMapping, ReadsAndWritesAllMembersByName) {
    // No double can hold this id. The shape is an enumerator, which is written as its number.
    const std::string text =
        R"({"id":9007199254740993,"name":"欧","place":[1.0,2.5,0.0],"rooms":{"-4":"hall"},"shape":1,"level":200,)"
        R"("parts":[{"id":1,"name":"a","place":[0.0,0.0,0.0]}],"colours":{"blue":1.0,"red":0.1},)"
        R"("twin":{"id":2,"name":"b","place":[0.0,0.0,0.0]},"extra":{"z":[1,null],"a":2.0}})";

    EXPECT_EQ(ToJson(FromJson<BigLamp>(JsonData::Parse(text))).Write(), text);
}

TEST(JsonMapping, AbsentAndNullMembersKeepTheirDefaults) {
    const auto lamp = FromJson<BigLamp>(JsonData::Parse(R"({"unknown":1,"name":null})"));

    EXPECT_EQ(lamp.name, "lamp");  // the member's default
    EXPECT_EQ(lamp.twin, nullptr);
}

TEST(JsonMapping, ReadsNamesOfEnumeratorsAndAxesOfVectors) {
    const auto lamp = FromJson<BigLamp>(JsonData::Parse(R"({"shape":"Square","place":{"x":1,"y":2,"z":3}})"));

    EXPECT_EQ(lamp.shape, Shape::Square);
    EXPECT_EQ(lamp.place, Vector3(1, 2, 3));
}

TEST(JsonMapping, KeyCaseIgnoredFindsMembersInAnyCase) {
    const JsonData json = JsonData::Parse(R"({"ID":3})");

    EXPECT_EQ(FromJson<Lantern>(json, KeyCase::Ignored).id, 3);
    EXPECT_EQ(FromJson<Lantern>(json).id, 0);  // not found
}

TEST(JsonMapping, ErrorForAWrongValueNamesItsMember) {
    // Each text has a value that doesn't suit the type of its member.
    const struct {
        const char* text;
        const char* error;
    } cases[] = {
        {R"({"name":1})", "name: expected a string, found a number"},
        {R"({"parts":[{"id":1},{"id":"x"}]})", "parts.1.id: expected a whole number, found a string"},
        {R"({"colours":{"red":"x"}})", "colours.red: expected a number, found a string"},
        {R"({"level":256})", "level: the number is out of range"},  // this member is a uint8_t
        {R"({"level":-1})", "level: the number is negative"},
        {R"({"place":[1,2]})", "place: expected 3 numbers"},
        {R"({"place":[1,2,-1e39]})", "place: the number is out of range"},
        {R"({"colours":{"red":1e39}})", "colours.red: the number is out of range"},
        {R"({"rooms":{"hall":"x"}})", "rooms.hall: the key must be a whole number"},
        {R"({"shape":"Flat"})", "shape: no value is named Flat"},
        {R"([])", "expected an object"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(JsonErrorOf([&] { FromJson<BigLamp>(JsonData::Parse(c.text)); }), c.error) << c.text;
    }
}

}  // namespace
}  // namespace engine
