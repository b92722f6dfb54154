#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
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

    /// Returns a shader that runs this code for each pixel of an object. The code sets `result`.
    /// `declarations`: the shader's @value and @keywords lines.
    static engine::Asset<engine::Shader> PixelShader(const std::string& declarations,
                                                     const std::string& code) {
        return engine::Shader::Parse("@shader Test\n" + declarations + R"(
@include Common.glsl
@pass Forward
@vertex
void main() { gl_Position = viewProjection * vec4(WorldPosition(), 1.0); }
@fragment
out vec4 result;
)" + code,
                                     "Test.shader");
    }

    static void DrawScene() { engine::render::TakeScreenshot(); }
    /// Draws the scene and returns the colour at a position of the frame. Its edges are at -1 and 1.
    static engine::Colour PixelAt(float x, float y) {
        return engine::render::TakeScreenshot()->GetPixelBilinear(x * 0.5f + 0.5f, y * 0.5f + 0.5f);
    }
    /// The next two functions draw the scene and return the colour at a position of the frame, by default its
    /// middle: its name, or its letter.
    static std::string DrawnColour(float x = 0, float y = 0) { return ColourName(PixelAt(x, y)); }
    static char DrawnLetter(float x = 0, float y = 0) { return Letter(PixelAt(x, y)); }

    /// Draws the scene and returns the colours at several positions, such as "red black".
    static std::string DrawnColours(std::initializer_list<engine::Vector2> positions) {
        const auto picture = engine::render::TakeScreenshot();
        std::string names;
        for (const engine::Vector2 at : positions) {
            if (!names.empty()) names += ' ';
            names += ColourName(picture->GetPixelBilinear(at.x * 0.5f + 0.5f, at.y * 0.5f + 0.5f));
        }
        return names;
    }

    /// Returns the name of a colour whose parts are each 0 or 1, such as "red", or "mixed" for others.
    static std::string ColourName(engine::Colour colour) {
        constexpr const char* Names[] = {"black", "red",     "green", "yellow",
                                         "blue",  "magenta", "cyan",  "white"};
        const auto on = [](float part) { return part > 0.85f ? 1 : part < 0.15f ? 0 : 8; };
        const int bits = on(colour.r) + 2 * on(colour.g) + 4 * on(colour.b);
        return bits < 8 ? Names[bits] : "mixed";
    }
    /// Returns the first letter of the colour's name, but k for black, and "?" for a mixture.
    static char Letter(engine::Colour colour) {
        const std::string name = ColourName(colour);
        if (name == "black") return 'k';
        return name == "mixed" ? '?' : name[0];
    }

    engine::Application app;
    engine::Camera* camera;
};

inline constexpr engine::Colour Red{1, 0, 0, 1}, Green{0, 1, 0, 1}, Blue{0, 0, 1, 1};
