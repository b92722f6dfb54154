#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "engine/base/Settings.h"
#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Light.h"
#include "engine/render/Pipeline.h"
#include "engine/render/Renderer.h"
#include "engine/render/gpu/Context.h"
#include "engine/scene/Application.h"

/// A scene with one camera, which looks along the z axis from the origin and renders 64 x 64 pixels. Errors
/// of the graphics card fail the test.
class Stage : public testing::Test {
protected:
    Stage() {
        engine::Settings::Get().headless = true;
        engine::Settings::Get().width = engine::Settings::Get().height = 64;
        app.clock.SetManual();
        engine::GpuContext::SetErrorHandler([](const std::string& message) { ADD_FAILURE() << message; });
        engine::render::Start(app);
        camera = engine::SceneObject::Create("Camera")->AddComponent<engine::Camera>();
        camera->clear = engine::CameraClear::Colour;
        camera->background = engine::Colour::Black();
        camera->fieldOfView = 90;
        camera->nearPlane = 0.1f;
    }
    ~Stage() override {
        engine::PipelineSettings::SetCurrent(nullptr);
        engine::render::Stop();
    }

    /// Returns a square that is visible from the front. Seen from there, its vertices are in clockwise order.
    static engine::Asset<engine::Mesh> Quad(float half = 1) {
        auto mesh = engine::Asset<engine::Mesh>::Make("Quad");
        mesh->SetVertices(std::vector<engine::Vector3>{
            {-half, -half, 0}, {-half, half, 0}, {half, half, 0}, {half, -half, 0}});
        mesh->SetUv(std::vector<engine::Vector2>{{0, 0}, {0, 1}, {1, 1}, {1, 0}});
        mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
        mesh->RecalculateNormals();
        return mesh;
    }
    /// Returns a material with a single colour.
    static engine::Asset<engine::Material> Plain(engine::Colour colour, const char* shader = "Unlit") {
        auto material = engine::Asset<engine::Material>::Make(engine::Shader::Find(shader), "Plain");
        material->SetColour("_Color", colour);
        return material;
    }
    /// Creates an object that shows the mesh, by default in the middle of the picture. At its distance of 2,
    /// the picture is 4 units wide and high.
    static engine::MeshRenderer* Put(engine::Asset<engine::Mesh> mesh,
                                     engine::Asset<engine::Material> material,
                                     engine::Vector3 position = {0, 0, 2}) {
        auto* object = engine::SceneObject::Create("Thing");
        object->Transform().SetPosition(position);
        const auto renderer = object->AddComponent<engine::MeshRenderer>();
        renderer->SetMesh(std::move(mesh));
        renderer->SetSharedMaterials({std::move(material)});
        return renderer;
    }

    /// Draws the scene and returns a letter for the colour at a position of the frame, by default its middle.
    /// Its edges are at -1 and 1.
    static char Seen(float x = 0, float y = 0) { return Letter(PixelAt(x, y)); }
    /// Draws the scene and returns the colour at a position of the frame.
    static engine::Colour PixelAt(float x, float y) {
        return engine::render::TakeScreenshot()->GetPixelBilinear(x * 0.5f + 0.5f, y * 0.5f + 0.5f);
    }
    /// Returns r (red), g (green), b (blue), c (cyan), m (magenta), y (yellow), w (white), k (black), or "?"
    /// for a mixture.
    static char Letter(engine::Colour c) {
        const auto on = [](float part) { return part > 0.85f ? 1 : part < 0.15f ? 0 : 8; };
        constexpr char Letters[] = "krgybmcw";
        const int bits = on(c.r) + 2 * on(c.g) + 4 * on(c.b);
        return bits < 8 ? Letters[bits] : '?';
    }

    engine::Application app;
    engine::Camera* camera;
};

inline constexpr engine::Colour Red{1, 0, 0, 1}, Green{0, 1, 0, 1}, Blue{0, 0, 1, 1};
