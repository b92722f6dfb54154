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

/// A component of the client that has the same name as one of the sample module.
class Lantern : public engine::Component {};

}  // namespace Sample

namespace engine::test {

using testing::ElementsAre;
using testing::HasSubstr;

/// The build makes two editions of the module in samples/modules/Sample.cpp. They have the same classes, but
/// each logs its own number, and gives it to its lanterns as their brightness.
///
/// Modules stay loaded until the process ends, so earlier tests may have loaded both editions already.
class ModuleTest : public testing::Test {
protected:
    ModuleTest() {
        app.clock.SetManual();
        m_sink =
            Logger::Shared().SetSink([this](Severity, std::string_view line) { log.emplace_back(line); });
    }
    ~ModuleTest() override { Logger::Shared().SetSink(m_sink); }

    static std::string FileOfEdition(int edition) {
        return files::Read(BUILD_FOLDER "/lib/Sample" + std::to_string(edition) + ".dll");
    }
    /// Loads the first edition, with new static variables because the other one has replaced it before.
    static const ScriptModule& LoadFirstEditionWithNewVariables() {
        ScriptModule::Load(FileOfEdition(2));
        return ScriptModule::Load(FileOfEdition(1));
    }
    /// Tries to load a module. Returns the text of the ModuleError, or an empty string if there is none.
    static std::string LoadError(std::string_view bytes, std::string_view checksum = {}) {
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

TEST_F(ModuleTest, EntryPointsAreCalledByNameWithTheirArguments) {
    const ScriptType* main = LoadFirstEditionWithNewVariables().FindType("Sample.Main");
    ASSERT_TRUE(main);

    constexpr int Platform = 7, Mode = 5;
    EXPECT_TRUE(main->CallStatic("DllLoaded"));
    EXPECT_TRUE(main->CallStatic("Start", {Platform}));  // also counts its calls
    EXPECT_TRUE(main->CallStatic("StartCustom", {Platform, Mode}));
    EXPECT_THAT(log, ElementsAre("Edition 1 is loaded", "Start 1 on platform 7", "Start on 7 in mode 5"));

    EXPECT_FALSE(main->CallStatic("Unknown"));
    EXPECT_THROW(main->CallStatic("Start"), InvalidArgumentError) << "without its argument";
}

TEST_F(ModuleTest, ModuleKeepsItsStaticVariablesUntilAnotherEditionReplacesIt) {
    // "Start" counts its calls in a static variable.
    const auto callStart = [](const ScriptModule& module) {
        EXPECT_TRUE(module.FindType("Sample.Main")->CallStatic("Start", {/*platform=*/7}));
    };
    const ScriptModule& first = LoadFirstEditionWithNewVariables();
    callStart(first);
    const ScriptModule& same = ScriptModule::Load(FileOfEdition(1));
    EXPECT_EQ(&same, &first);
    callStart(same);

    ScriptModule::Load(FileOfEdition(2));
    callStart(ScriptModule::Load(FileOfEdition(1)));
    EXPECT_THAT(log, ElementsAre("Start 1 on platform 7", "Start 2 on platform 7", "Start 1 on platform 7"));
}

TEST_F(ModuleTest, UnknownTypesAndMembersAreNull) {
    const ScriptModule& module = ScriptModule::Load(FileOfEdition(1));

    EXPECT_EQ(module.FindType("sample.main"), nullptr);                          // it's "Sample.Main"
    EXPECT_EQ(module.FindType("Sample.Lantern")->FindMember("light"), nullptr);  // it's "Light"
}

TEST_F(ModuleTest, ComponentsKeepTheirEditionAndNewOnesGetTheLastOne) {
    std::vector<Component*> lanterns;
    for (const int edition : {1, 2}) {
        const ScriptType* type = ScriptModule::Load(FileOfEdition(edition)).FindType("Sample.Lantern");
        lanterns.push_back(SceneObject::Create("Lantern")->AddComponent(*type->AsComponentType()));
        EXPECT_EQ(ScriptModule::FindTypeAnywhere("Sample.Lantern"), type);
        EXPECT_EQ(ComponentType::Find("Sample.Lantern"), &lanterns.back()->Type());
    }
    // Another lantern is part of a scene. It refers to the hook on which it hangs.
    Scene& scene = app.GetScenes().Open("Street", JsonData::Parse(R"({"children":[
        {"name":"Lantern","components":[{"type":"Sample.Lantern","fields":{"hook":{"ref":"h"}}}]},
        {"name":"Hook","id":"h"}]})"),
                                        SceneMode::Additive);
    lanterns.push_back(scene.Root(0).Components().at(1));

