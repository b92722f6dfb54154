#include "content/catalog/Parts.h"

#include <gtest/gtest.h>

namespace {

using engine::JsonData;

/// Checks what `json` looks like when all parts in it are expanded.
void ExpectExpanded(Parts& parts, const char* json, const char* expected) {
    EXPECT_EQ(parts.Expand(JsonData::Parse(json)).Write(), JsonData::Parse(expected).Write());
}

TEST(Parts, PlaceholdersGetGivenValuesOrDefaults) {
    Parts parts;
    // The defaults are the part's own "with".
    parts.Add("Text", R"({"with":{"text":"", "size":20}, "object":{"text":"$text", "size":"$size"}})");
    parts.Add("Button", R"({"with":{"text":"?"}, "object":{
        "children":[{"part":"Text", "with":{"text":"$text"}}]}})");
    ExpectExpanded(parts, R"({"children":[{"part":"Button", "with":{"text":"Yes"}}, {"part":"Button"}]})",
                   R"({"children":[
        {"children":[{"text":"Yes", "size":20, "name":"Text"}], "name":"Button"},
        {"children":[{"text":"?", "size":20, "name":"Text"}], "name":"Button"}]})");
}

TEST(Parts, UseOfPartCanChangeAndAddComponents) {
    Parts parts;
    parts.Add("Button", R"({"object":{"components":[{"type":"Image", "fields":{"x":1, "y":2}}]}})");
    ExpectExpanded(parts, R"({"part":"Button", "components":[
        {"type":"Image", "fields":{"x":50}}, {"type":"Sound"}]})",
                   R"({"components":[
        {"type":"Image", "fields":{"x":50, "y":2}}, {"type":"Sound"}], "name":"Button"})");
}

TEST(Parts, IdsInPartsGetNumberOfUse) {
    Parts parts;
    parts.Add("Text", R"({"object":{"font":{"id":"font"}}})");
    parts.Add("Button", R"({"object":{"label":{"ref":"text"}, "children":[{"part":"Text", "id":"text"}]}})");
    ExpectExpanded(parts, R"({"children":[{"part":"Button", "id":"ok"}, {"part":"Button"}]})",
                   R"({"children":[
        {"label":{"ref":"text#1"}, "children":[{"font":{"id":"font#2"}, "name":"Text", "id":"text#1"}],
         "name":"Button", "id":"ok"},
        {"label":{"ref":"text#3"}, "children":[{"font":{"id":"font#4"}, "name":"Text", "id":"text#3"}],
         "name":"Button"}]})");
}

TEST(Parts, InvalidUseThrows) {
    Parts parts;
    parts.Add("ContainsItself", R"({"object":{"children":[{"part":"ContainsItself"}]}})");
    parts.Add("IsItself", R"({"object":{"part":"IsItself"}})");
    parts.Add("Text", R"({"with":{"text":""}, "object":{}})");
    for (const char* use : {R"({"part":"ContainsItself"})", R"({"part":"IsItself"})", R"({"part":"Unknown"})",
                            R"({"part":"Text", "with":{"unknown":"a"}})"})
        EXPECT_ANY_THROW(parts.Expand(JsonData::Parse(use))) << use;
}

}  // namespace
