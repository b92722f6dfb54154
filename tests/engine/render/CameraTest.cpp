#include "engine/render/Camera.h"

#include "Stage.h"

using namespace engine;

class CameraPicture : public Stage {};

TEST_F(CameraPicture, ScreenPointsAndRaysLeadToWhatIsDrawnThere) {
    // At a distance of 2, the picture is 4 units or 64 pixels wide. So one unit is 16 pixels.
    const Vector3 place{1, 0.5f, 2};
    Put(Quad(0.1f), Plain(Red), place);

    const Vector3 pixel = camera->WorldToScreenPoint(place);
    EXPECT_NEAR(pixel.x, 32 + 16, 0.01f);
    EXPECT_NEAR(pixel.y, 32 + 8, 0.01f);
    EXPECT_NEAR(pixel.z, 2, 0.001f);
    EXPECT_EQ(DrawnColour(pixel.x / 32 - 1, pixel.y / 32 - 1), "red");

    const Ray ray = camera->ScreenPointToRay({48, 40});
    const float length = (place.z - ray.origin.z) / ray.direction.z;
    EXPECT_LT(Distance(ray.At(length), place), 1e-4f);

    camera->SetEnabled(false);
    EXPECT_EQ(camera->ScreenPointToRay({48, 40}).direction, ray.direction) << "from a disabled camera";
}

TEST_F(CameraPicture, PointOutsideTheViewIsBehindOneFrustumPlane) {
    // Look along the x axis. At a distance of 10, the view reaches 10 to the left, right, down and up.
    camera->Transform().SetEuler({0, 90, 0});
    camera->nearPlane = 0.1f;
    camera->farPlane = 50;
    const std::array<Plane, 6> planes = camera->FrustumPlanes();
    for (const Plane& plane : planes) EXPECT_GT(plane.DistanceTo({10, 0, 0}), 0);

    // In the order of the planes
    const struct {
        const char* place;
        Vector3 point;
    } outside[] = {{"left", {10, 0, 11}},  {"right", {10, 0, -11}},     {"below", {10, -11, 0}},
                   {"above", {10, 11, 0}}, {"too near", {0.05f, 0, 0}}, {"too far", {51, 0, 0}}};
    for (size_t point = 0; point < 6; ++point) {
        for (size_t plane = 0; plane < 6; ++plane)
            EXPECT_EQ(planes[plane].DistanceTo(outside[point].point) < 0, plane == point)
                << outside[point].place << ", plane " << plane;
    }
}

TEST_F(CameraPicture, CameraWithHigherDepthDrawsOverOthersInItsPartOfTheScreen) {
    Put(Quad(), Plain(Red));
    camera->fieldOfView = 80;

    // The second camera has the right half of the screen, and shows only its blue background.
    const auto second = SceneObject::Create("Second")->AddComponent<Camera>();
    second->CopyFrom(*camera);
    EXPECT_EQ(second->fieldOfView, 80);
    second->background = Blue;
    second->cullingMask = 0;
    second->SetPixelRectangle({32, 0, 32, 64});
    EXPECT_EQ(second->PixelWidth(), 32);
    EXPECT_EQ(second->Aspect(), 0.5f);
    EXPECT_EQ(DrawnColours({{-0.3f, 0}, {0.3f, 0}}), "red blue") << "equal depth: the later one is on top";

    second->depth = -1;
    EXPECT_EQ(DrawnColours({{-0.3f, 0}, {0.3f, 0}}), "red red");

    // Now the first camera draws over the second one. Without clearing, it leaves the blue beside its square.
    camera->clear = CameraClear::Depth;
    EXPECT_EQ(DrawnColours({{0.3f, 0}, {0.8f, 0}}), "red blue");
}

TEST_F(CameraPicture, DisabledCameraRendersIntoItsTextureOnRequest) {
    Put(Quad(), Plain(Green));
    const auto photographer = SceneObject::Create("Photographer")->AddComponent<Camera>();
    photographer->SetEnabled(false);
    photographer->clear = CameraClear::Colour;
    photographer->background = Red;
    photographer->target = Asset<RenderTexture>::Make(16, 8);

    photographer->Render();

    const Asset<Texture> photo = RenderTexture::Read(photographer->target);
    EXPECT_EQ(ColourName(photo->GetPixel(8, 4)), "green") << "the square in the middle";
    EXPECT_EQ(ColourName(photo->GetPixel(0, 4)), "red") << "the background at the edge";
}

