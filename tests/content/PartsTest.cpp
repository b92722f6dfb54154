#include "content/catalog/Parts.h"

#include <gtest/gtest.h>

namespace {

using engine::JsonData;

TEST(Parts, EachUseGetsItsValuesExtraComponentsAndOwnIds) {
    // A button contains a text, and refers to it by its id.
    Parts parts;
    parts.Add("Text", R"({"with":{"text":"","size":20},"object":{"components":[
        {"type":"Label","id":"l","fields":{"text":"$text","size":"$size"}}]}})");
    parts.Add("Button", R"({"with":{"text":"?"},"object":{"components":[
        {"type":"Button","fields":{"label":{"ref":"text"},"at":[0,0]}}],
        "children":[{"part":"Text","id":"text","with":{"text":"$text"}}]}})");

    // The window has two buttons. The first gets a text, another place and a sound. The second stays as the
    // part defines it, with the text "?" at [0,0].
    const JsonData window = parts.Expand(JsonData::Parse(R"({"name":"W","children":[
        {"part":"Button","id":"ok","with":{"text":"Yes"},"components":[
            {"type":"Button","fields":{"at":[1,2]}},{"type":"Sound"}]},
        {"part":"Button"}]})"));

    // Ids inside of parts get a number, so that both buttons refer to their own text.
    EXPECT_EQ(window.Write(),
              R"({"name":"W","children":[{"components":[)"
              R"({"type":"Button","fields":{"label":{"ref":"text#1"},"at":[1,2]}},{"type":"Sound"}],)"
              R"("children":[{"components":[{"type":"Label","id":"l#2","fields":{"text":"Yes","size":20}}],)"
              R"("name":"Text","id":"text#1"}],"name":"Button","id":"ok"},)"
              R"({"components":[{"type":"Button","fields":{"label":{"ref":"text#3"},"at":[0,0]}}],)"
              R"("children":[{"components":[{"type":"Label","id":"l#4","fields":{"text":"?","size":20}}],)"
              R"("name":"Text","id":"text#3"}],"name":"Button"}]})");
}

TEST(Parts, ImpossiblePartThrows) {
    Parts parts;
    parts.Add("Endless", R"({"object":{"children":[{"part":"Endless"}]}})");
    parts.Add("Same", R"({"object":{"part":"Same"}})");
    parts.Add("Text", R"({"with":{"text":""},"object":{}})");
    for (const char* use : {
             R"({"part":"Endless"})",                 // contains itself
             R"({"part":"Same"})",                    // consists of itself
             R"({"part":"Nobody"})",                  // doesn't exist
             R"({"part":"Text","with":{"txt":"a"}})"  // has no parameter "txt"
         }) {
        EXPECT_ANY_THROW(parts.Expand(JsonData::Parse(use))) << use;
    }
}

}  // namespace
