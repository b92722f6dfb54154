#pragma once

#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"
#include "tests/content/ContentFixture.h"

/// Opens the shipped town square, with the market that the local server adds to it.
class PlazaTest : public ContentTest {
protected:
    using Json = engine::JsonData;
    using Vector3 = engine::Vector3;

    PlazaTest() {
        const auto load = engine::LoadScene("Plaza", engine::SceneMode::Single);
        load->Wait();
        app.RunUntil([&] { return load->Done(); });
        OpenMarket();
        app.RunFrame(0.02);
        places = Json::Parse(engine::files::Read(BUILD_FOLDER "/content/scenes/Plaza.places.json"));
    }

    void OpenMarket() {
        engine::Catalog& catalog = engine::Catalog::OfSpace();
        const Json market =
            Json::Parse(engine::files::Read(SOURCE_FOLDER "/outside/server/answers/scenes/10101.json"));
        for (const Json& component : market.At("components").Elements()) {
            const std::string file =
                BUILD_FOLDER "/components/" + component.At("id").AsText() + "/1.0.0/Android/catalog.json";
            catalog.LoadCatalog(file)->Wait();
            const auto load =
                catalog.Instantiate(component.At("assets").At("key").AsText(), nullptr, file);
            load->Wait();
            app.RunUntil([&] { return load->Done(); });
            const Json& place = component.At("properties").At(size_t{0});
            const auto vector = [&](const char* name) {
                const Json& json = place.At(name);
                return Vector3{json.At("x").ToFloat(), json.At("y").ToFloat(), json.At("z").ToFloat()};
            };
            load->Result()->Transform().SetPosition(vector("position"));
            load->Result()->Transform().SetEuler(vector("rotation"));
        }
    }

    static uint32_t Layer(const char* name) { return 1u << engine::layers::ByName(name); }
    static float GroundBelow(Vector3 position) {
        engine::RayHit hit;
        const bool found =
            engine::physics::Raycast({position + Vector3{0, 0.5f, 0}, {0, -1, 0}}, hit, 2, Layer("Ground"));
        return found ? hit.point.y : -100;
    }

    Json places;
};
