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

/// How often one frame makes each of the calls that count.
struct Calls {
    size_t draws = 0, vertexArrays = 0, vertexBuffers = 0, uniforms = 0, textures = 0, programs = 0,
           ranges = 0;
    /// What is drawn in all of them together: a call may draw many equal objects.
    size_t objects = 0;
};

/// A world with a sun and one camera that draws into a small texture. The driver compiles and uploads; then
/// its functions give way to ones that do nothing.
class DrawingScene {
public:
    DrawingScene();
    ~DrawingScene();

    engine::Asset<engine::Mesh> Box(float half) const;
    std::vector<engine::Asset<engine::Material>> Materials(size_t count) const;
    engine::SceneObject* Add(const engine::Asset<engine::Mesh>& mesh,
                             const engine::Asset<engine::Material>& material, engine::Vector3 place);

    void Draw() { camera->Render(); }
    /// After everything is in place: draws once for real, counts a frame's calls, and takes the driver away.
    Calls Silence();

    engine::Application app;
    engine::Camera* camera;

private:
    engine::GlFunctions m_driver;
};

/// The same calls from a plain loop, with the values of materials between.
void MakeCalls(const Calls& calls);

}  // namespace bench
