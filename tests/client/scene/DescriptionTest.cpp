#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/scene/description/SCSceneConfig.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {
namespace {

using engine::JsonData;

/// Parses a scene's description and returns what would be saved, or an empty string if the description is
/// refused.
std::string ParseAndSave(const std::string& text) {
    SCSceneModel scene;
    try {
        return scene.Parse(JsonData::Parse(text)) ? scene.Serialize().Write() : "";
    } catch (const engine::JsonError&) {
        return "";
    }
}

/// Returns the description of a scene with one component. `members` are its further members as JSON.
std::string DescribeComponent(const std::string& members) {
    return R"({"components":[{"id":"a","version":"1","objectID":"o","type":"general")" +
           (members.empty() ? "" : "," + members) + "}]}";
}
/// Returns the saved description of the same scene. Missing members have their defaults.
std::string SavedComponent(const std::string& members) {
    return R"({"version":"1.0.1","space":{"id":""},"components":[)"
           R"({"id":"a","version":"1","objectID":"o","type":"general",)" +
           members + "}]}";
}
/// Returns the description of a scene whose component has a script with one parameter.
std::string DescribeParam(const std::string& type, const std::string& value) {
    return DescribeComponent(R"("properties":[{"type":"script","class_name":"A.B","library":"l","params":[)"
                             R"({"var_name":"v","var_type":")" +
                             type + R"(","var_value":)" + value + "}]}]");
}

TEST(SceneDescription, SavedDescriptionHasDefaultsForWhatIsMissing) {
    const std::string emptyScene = R"({"version":"1.0.1","space":{"id":""},"components":[]})";
    const struct {
        const char* what;
        std::string text, saved;
    } cases[] = {
        {"no members", "{}", emptyScene},
        {"an empty version", R"({"version":"","space":{"id":"plaza"}})",
         R"({"version":"1.0.1","space":{"id":"plaza"},"components":[]})"},
        {"a component of an unknown type", R"({"components":[{"type":"widget"}]})", emptyScene},
        {"a component without item types", DescribeComponent(""),
         SavedComponent(R"("extra":{"itemType":-1,"subType":-1})")},
        {"item types that aren't integers", DescribeComponent(R"("extra":{"itemType":"12","subType":3.9})"),
         SavedComponent(R"("extra":{"itemType":12,"subType":3})")},
        {"an unknown property, and a position with a text",
         DescribeComponent(
             R"("properties":[{"type":"other"},{"type":"Transform","position":{"x":1,"y":0.5,"z":"text"},)"
             R"("rotation":{"x":0,"y":90,"z":0},"scale":{"x":1,"y":1,"z":1}}])"),
         SavedComponent(R"("extra":{"itemType":-1,"subType":-1},)"
                        R"("properties":[{"type":"transform","position":{"x":1.0,"y":0.5,"z":0.0},)"
                        R"("rotation":{"x":0.0,"y":90.0,"z":0.0},"scale":{"x":1.0,"y":1.0,"z":1.0}}])")},
    };
    for (const auto& [what, text, saved] : cases) EXPECT_EQ(ParseAndSave(text), saved) << what;
}

TEST(SceneDescription, ScriptParameterIsSavedWithItsType) {
    const struct {
        const char* type;
        const char* value;
        const char* saved;
    } cases[] = {
        {"int", "3", "3"},        {"string", "\"3\"", "\"3\""}, {"float", "0.1", "0.1"},
        {"double", "2.0", "2.0"}, {"float", "2", "2.0"},
    };
    for (const auto& [type, value, saved] : cases) {
        EXPECT_THAT(ParseAndSave(DescribeParam(type, value)),
                    testing::HasSubstr(R"("var_value":)" + std::string(saved)))
            << type;
    }
}

TEST(SceneDescription, DescriptionWithOneInvalidValueIsRefused) {
    const std::pair<const char*, std::string> cases[] = {
        {"no object", "[]"},
        {"components aren't a list", R"({"components":{}})"},
        {"component is no object", R"({"components":[7]})"},
        {"component without an id", R"({"components":[{"type":"general","version":"1"}]})"},
        {"double without a decimal point", DescribeParam("double", "2")},
        {"integer with a decimal point", DescribeParam("int", "2.0")},
        {"integer with more than 32 bits", DescribeParam("int", "3000000000")},
        {"number in place of a string", DescribeParam("string", "7")},
        {"unknown type of parameter", DescribeParam("bool", "true")},
        {"transform without rotation and scale",
         DescribeComponent(R"("properties":[{"type":"transform","position":{"x":1,"y":0.5,"z":0}}])")},
        {"asset without a path", DescribeComponent(R"("assets":{"type":"addressables","key":"k"})")},
    };
    for (const auto& [fault, text] : cases) EXPECT_EQ(ParseAndSave(text), "") << fault;
}

TEST(SceneDescription, ValueFromAScriptIsSavedIfItSuitsTheParameter) {
    using Param = SCScriptParamModel;
    // Scripts may set values of another type than the parameter has.
    const Param textForInteger(Param::ParamType::Int, "count", std::string("5"));
    EXPECT_EQ(textForInteger.Serialize().At("var_value").AsInt(), 5);

    const Param fractionForInteger(Param::ParamType::Int, "count", std::string("5.5"));
    const Param numberForText(Param::ParamType::String, "title", 5);
    const Param notANumber(Param::ParamType::Double, "price", 0.0 / 0.0);
    EXPECT_THROW(fractionForInteger.Serialize(), engine::JsonError);
    EXPECT_THROW(numberForText.Serialize(), engine::JsonError);
    EXPECT_THROW(notANumber.Serialize(), engine::JsonError);
}

}  // namespace
}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