    // The brightness of a lantern is the number of its edition.
    std::vector<std::string> lights;
    for (Component* lantern : lanterns) {
        ComponentType::Call(*lantern, "SetColour", "blue");
        const ScriptType* type = ScriptModule::TypeOf(*lantern);
        lights.push_back(type->Get(*lantern, "Colour").ToString() + " " +
                         type->Get(*lantern, "brightness").ToString());
    }
    EXPECT_THAT(lights, ElementsAre("blue 1", "blue 2", "blue 2"));
    EXPECT_THAT(log, ElementsAre()) << "there are no warnings";
}

TEST_F(ModuleTest, AnnotatedMembersAreFound) {
    const ScriptType* lantern = ScriptModule::Load(FileOfEdition(1)).FindType("Sample.Lantern");
    std::vector<std::string> saved;
    for (const ScriptType::Member& member : lantern->Members()) {
        const char* const* annotation = member.annotations.Find<const char*>();
        if (annotation && std::string_view(*annotation) == "Saved") saved.push_back(member.name);
    }
    EXPECT_THAT(saved, ElementsAre("Colour", "brightness"));
}

TEST_F(ModuleTest, LoadingAModuleAgainReplacesAComponentClassOfTheClientWithTheSameName) {
    ScriptModule::Load(FileOfEdition(2));
    ComponentType::Register<Sample::Lantern>();  // the client's own class

    const ScriptModule& module = ScriptModule::Load(FileOfEdition(2));

    EXPECT_EQ(ComponentType::Find("Sample.Lantern"), module.FindType("Sample.Lantern")->AsComponentType());
}

TEST_F(ModuleTest, LoadedModuleHasItsNameAndItsFetchersInOrder) {
    const ScriptModule& module = LoadFirstEditionWithNewVariables();

    EXPECT_EQ(module.Name(), "Sample");
    EXPECT_EQ(ScriptModule::LoadedModules().back().get(), &module);
    // A fetcher can have any type. Those of this module are "first" and 2.
    EXPECT_EQ(std::any_cast<std::string>(module.Fetchers().at(0)), "first");
    EXPECT_EQ(std::any_cast<int>(module.Fetchers().at(1)), 2);
}

TEST_F(ModuleTest, ObjectsAreCreatedAndUsedByName) {
    const ScriptModule& module = ScriptModule::Load(FileOfEdition(1));
    const ScriptType* type = module.FindType("Sample.Note");

    const std::shared_ptr<ScriptObject> note = type->CreateObject();
    type->Set(*note, "text", "Hello");
    type->Call(*note, "Add", " you");

    EXPECT_EQ(type->Get(*note, "text").AsText(), "Hello you");
    EXPECT_THROW(type->Get(*note, "unknown"), InvalidArgumentError);
    EXPECT_EQ(module.FindType("Sample.Main")->CreateObject(), nullptr) << "it isn't a ScriptObject";
}

TEST_F(ModuleTest, BytesThatAreNoModuleForThisClientAreRefused) {
    const std::string good = FileOfEdition(1);
    const std::string truncated = good.substr(0, good.size() - 100);
    // The file names the interface for which the module was made. Change the first letter to x.
    std::string forOtherClient = good;
    const std::string mark = "ostrel script module, interface ";
    forOtherClient.replace(forOtherClient.find(mark) + mark.size(), 1, "x");
    const size_t loadedBefore = ScriptModule::LoadedModules().size();

    EXPECT_THAT(LoadError(""), HasSubstr("isn't a script module"));
    EXPECT_THAT(LoadError(files::Read("/bin/sh")), HasSubstr("isn't a script module"));
    EXPECT_THAT(LoadError(truncated), HasSubstr("isn't a script module"));
    EXPECT_THAT(LoadError(forOtherClient), HasSubstr("made for interface x"));
    EXPECT_THAT(LoadError(good, /*checksum=*/ToHex(Sha256("other bytes"))), HasSubstr("checksum"));
    EXPECT_EQ(ScriptModule::LoadedModules().size(), loadedBefore);

    EXPECT_EQ(LoadError(good, /*checksum=*/ToHex(Md5(good))), "");
}

TEST(ScriptModule, LibraryMetadataIsAcceptedWithoutEffect) {
    constexpr int NoError = 0;
    EXPECT_EQ(RegisterLibraryMetadata("System.dll", "bytes"), NoError);
}

}  // namespace engine::test
