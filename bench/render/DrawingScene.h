#pragma once

#include <memory>
#include <vector>

#include "engine/render/Camera.h"
#include "engine/render/Drawing.h"
#include "engine/render/Light.h"
#include "engine/render/Renderer.h"
#include "engine/render/gpu/Functions.h"
#include "engine/scene/Application.h"

namespace bench {

/// Number of calls that a frame makes to the graphics driver, by kind.
struct Calls {
    size_t draws = 0, vertexArrays = 0, vertexBuffers = 0, uniforms = 0, textures = 0, programs = 0,
           ranges = 0;
    /// Number of drawn objects. It can be higher than `draws`, since one call may draw many equal objects.
    size_t objects = 0;
};

/// A scene with a sun and one camera, which renders to a small texture. After StubDriver(), the driver's
/// functions do nothing, so that only the engine's own work is measured.
class DrawingScene {
public:
    DrawingScene();
    ~DrawingScene();

    engine::Asset<engine::Mesh> Box(float half) const;
    std::vector<engine::Asset<engine::Material>> Materials(size_t count) const;
    engine::SceneObject* Add(const engine::Asset<engine::Mesh>& mesh,
                             const engine::Asset<engine::Material>& material, engine::Vector3 position);

    void Draw() { camera->Render(); }
    /// Replaces the driver's functions with empty ones, and returns how many calls a frame makes. Before
    /// that, draws a few frames, so that the driver compiles shaders and uploads data. Call this after adding
    /// all objects.
    Calls StubDriver();

    engine::Application app;
    engine::Camera* camera;

private:
    engine::GlFunctions m_driver;
};

/// The baseline: makes as many driver calls as `calls` says, in plain loops. This includes the calls that set
/// material values.
void MakeCalls(const Calls& calls);

}  // namespace bench
