#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/scene/description/SCSceneConfig.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {
namespace {

using engine::JsonData;

/// Parses a scene's description and returns what would be saved, or an empty string if the description is
/// refused.
std::string Saved(const std::string& text) {
    SCSceneModel scene;
    try {
        return scene.Parse(JsonData::Parse(text)) ? scene.Serialize().Write() : "";
    } catch (const engine::JsonError&) {
        return "";
    }
}

std::string WithComponent(const std::string& members) {
    return R"({"components":[{"id":"a","version":"1","objectID":"o","type":"general")" + members + "}]}";
}
std::string WithParam(const std::string& type, const std::string& value) {
    return WithComponent(R"(,"properties":[{"type":"script","class_name":"A.B","library":"l","params":[)"
                         R"({"var_name":"v","var_type":")" +
                         type + R"(","var_value":)" + value + "}]}]");
}
const std::string Place = R"({"x":1,"y":0.5,"z":"text"})";

TEST(SceneDescription, ReadsAndWritesTheSameForm) {
    const std::string head = R"({"version":"1.0.1","space":{"id":""},"components":[)",
                      component = R"({"id":"a","version":"1","objectID":"o","type":"general",)";
    const struct {
        std::string text, saved;
    } cases[] = {
        {"{}", head + "]}"},
        {R"({"version":"","space":{"id":"s"}})", R"({"version":"1.0.1","space":{"id":"s"},"components":[]})"},
        {WithComponent(""), head + component + R"("extra":{"itemType":-1,"subType":-1}}]})"},
        {WithComponent(R"(,"extra":{"itemType":"12","subType":3.9})"),
         head + component + R"("extra":{"itemType":12,"subType":3}}]})"},
        {WithComponent(R"(,"properties":[{"type":"other"},{"type":"Transform","position":)" + Place +
                       R"(,"rotation":{"x":0,"y":90,"z":0},"scale":{"x":1,"y":1,"z":1}}])"),
         head + component +
             R"("extra":{"itemType":-1,"subType":-1},"properties":[{"type":"transform","position":)"
             R"({"x":1.0,"y":0.5,"z":0.0},"rotation":{"x":0.0,"y":90.0,"z":0.0},"scale":{"x":1.0,"y":1.0,"z":1.0}}]}]})"},
        {R"({"components":[{"type":"widget"}]})", head + "]}"},
    };
    for (const auto& [text, saved] : cases) EXPECT_EQ(Saved(text), saved) << text;
    for (const auto& [type, value] :
         {std::pair{"int", "3"}, {"string", "\"3\""}, {"float", "0.1"}, {"double", "2.0"}})
        EXPECT_THAT(Saved(WithParam(type, value)), testing::HasSubstr(R"("var_value":)" + std::string(value)))
            << type;
    EXPECT_THAT(Saved(WithParam("float", "2")), testing::HasSubstr(R"("var_value":2.0)"));
}

TEST(SceneDescription, OneWrongValueRefusesTheWhole) {
    for (const std::string& text :
         {std::string("[]"), std::string(R"({"components":{}})"), std::string(R"({"components":[7]})"),
          std::string(R"({"components":[{"type":"general","version":"1"}]})"), WithParam("double", "2"),
          WithParam("int", "2.0"), WithParam("int", "3000000000"), WithParam("string", "7"),
          WithParam("bool", "true"),
          WithComponent(R"(,"properties":[{"type":"transform","position":)" + Place + "}]"),
          WithComponent(R"(,"assets":{"type":"addressables","key":"k"})")})
        EXPECT_EQ(Saved(text), "") << text;
    // Scripts may set values of the wrong type. Serialize() throws if it can't convert a value.
    using Param = SCScriptParamModel;
    EXPECT_EQ(Param(Param::ParamType::Int, "v", std::string("5")).Serialize().At("var_value").AsInt(), 5);
    for (const auto& param :
         {Param(Param::ParamType::Int, "v", std::string("5.5")), Param(Param::ParamType::String, "v", 5),
          Param(Param::ParamType::Double, "v", 0.0 / 0.0)})
        EXPECT_THROW(param.Serialize(), engine::JsonError);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
