#pragma once

#include "client/facade/Assembly.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

/// Fixture for host components, which create scripts by class name. The framework and the facade each have
/// two kinds: one for scripts of the client's own package, and one for scripts of worlds' packages. Before
/// each test, the main modules of both packages are loaded.
class ScriptsTest : public ModulesTest {
protected:
    ScriptsTest() {
        Telvo::VR::Vask::RegisterFacadeTypes();
        Ship("TLHotfix.dll", MainModule(1));
        Ship("Hotfix.dll", MainModule(1));
        SetUpClientPackage()->LoadScript();
        const auto worlds = SetUpWorldPackages();
        worlds->SetAssets(PackageAt("world"));
        worlds->LoadScript();
        EXPECT_EQ(TakeModuleLog().back(), WorldMainCalled);
    }
    /// Opens a scene with one object, and returns that object. It has a host component for each of `scripts`.
    /// The first script gets `data`.
    static SceneObject* OpenScene(const std::string& host, const std::vector<std::string>& scripts,
                                  const std::string& data = "") {
        std::string components = R"({"type":")" + SceneObject::RectangleType().Name() + R"("})";
        for (const std::string& script : scripts) {
            components += R"(,{"type":"Telvo.)" + host + R"(","fields":{"scriptClassName":")" + script +
                          R"(","OtherData":")" + (&script == &scripts.front() ? data : "") + R"("}})";
        }
        Scenes::Get().Open(
            "Test", JsonData::Parse(R"({"children":[{"name":"Pot","components":[)" + components + "]}]}"),
            SceneMode::Single);
        SceneObject* pot = nullptr;
        Scenes::Get().Walk(true, [&](SceneObject& object) { pot = object.Name() == "Pot" ? &object : pot; });
        return pot;
    }
    static SceneObject* OpenScene(const std::string& host, const std::string& script) {
        return OpenScene(host, std::vector{script});
    }
};

}  // namespace engine::test