TEST_F(CameraPicture, CubeTextureShowsEachSideInItsFace) {
    // A square of another colour on each side of the camera, in the order of the cube's faces
    const struct {
        Vector3 position;
        Colour colour;
        const char* name;
    } sides[] = {{{3, 0, 0}, Red, "red"},           {{-3, 0, 0}, Green, "green"},
                 {{0, 3, 0}, Blue, "blue"},         {{0, -3, 0}, {1, 1, 0, 1}, "yellow"},
                 {{0, 0, 3}, {0, 1, 1, 1}, "cyan"}, {{0, 0, -3}, {1, 1, 1, 1}, "white"}};
    for (const auto& side : sides) {
        const auto material = Plain(side.colour);
        material->SetInteger("_Cull", 0);
        Put(Quad(1), material, side.position)->Transform().SetForward(side.position);
    }

    // A mark above the front side
    Put(Quad(0.4f), Plain(Red), {0, 2, 3});

    const auto cube = Asset<CubeTexture>::Make(32);
    camera->RenderToCube(cube);
    for (int face = 0; face < 6; ++face)
        EXPECT_EQ(ColourName(cube->ReadFace(face)->GetPixel(16, 16)), sides[face].name) << "face " << face;

    constexpr int Front = 4;
    EXPECT_EQ(ColourName(cube->ReadFace(Front)->GetPixel(16, 26)), "red") << "the mark is above";
    EXPECT_EQ(ColourName(cube->ReadFace(Front)->GetPixel(16, 5)), "black") << "there is none below";

    const Asset<Texture> front = cube->ReadFace(Front);
    for (int i = 0; i < 32 * 32; ++i)
        ASSERT_NE(ColourName(front->GetPixel(i % 32, i / 32)), "mixed") << "edges aren't smoothed";
}

namespace {

/// Swaps red and blue, as the client's image effects might.
class Swap : public Component, public ImageHook {
public:
    void OnImage(const Asset<RenderTexture>& source, const Asset<RenderTexture>& destination) override {
        static const Asset<Shader> shader = Shader::Parse(R"(
@shader Test/Swap
@value _MainTex texture black main
@pass Swap
@vertex
@include FullScreen.glsl
@fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 result;
void main() { result = texture(_MainTex, uv).bgra; }
)",
                                                          "Swap.shader");
        Material material(shader);
        DrawTexture(source, destination, material);
    }
};

}  // namespace

TEST_F(CameraPicture, ImageHooksChangeTheFinishedPictureOneAfterTheOther) {
    // Each hook swaps red and blue.
    Put(Quad(), Plain(Red));
    const auto first = camera->Owner().AddComponent<Swap>();
    EXPECT_EQ(DrawnColour(), "blue");

    // A second hook swaps the colours back, until the first one is disabled.
    camera->Owner().AddComponent<Swap>();
    EXPECT_EQ(DrawnColour(), "red");
    first->SetEnabled(false);
    EXPECT_EQ(DrawnColour(), "blue");
}

/// A grey ground, which the camera sees from above with the sky behind it. The sun shines straight down.
class GroundPicture : public CameraPicture {
protected:
    GroundPicture() {
        camera->clear = CameraClear::Sky;
        camera->Transform().SetPosition({0, 2, -4});
        camera->Transform().SetEuler({20, 0, 0});
        SceneObject& ground = Put(Quad(20), Plain({0.7f, 0.7f, 0.7f, 1}, "Standard"), {0, 0, 0})->Owner();
        ground.Transform().SetEuler({90, 0, 0});
        sun = SceneObject::Create("Sun")->AddComponent<Light>();
        sun->kind = LightKind::Directional;
        sun->Transform().SetEuler({90, 0, 0});
    }
    /// Draws the scene, and returns how bright the ground is near the middle of the picture.
    static float GroundBrightness() { return PixelAt(0, -0.1f).r; }

    Light* sun;
};

