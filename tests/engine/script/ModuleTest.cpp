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

    /// Returns the bytes of the module's file.
    static std::string Bytes(int edition) {
        return files::Read(BUILD_FOLDER "/lib/Sample" + std::to_string(edition) + ".dll");
    }
    /// Loads the first edition with new static variables. That takes effect because the other edition has
    /// replaced an earlier one.
    static const ScriptModule& LoadFirstEditionAnew(std::string_view checksum = {}) {
        ScriptModule::Load(Bytes(2));
        return ScriptModule::Load(Bytes(1), checksum);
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
    const ScriptType* main = LoadFirstEditionAnew().FindType("Sample.Main");
    ASSERT_TRUE(main);

    EXPECT_TRUE(main->CallStatic("DllLoaded"));
    EXPECT_TRUE(main->CallStatic("Start", {2}));
    EXPECT_TRUE(main->CallStatic("StartCustom", {2, 0}));
    EXPECT_THAT(log, ElementsAre("Edition 1 is loaded", "Start 1 on platform 2", "Start on 2 in mode 0"));

    EXPECT_FALSE(main->CallStatic("DllUnLoaded"));                  // there is no such function
    EXPECT_THROW(main->CallStatic("Start"), InvalidArgumentError);  // an argument is missing
}

TEST_F(ModuleTest, SameBytesAreTheSameModuleUntilAnotherEditionIsLoaded) {
    // "Start" logs how often it has been called, which it counts in a static variable.
    const ScriptModule& first = LoadFirstEditionAnew();
    EXPECT_TRUE(first.FindType("Sample.Main")->CallStatic("Start", {2}));

    EXPECT_EQ(&ScriptModule::Load(Bytes(1)), &first);
    EXPECT_TRUE(first.FindType("Sample.Main")->CallStatic("Start", {2}));

    // After edition 2, edition 1 is loaded as a new module, with its own static variables.
    ScriptModule::Load(Bytes(2));
    EXPECT_TRUE(ScriptModule::Load(Bytes(1)).FindType("Sample.Main")->CallStatic("Start", {3}));

    EXPECT_THAT(log, ElementsAre("Start 1 on platform 2", "Start 2 on platform 2", "Start 1 on platform 3"));
}

TEST_F(ModuleTest, UnknownTypesAndMembersAreNull) {
    const ScriptModule& module = ScriptModule::Load(Bytes(1));

    EXPECT_EQ(module.FindType("sample.main"), nullptr);  // it's "Sample.Main"
    EXPECT_EQ(module.FindType("Sample.Lantern")->FindMember("light"), nullptr);
}

TEST_F(ModuleTest, ComponentsKeepTheirEditionAndNewOnesGetTheLastOne) {
    // Add a lantern of each edition. The name leads to the edition that was loaded last.
    std::vector<Component*> lanterns;
    for (int edition : {1, 2}) {
        const ScriptModule& module = ScriptModule::Load(Bytes(edition));
        SceneObject* object = SceneObject::Create("Lantern");
        lanterns.push_back(object->AddComponent(*module.FindType("Sample.Lantern")->AsComponentType()));
        EXPECT_EQ(ScriptModule::FindTypeAnywhere("Sample.Lantern"), module.FindType("Sample.Lantern"));
        EXPECT_EQ(ComponentType::Find("Sample.Lantern"), &lanterns.back()->Type());
    }

    // Add another one by its name in scene data.
    Scene& scene = app.GetScenes().Open("Street", JsonData::Parse(R"({"children":[{"name":"New","components":[
        {"type":"Sample.Lantern","fields":{"hook":{"ref":"h"}}}]},{"name":"Hook","id":"h"}]})"),
                                        SceneMode::Additive);
    lanterns.push_back(scene.Root(0).Components().at(1));

    // All three work. Their brightness is the number of their edition.
    const auto setColourAndReadSavedMembers = [](Component& lantern) {
        ComponentType::Call(lantern, "SetColour", "blue");
        std::vector<std::string> values;
        const ScriptType* type = ScriptModule::TypeOf(lantern);
        for (const ScriptType::Member& member : type->Members()) {
            const bool isSaved = member.annotations.Find<const char*>() != nullptr;  // marked as "Saved"
            if (isSaved) values.push_back(member.name + "=" + type->Get(lantern, member.name).ToString());
        }
        return values;
    };
    EXPECT_THAT(setColourAndReadSavedMembers(*lanterns[0]), ElementsAre("Colour=blue", "brightness=1"));
    EXPECT_THAT(setColourAndReadSavedMembers(*lanterns[1]), ElementsAre("Colour=blue", "brightness=2"));
    EXPECT_THAT(setColourAndReadSavedMembers(*lanterns[2]), ElementsAre("Colour=blue", "brightness=2"));
    EXPECT_TRUE(log.empty()) << log.front();
}

