#include <algorithm>

#include "bench/Benchmark.h"
#include "client/player/rig/Player.h"
#include "client/scene/description/SCSceneModel.h"
#include "client/scene/streaming/PrefabHandlerManager.h"
#include "engine/base/Text.h"
#include "engine/scene/Application.h"

// Measures how long it takes to read the description of a space. Also measures frames in a space with 10,000
// parts, which are loaded only when the player comes near.

namespace {

using engine::JsonData;
using engine::SceneObject;
using Telvo::Zuzi::QEL::SCSceneLoader::SCSceneModel;

/// Returns the description of a space with this number of components, which are all lamps.
std::string Description(int components) {
    std::string text = R"({"version":"1.0.1","space":{"id":"space"},"components":[)";
    for (int i = 0; i < components; ++i) {
        const std::string number = engine::ToText(i);
        text +=
            std::string(i ? "," : "") +
            R"({"id":"c-lamp","version":"1.0.0","objectID":"3f2b8c1e-5d4a-4e6f-9a7b-)" + number +
            R"(","type":"general","extra":{"itemType":12,"subType":3},"properties":[)"
            R"({"type":"transform","position":{"x":)" +
            number +
            R"(.25,"y":0,"z":2.5},"rotation":{"x":0,"y":90,"z":0},"scale":{"x":1,"y":1,"z":1}},)"
            R"({"type":"script","class_name":"Demo.Lamp","library":"Telvo.Zuzi.QEL.SCScripts","params":[)"
            R"({"var_name":"count","var_type":"int","var_value":3},)"
            R"({"var_name":"label","var_type":"string","var_value":"hello"},)"
            R"({"var_name":"speed","var_type":"float","var_value":30}]}],)"
            R"("assets":{"type":"addressables","key":"Assets/Lamp.prefab","path":"{uri}/{platform}/catalog_sc.json"}})";
    }
    return text + "]}";
}

/// Compares reading the description of a space with only parsing its JSON.
const bench::Benchmark description("description", [] {
    const std::string text = Description(1000);
    SCSceneModel whole;
    if (!whole.Parse(JsonData::Parse(text)) || whole.ComponentModels.size() != 1000)
        throw std::logic_error("The description can't be read");
    bench::Compare(
        "read-1000-components", 1.5,
        [&] {
            SCSceneModel scene;
            bench::DoNotOptimise(scene.Parse(JsonData::Parse(text)));
        },
        [&] { bench::DoNotOptimise(JsonData::Parse(text)); });
});

/// Measures the longest frame in a space with 10,000 parts that are too far away to be loaded.
const bench::Benchmark pieces("pieces", [] {
    using namespace Telvo::VR;
    constexpr double HalfFrame = 0.5 / 60;
    engine::Application app;
    app.clock.SetManual();
    SceneObject* head = SceneObject::Create("Head");
    SceneObject::Create("Rig")->AddComponent<Player>()->hmdTransforms = {&head->Transform()};
    Vask::PrefabHandlerManager::Instance()->StartLoadPrefab(/*level=*/0);
    for (int i = 0; i < 10'000; ++i) {
        SceneObject* place = SceneObject::Create("Place");
        place->SetActive(false);
        Vask::PrefabHandler& piece = *place->AddComponent<Vask::PrefabHandler>();
        // Put the parts at different distances from the player, all too far away to be loaded.
        piece.curPrefabConfig = {.resPath = "none", .center = {15.0f + 0.12f * i, 0, 0}, .loadDistance = 10};
        place->SetActive(true);
    }
    if (!Vask::PrefabHandler::GetPlayerTrans()) throw std::logic_error("The player is missing");
    double longest = 0;
    constexpr int Frames = 60 * 45;  // 45 seconds, so that the most distant parts are checked, too
    for (int frame = 0; frame < Frames; ++frame)
        longest = std::max(longest, bench::SecondsFor([&] { app.RunFrame(); }));
    bench::Report("longest-frame-of-10000-pieces", longest / HalfFrame, 1);
    engine::Scenes::Get().DestroyAll();
});

}  // namespace