TEST_F(GroundPicture, RoofShadesTheGroundIfItCastsShadowsAndTheCameraShowsThem) {
    const float sunny = GroundBrightness();
    MeshRenderer* roof = Put(Quad(2), Plain(Red, "Standard"), {0, 6, 0});
    roof->Transform().SetEuler({90, 0, 0});
    const float shaded = GroundBrightness();
    EXPECT_LT(shaded, sunny - 0.2f);

    // The camera doesn't draw the layer of the roof. It shows the shadow only if that's in `shadowMask`.
    constexpr int RoofLayer = 12;
    roof->Owner().SetLayer(RoofLayer);
    camera->cullingMask = ~(1u << RoofLayer);
    EXPECT_NEAR(GroundBrightness(), sunny, 0.01f);
    camera->shadowMask = 1u << RoofLayer;
    EXPECT_NEAR(GroundBrightness(), shaded, 0.01f);
    camera->cullingMask = UINT32_MAX;
    EXPECT_NEAR(GroundBrightness(), shaded, 0.01f);

    roof->SetCastsShadows(false);
    EXPECT_NEAR(GroundBrightness(), sunny, 0.01f);
}

TEST_F(GroundPicture, LampLightsTheGroundWithinItsRangeAndASpotlightOnlyWhatItPointsAt) {
    const Colour sky = PixelAt(0, 0.9f);
    EXPECT_GT(sky.b, sky.r) << "the sky is blue";
    sun->SetEnabled(false);
    const float dark = GroundBrightness();

    // One metre above the ground
    const auto lamp = SceneObject::Create("Lamp")->AddComponent<Light>();
    lamp->Transform().SetPosition({0, 1, 0});
    EXPECT_GT(GroundBrightness(), dark + 0.1f);
    lamp->intensity = 9;
    EXPECT_LT(GroundBrightness(), 0.98f) << "not overexposed";
    lamp->intensity = 1;
    lamp->range = 0.5f;
    EXPECT_NEAR(GroundBrightness(), dark, 0.01f);

    lamp->range = 10;
    lamp->kind = LightKind::Spot;
    lamp->Transform().SetEuler({90, 0, 0});
    EXPECT_GT(GroundBrightness(), dark + 0.1f) << "straight down";
    lamp->Transform().SetEuler({30, 0, 0});
    EXPECT_NEAR(GroundBrightness(), dark, 0.01f) << "into the distance";
}

TEST_F(CameraPicture, EachPartOfAMeshThrowsAShadowIfItsMaterialIsSolid) {
    // The camera and the sun look straight down at a grey ground.
    camera->Transform().SetPosition({0, 2, 0});
    camera->Transform().SetEuler({90, 0, 0});
    Put(Quad(20), Plain({0.7f, 0.7f, 0.7f, 1}, "Standard"), {0, 0, 0})->Transform().SetEuler({90, 0, 0});
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({90, 0, 0});
    const float sunny = PixelAt(0, 0).r;

    // A roof above the camera, with a left and a right half
    const Asset<Mesh> mesh = Quad(2);
    mesh->SetVertices(std::vector<Vector3>{
        {-2, -2, 0}, {-2, 2, 0}, {0, 2, 0}, {0, -2, 0}, {0, -2, 0}, {0, 2, 0}, {2, 2, 0}, {2, -2, 0}});
    mesh->SetUv({});
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
    mesh->SetTriangles(std::vector<uint32_t>{4, 5, 6, 4, 6, 7}, 1);
    mesh->RecalculateNormals();
    MeshRenderer* roof = Put(mesh, nullptr, {0, 6, 0});
    roof->Transform().SetEuler({90, 0, 0});

    const Asset<Material> red = Plain(Red, "Standard"), blue = Plain(Blue, "Standard"),
                          glass = Plain(Red, "Transparent"), none = nullptr;
    const struct {
        Asset<Material> left, right;
        const char* groundBelow;
    } cases[] = {{red, blue, "shaded shaded"}, {glass, red, "sunny shaded"}, {red, none, "shaded sunny"}};
    for (const auto& [left, right, groundBelow] : cases) {
        roof->SetSharedMaterials({left, right});
        const auto lightAt = [&](float x) { return PixelAt(x, 0).r > sunny - 0.1f ? "sunny" : "shaded"; };
        EXPECT_EQ(lightAt(-0.5f) + std::string(" ") + lightAt(0.5f), groundBelow);
    }
}
