#pragma once

#include <algorithm>

#include "engine/base/JsonMapping.h"
#include "engine/device/Files.h"
#include "tests/content/ContentFixture.h"

/// The positions on the square that the server uses.
struct PlazaPlaces {
    using Vector3 = engine::Vector3;
    /// A way between two stops, given by their indices. Residents who meet there step aside: at most this far
    /// to the left and to the right.
    struct Path {
        size_t from, to;
        float roomOnLeft = 0.8f, roomOnRight = 0.8f;
    };

    PlazaPlaces() {
        using engine::FromJson;
        using engine::JsonData;
        const auto json =
            JsonData::Parse(engine::files::Read(BUILD_FOLDER "/content/scenes/Plaza.places.json"));
        for (const JsonData& start : json.At("starts").Elements())
            starts.push_back(FromJson<Vector3>(start.At("position")));
        for (const JsonData& resident : json.At("standing").Elements())
            standingResidents.push_back(FromJson<Vector3>(resident.At("position")));
        for (const JsonData& stop : json.At("places").Elements()) stops.push_back(FromJson<Vector3>(stop));
        for (const JsonData& row : json.At("paths").Elements()) {
            Path path{row.At(size_t{0}).AsUnsigned(), row.At(size_t{1}).AsUnsigned()};
            const bool isNarrow = row.Count() > 2;
            if (isNarrow) {
                path.roomOnLeft = row.At(size_t{2}).ToFloat();
                path.roomOnRight = row.At(size_t{3}).ToFloat();
            }
            paths.push_back(path);
        }
    }

    /// Where players arrive, in turn.
    std::vector<Vector3> starts;
    /// Residents are characters that the server controls. Some stand, others walk between stops.
    std::vector<Vector3> standingResidents, stops;
    std::vector<Path> paths;
};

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
    }

    void OpenMarket() {
        engine::Catalog& catalog = engine::Catalog::OfSpace();
        const Json market =
            Json::Parse(engine::files::Read(SOURCE_FOLDER "/outside/server/answers/scenes/10101.json"));
        for (const Json& component : market.At("components").Elements()) {
            const std::string file =
                BUILD_FOLDER "/components/" + component.At("id").AsText() + "/1.0.0/Android/catalog.json";
            catalog.LoadCatalog(file)->Wait();
            const auto load = catalog.Instantiate(component.At("assets").At("key").AsText(), nullptr, file);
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
    /// Returns the height of the ground at this position, or -100 if there is none.
    static float GroundBelow(Vector3 position) {
        engine::RayHit hit;
        const bool found =
            engine::physics::Raycast({position + Vector3{0, 0.5f, 0}, {0, -1, 0}}, hit, 2, Layer("Ground"));
        return found ? hit.point.y : -100;
    }
    /// Returns whether a person with this radius can walk straight from one position to the other.
    static bool IsWayFree(Vector3 from, Vector3 to, float radius = 0.3f) {
        const Vector3 way = to - from;
        engine::RayHit hit;
        // Check the way at the height of the knees and of the chest.
        return std::ranges::none_of(std::initializer_list<float>{0.4f, 1.1f}, [&](float height) {
            return engine::physics::SphereCast({from + Vector3{0, height, 0}, way.Normalised()}, radius, hit,
                                               way.Length(), Layer("Wall"));
        });
    }

    const PlazaPlaces places;
};