TEST_F(ModuleTest, LoadingAModuleAgainReplacesAnotherComponentOfTheSameName) {
    ScriptModule::Load(Bytes(2));
    ComponentType::Register<Sample::Lantern>();

    const ScriptModule& again = ScriptModule::Load(Bytes(2));

    EXPECT_EQ(ComponentType::Find("Sample.Lantern"), again.FindType("Sample.Lantern")->AsComponentType());
}

TEST_F(ModuleTest, LoadedModuleHasItsNameAndItsFetchersInOrder) {
    const ScriptModule& module = LoadFirstEditionAnew(ToHex(Md5(Bytes(1))));

    EXPECT_EQ(module.Name(), "Sample");
    EXPECT_EQ(ScriptModule::LoadedModules().back().get(), &module);
    // The sample module has the fetchers "first" and 2.
    EXPECT_EQ(std::any_cast<std::string>(module.Fetchers().at(0)), "first");
    EXPECT_EQ(std::any_cast<int>(module.Fetchers().at(1)), 2);
}

TEST_F(ModuleTest, ObjectsAreCreatedAndUsedByName) {
    const ScriptModule& module = ScriptModule::Load(Bytes(1));
    const ScriptType* type = module.FindType("Sample.Note");

    const std::shared_ptr<ScriptObject> note = type->CreateObject();
    type->Set(*note, "text", "Hello");
    type->Call(*note, "Add", " you");

    EXPECT_EQ(type->Get(*note, "text").AsText(), "Hello you");
    EXPECT_THROW(type->Get(*note, "size"), InvalidArgumentError);  // there is no such member
    // Main isn't derived from ScriptObject.
    EXPECT_EQ(module.FindType("Sample.Main")->CreateObject(), nullptr);
}

TEST_F(ModuleTest, BytesThatAreNoModuleForThisClientAreRefused) {
    const std::string good = Bytes(1);
    // The same module, but for an interface whose name begins with "x"
    std::string forOtherClient = good;
    const std::string mark = "ostrel script module, interface ";
    forOtherClient.replace(forOtherClient.find(mark) + mark.size(), 1, "x");
    const std::string_view truncated = std::string_view(good).substr(0, good.size() - 100);
    const size_t loadedBefore = ScriptModule::LoadedModules().size();

    EXPECT_THAT(LoadError(""), HasSubstr("isn't a script module"));
    EXPECT_THAT(LoadError(files::Read("/bin/sh")), HasSubstr("isn't a script module"));
    EXPECT_THAT(LoadError(truncated), HasSubstr("isn't a script module"));
    EXPECT_THAT(LoadError(forOtherClient), HasSubstr("made for interface x"));
    const std::string checksumOfOtherBytes = ToHex(Sha256(forOtherClient));
    EXPECT_THAT(LoadError(good, checksumOfOtherBytes), HasSubstr("checksum"));

    EXPECT_EQ(ScriptModule::LoadedModules().size(), loadedBefore);
}

TEST_F(ModuleTest, LibraryMetadataIsAcceptedWithoutEffect) {
    EXPECT_EQ(RegisterLibraryMetadata("System.dll", "bytes"), 0);
}

}  // namespace engine::test
