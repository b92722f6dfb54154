#pragma once

#include "client/facade/Assembly.h"
#include "tests/client/framework/modules/ModulesTest.h"

namespace engine::test {

/// Fixture for host components, which create scripts by class name. The framework and the facade each have
/// two kinds: one for scripts of the client's own package, and one for scripts of worlds' packages.
class ScriptsTest : public ModulesTest {
protected:
    ScriptsTest() {
        Telvo::VR::Vask::RegisterFacadeTypes();
        Ship("TLHotfix.dll", Module("1"));
        Ship("Hotfix.dll", Module("1"));
        Internal()->LoadScript();
        const auto worlds = ServiceManager::Get<IAssetsManager>();
        worlds->Init("Hotfix.dll", "Hotfix.pdb", false);
        worlds->SetAssets(Package("world"));
        worlds->LoadScript();
        EXPECT_EQ(Said().back(), "tea world 2 0");
    }
    /// Opens a scene with one object, and returns that object. It has a host component for each of `scripts`.
    /// The first script gets `data`.
    static SceneObject* Open(const std::string& host, const std::vector<std::string>& scripts,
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
    static SceneObject* Open(const std::string& host, const std::string& script) {
        return Open(host, std::vector{script});
    }
};

}  // namespace engine::test
