#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"
#include "engine/scene/SceneObject.h"
#include "engine/script/ScriptModule.h"

namespace Sample {

class Lantern : public engine::Component {};

}  // namespace Sample

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

class ModuleTest : public testing::Test {
protected:
    ModuleTest() {
        app.clock.SetManual();
        m_sink =
            Logger::Shared().SetSink([this](Severity, std::string_view line) { log.emplace_back(line); });
    }
    ~ModuleTest() override { Logger::Shared().SetSink(m_sink); }

    static std::string Bytes(int edition) {
        return files::Read(BUILD_FOLDER "/lib/Sample" + std::to_string(edition) + ".dll");
    }
    static std::string Refusal(std::string_view bytes, std::string_view checksum = {}) {
        try {
            ScriptModule::Load(bytes, checksum);
        } catch (const ModuleError& error) {
            return error.what();
        }
        return "";
    }

    Application app;
    std::vector<std::string> log;

private:
    Logger::Sink m_sink;
};

TEST_F(ModuleTest, TheSameBytesAreOneModuleUntilAnotherEditionComes) {
    const ScriptModule& first = ScriptModule::Load(Bytes(1));
    const ScriptType* main = first.FindType("Sample.Main");
    ASSERT_TRUE(main);
    EXPECT_EQ(first.FindType("sample.main"), nullptr);

    EXPECT_TRUE(main->CallStatic("DllLoaded"));
    EXPECT_TRUE(main->CallStatic("Start", {2}));
    EXPECT_TRUE(main->CallStatic("Start", {2}));
    EXPECT_TRUE(main->CallStatic("StartCustom", {2, 0}));
    EXPECT_EQ(&ScriptModule::Load(Bytes(1)), &first);
    ScriptModule::Load(Bytes(2));
    // After edition 2, edition 1 is loaded as a new module, with its own static variables.
    EXPECT_TRUE(ScriptModule::Load(Bytes(1)).FindType("Sample.Main")->CallStatic("Start", {3}));
    EXPECT_THAT(log, ElementsAre("Edition 1 is loaded", "Start 1 on platform 2", "Start 2 on platform 2",
                                 "Start on 2 in mode 0", "Start 1 on platform 3"));
    EXPECT_FALSE(main->CallStatic("DllUnLoaded"));
    EXPECT_THROW(main->CallStatic("Start"), InvalidArgumentError);
}

TEST_F(ModuleTest, ComponentsAttachByNameAndFollowTheLastLoad) {
    // Two editions of the module contain a class with the same name. Objects of the first edition must
    // survive when the second one is loaded.
    std::vector<Component*> lanterns;
    for (int edition : {1, 2}) {
        const ScriptModule& module = ScriptModule::Load(Bytes(edition));
        SceneObject* object = SceneObject::Create("Lantern");
        lanterns.push_back(object->AddComponent(*module.FindType("Sample.Lantern")->AsComponentType()));
        EXPECT_EQ(ScriptModule::FindTypeAnywhere("Sample.Lantern"), module.FindType("Sample.Lantern"));
        EXPECT_EQ(ComponentType::Find("Sample.Lantern"), &lanterns.back()->Type());
    }
    Scene& scene = app.GetScenes().Open("Street", JsonData::Parse(R"({"children":[{"name":"New","components":[
        {"type":"Sample.Lantern","fields":{"hook":{"ref":"h"}}}]},{"name":"Hook","id":"h"}]})"),
                                        SceneMode::Additive);
    lanterns.push_back(scene.Root(0).Components().at(1));

    std::vector<std::string> values;
    for (Component* lantern : lanterns) {
        ComponentType::Call(*lantern, "SetColour", "blue");
        const ScriptType* type = ScriptModule::TypeOf(*lantern);
        for (const ScriptType::Member& member : type->Members()) {
            if (member.annotations.Find<const char*>())
                values.push_back(member.name + "=" + type->Get(*lantern, member.name).ToString());
        }
    }
    EXPECT_THAT(values, ElementsAre("Colour=blue", "brightness=1", "Colour=blue", "brightness=2",
                                    "Colour=blue", "brightness=2"));
    EXPECT_EQ(ScriptModule::TypeOf(*lanterns[0])->FindMember("light"), nullptr);
    EXPECT_TRUE(log.empty()) << log.front();

    // If another class has been registered as "Sample.Lantern", loading the module again puts the module's
    // own class back.
    ComponentType::Register<Sample::Lantern>();
    const ScriptModule& again = ScriptModule::Load(Bytes(2));
    EXPECT_EQ(ComponentType::Find("Sample.Lantern"), again.FindType("Sample.Lantern")->AsComponentType());
}

TEST_F(ModuleTest, MakesObjectsAndBringsFetchersInOrder) {
    const ScriptModule& module = ScriptModule::Load(Bytes(1), ToHex(Md5(Bytes(1))));
    EXPECT_EQ(module.Name(), "Sample");
    EXPECT_EQ(ScriptModule::LoadedModules().back().get(), &module);
    EXPECT_EQ(std::any_cast<std::string>(module.Fetchers().at(0)), "first");
    EXPECT_EQ(std::any_cast<int>(module.Fetchers().at(1)), 2);

    const ScriptType* type = module.FindType("Sample.Note");
    const std::shared_ptr<ScriptObject> note = type->CreateObject();
    type->Set(*note, "text", "Hello");
    type->Call(*note, "Add", " you");
    EXPECT_EQ(type->Get(*note, "text").AsText(), "Hello you");
    EXPECT_THROW(type->Get(*note, "size"), InvalidArgumentError);
    EXPECT_EQ(module.FindType("Sample.Main")->CreateObject(), nullptr);
}

TEST_F(ModuleTest, RefusesWhatIsNoModuleForThisClient) {
    const std::string good = Bytes(1);
    std::string other = good;
    const std::string mark = "ostrel script module, interface ";
    other.replace(other.find(mark) + mark.size(), 1, "x");
    const size_t loaded = ScriptModule::LoadedModules().size();

    EXPECT_THAT(Refusal(""), HasSubstr("isn't a script module"));
    EXPECT_THAT(Refusal(files::Read("/bin/sh")), HasSubstr("isn't a script module"));
    EXPECT_THAT(Refusal(std::string_view(good).substr(0, good.size() - 100)),
                HasSubstr("isn't a script module"));
    EXPECT_THAT(Refusal(other), HasSubstr("made for interface x"));
    EXPECT_THAT(Refusal(good, ToHex(Sha256(other))), HasSubstr("checksum"));
    EXPECT_EQ(ScriptModule::LoadedModules().size(), loaded);
    EXPECT_EQ(RegisterLibraryMetadata("System.dll", "bytes"), 0);
}

}  // namespace engine::test
