#include "bench/render/DrawingScene.h"

#include "engine/base/Settings.h"

using namespace engine;

namespace bench {

namespace {

/// The calls that the functions from SetCounter() have counted.
Calls g_calls;

/// Replaces a driver function with one that only counts its calls.
template <size_t Calls::*Count, typename... Args>
void SetCounter(void (*&function)(Args...)) {
    function = [](Args...) { ++(g_calls.*Count); };
}

}  // namespace

DrawingScene::DrawingScene() {
    Settings::Get().headless = true;
    app.clock.SetManual();
    render::Start(app);
    camera = SceneObject::Create("Camera")->AddComponent<Camera>();
    camera->target = Asset<RenderTexture>::Make(64, 36);
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({50, 30, 0});
}

DrawingScene::~DrawingScene() {
    // Restore the driver's functions, which are needed to release everything.
    if (m_driver.DrawElements) gl = m_driver;
    render::Stop();
}

/// Creates a cube. `half` is half the length of its edges.
Asset<Mesh> DrawingScene::Box(float half) const {
    // The lowest three bits of a corner's index are its side on each axis.
    std::vector<Vector3> corners;
    for (int i = 0; i < 8; ++i)
        corners.push_back({i & 1 ? half : -half, i & 2 ? half : -half, i & 4 ? half : -half});
    Asset<Mesh> mesh = Asset<Mesh>::Make("Box");
    mesh->SetVertices(corners);
    mesh->SetTriangles(std::vector<uint32_t>{0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                             2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5});
    mesh->RecalculateNormals();
    return mesh;
}

/// Creates materials with different colours and textures.
std::vector<Asset<Material>> DrawingScene::Materials(size_t count) const {
    std::vector<Asset<Material>> materials;
    for (size_t i = 0; i < count; ++i) {
        Asset<Material>& material = materials.emplace_back(Asset<Material>::Make(Shader::Find("Standard")));
        material->SetColour("_Color", {static_cast<float>(i) / static_cast<float>(count), 0.5f, 0.5f, 1});
        material->SetFloat("_Roughness", 0.5f);
        material->SetMainTexture(Asset<Texture>::Make(4, 4));
    }
    return materials;
}

/// Adds an object with this mesh.
SceneObject* DrawingScene::Add(const Asset<Mesh>& mesh, const Asset<Material>& material, Vector3 position) {
    SceneObject* object = SceneObject::Create("Thing");
    object->Transform().SetPosition(position);
    const auto renderer = object->AddComponent<MeshRenderer>();
    renderer->SetMesh(mesh);
    renderer->SetSharedMaterials({material});
    return object;
}

/// Replaces the driver's functions with empty ones, and returns how many calls a frame makes.
Calls DrawingScene::StubDriver() {
    // Let the driver compile shaders and upload data.
    for (int i = 0; i < 3; ++i) Draw();
    m_driver = gl;
    gl = GlFunctions::NoOps();
    const GlFunctions emptyFunctions = gl;

    // Count the calls of one frame.
    gl.DrawElements = [](GLenum, GLsizei, GLenum, const void*) { ++g_calls.draws, ++g_calls.objects; };
    gl.DrawElementsInstanced = [](GLenum, GLsizei, GLenum, const void*, GLsizei count) {
        ++g_calls.draws;
        g_calls.objects += static_cast<size_t>(count);
    };
    SetCounter<&Calls::vertexArrays>(gl.BindVertexArray);
    SetCounter<&Calls::vertexBuffers>(gl.BindVertexBuffer);
    SetCounter<&Calls::uniforms>(gl.Uniform1fv);
    SetCounter<&Calls::uniforms>(gl.Uniform4fv);
    SetCounter<&Calls::textures>(gl.BindTexture);
    SetCounter<&Calls::programs>(gl.UseProgram);
    SetCounter<&Calls::ranges>(gl.BindBufferRange);
    g_calls = {};
    Draw();

    gl = emptyFunctions;
    return g_calls;
}

/// The baseline: makes as many driver calls as `calls` says, in plain loops. Their arguments don't matter,
/// because the functions are empty.
void MakeCalls(const Calls& calls) {
    const float values[4] = {};
    for (size_t i = 0; i < calls.programs; ++i) gl.UseProgram(1);
    for (size_t i = 0; i < calls.uniforms; ++i) gl.Uniform4fv(1, 1, values);
    for (size_t i = 0; i < calls.textures; ++i) {
        gl.ActiveTexture(GL_TEXTURE0);
        gl.BindTexture(GL_TEXTURE_2D, 1);
    }
    for (size_t i = 0; i < calls.ranges; ++i) gl.BindBufferRange(GL_UNIFORM_BUFFER, 1, 1, 0, 1024);
    for (size_t i = 0; i < calls.vertexArrays; ++i) gl.BindVertexArray(1);
    for (size_t i = 0; i < calls.draws; ++i) {
        gl.BindVertexBuffer(15, 1, static_cast<GLintptr>(i * 64), 64);
        gl.DrawElements(GL_TRIANGLES, 36, GL_UNSIGNED_SHORT, nullptr);
    }
}

}  // namespace bench
