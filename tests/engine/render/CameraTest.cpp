#include "engine/render/Camera.h"

#include "Stage.h"

using namespace engine;

class CameraPicture : public Stage {};

TEST_F(CameraPicture, ScreenPointsAndRaysLeadToWhatIsDrawnThere) {
    // At a distance of 2, the picture of 64 x 64 pixels is 4 units wide. So one unit is 16 pixels, from the
    // middle at (32, 32) on.
    Put(Quad(0.1f), Plain(Red), {1, 0.5f, 2});
    camera->Transform().SetPosition({0, 0, 0});

    const Vector3 pixel = camera->WorldToScreenPoint({1, 0.5f, 2});
    EXPECT_NEAR(pixel.x, 48, 0.01f);
    EXPECT_NEAR(pixel.y, 40, 0.01f);
    EXPECT_NEAR(pixel.z, 2, 0.001f);
    EXPECT_EQ(Seen(pixel.x / 32 - 1, pixel.y / 32 - 1), 'r');

    // The ray through this pixel leads back to the point.
    const Ray ray = camera->ScreenPointToRay({48, 40});
    EXPECT_LT(Distance(ray.At((2 - ray.origin.z) / ray.direction.z), {1, 0.5f, 2}), 1e-4f);

    // A disabled camera gives the same rays.
    camera->SetEnabled(false);
    EXPECT_EQ(camera->ScreenPointToRay({48, 40}).direction, ray.direction);
}

TEST_F(CameraPicture, PointOutsideTheViewIsBehindOneFrustumPlane) {
    // The camera looks along x, from 0.1 to 50. Its view is as wide and high as it is deep, on both sides.
    camera->farPlane = 50;
    camera->Transform().SetEuler({0, 90, 0});
    const std::array<Plane, 6> planes = camera->FrustumPlanes();

    // `plane`: index of the only plane that has the point behind it, or -1 for none
    const struct {
        const char* place;
        Vector3 point;
        int plane;
    } cases[] = {{"inside", {10, 0, 0}, -1}, {"left", {10, 0, 11}, 0},  {"right", {10, 0, -11}, 1},
                 {"below", {10, -11, 0}, 2}, {"above", {10, 11, 0}, 3}, {"too near", {0.05f, 0, 0}, 4},
                 {"too far", {51, 0, 0}, 5}};
    for (const auto& [place, point, plane] : cases) {
        for (int i = 0; i < 6; ++i)
            EXPECT_EQ(planes[static_cast<size_t>(i)].DistanceTo(point) < 0, i == plane)
                << place << ", plane " << i;
    }
}

TEST_F(CameraPicture, CameraWithHigherDepthDrawsOverOthersInItsPartOfTheScreen) {
    // The first camera sees a red square. The second one shows only its blue background, in the right half.
    Put(Quad(), Plain(Red));
    const auto second = SceneObject::Create("Second")->AddComponent<Camera>();
    second->CopyFrom(*camera);
    EXPECT_EQ(second->fieldOfView, 90);
    second->background = Blue;
    second->cullingMask = 0;
    second->SetPixelRectangle({32, 0, 32, 64});
    EXPECT_EQ(second->PixelWidth(), 32);
    EXPECT_EQ(second->Aspect(), 0.5f);

    EXPECT_EQ(Seen(-0.3f), 'r');
    EXPECT_EQ(Seen(0.3f), 'b');

    // With a lower depth, the second camera draws before the first one, which covers it.
    second->depth = -1;
    EXPECT_EQ(Seen(0.3f), 'r');

    // If the first camera doesn't clear the colours, the blue stays beside its square.
    camera->clear = CameraClear::Depth;
    EXPECT_EQ(Seen(0.8f), 'b');
}

TEST_F(CameraPicture, DisabledCameraRendersIntoItsTextureOnRequest) {
    Put(Quad(), Plain(Green));
    const auto photographer = SceneObject::Create("Photographer")->AddComponent<Camera>();
    photographer->SetEnabled(false);
    photographer->clear = CameraClear::Colour;
    photographer->background = Red;
    photographer->target = Asset<RenderTexture>::Make(16, 8);

    photographer->Render();

    RenderTexture::SetActive(photographer->target);
    const auto photo = Asset<Texture>::Make(16, 8);
    photo->ReadPixels({0, 0, 16, 8});
    RenderTexture::SetActive(nullptr);
    EXPECT_EQ(Letter(photo->GetPixel(8, 4)), 'g') << "the square in the middle";
    EXPECT_EQ(Letter(photo->GetPixel(0, 4)), 'r') << "the background at the edge";
}

TEST_F(CameraPicture, CubeTextureShowsEachSideInItsFace) {
    // A square of another colour on each side of the camera, in the order of the cube's faces
    const struct {
        Vector3 position;
        Colour colour;
        char letter;
    } sides[] = {{{3, 0, 0}, Red, 'r'},          {{-3, 0, 0}, Green, 'g'},
                 {{0, 3, 0}, Blue, 'b'},         {{0, -3, 0}, {1, 1, 0, 1}, 'y'},
                 {{0, 0, 3}, {0, 1, 1, 1}, 'c'}, {{0, 0, -3}, {1, 1, 1, 1}, 'w'}};
    for (const auto& side : sides) {
        const auto material = Plain(side.colour);
        material->SetInteger("_Cull", 0);
        Put(Quad(1), material, side.position)->Transform().SetForward(side.position);
    }

    // Put a mark above the front side, to check which way is up.
    Put(Quad(0.4f), Plain(Red), {0, 2, 3});

    const auto cube = Asset<CubeTexture>::Make(32);
    camera->RenderToCube(cube);
    for (int face = 0; face < 6; ++face)
        EXPECT_EQ(Letter(cube->ReadFace(face)->GetPixel(16, 16)), sides[face].letter) << "face " << face;

    constexpr int Front = 4;
    EXPECT_EQ(Letter(cube->ReadFace(Front)->GetPixel(16, 26)), 'r') << "the mark is above";
    EXPECT_EQ(Letter(cube->ReadFace(Front)->GetPixel(16, 5)), 'k') << "there is none below";

    // No pixel mixes neighbouring colours, because some cubes contain numbers instead of colours.
    int mixed = 0;
    for (int i = 0; i < 32 * 32; ++i) mixed += Letter(cube->ReadFace(Front)->GetPixel(i % 32, i / 32)) == '?';
    EXPECT_EQ(mixed, 0);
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
    Put(Quad(), Plain(Red));
    const auto first = camera->Owner().AddComponent<Swap>();
    EXPECT_EQ(Seen(), 'b');

    // A second hook swaps the colours back, until the first one is disabled.
    camera->Owner().AddComponent<Swap>();
    EXPECT_EQ(Seen(), 'r');
    first->SetEnabled(false);
    EXPECT_EQ(Seen(), 'b');
}

TEST_F(CameraPicture, ObjectInALayerOfTheShadowMaskIsntDrawn) {
    Put(Quad(), Plain(Red))->Owner().SetLayer(12);
    EXPECT_EQ(Seen(), 'r');

    // From now on, only the shadows of layer 12 are drawn.
    camera->shadowMask = 1u << 12;
    EXPECT_EQ(Seen(), 'k');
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
    /// Draws the scene, and returns the colour of the ground near the middle of the picture.
    static Colour GroundColour() { return PixelAt(0, -0.1f); }

    Light* sun;
};

TEST_F(GroundPicture, RoofShadesTheGroundIfItCastsShadowsAndTheCameraShowsThem) {
    const Colour open = GroundColour(), sky = PixelAt(0, 0.9f);
    EXPECT_GT(sky.b, sky.r);
    MeshRenderer* roof = Put(Quad(2), Plain(Red, "Standard"), {0, 6, 0});
    roof->Transform().SetEuler({90, 0, 0});
    const Colour shaded = GroundColour();
    EXPECT_GT(open.r, shaded.r + 0.2f);

    // Objects that the camera doesn't draw cast a shadow only if `shadowMask` contains their layer.
    roof->Owner().SetLayer(12);
    camera->cullingMask = ~(1u << 12);
    EXPECT_NEAR(GroundColour().r, open.r, 0.01f);
    camera->shadowMask = 1u << 12;
    EXPECT_NEAR(GroundColour().r, shaded.r, 0.01f);
    camera->cullingMask = UINT32_MAX;
    EXPECT_NEAR(GroundColour().r, shaded.r, 0.01f);

    roof->SetCastsShadows(false);
    EXPECT_NEAR(GroundColour().r, open.r, 0.01f);
}

TEST_F(GroundPicture, LampLightsTheGroundWithinItsRangeAndASpotlightOnlyWhatItPointsAt) {
    sun->SetEnabled(false);
    const Colour dark = GroundColour();
    const auto lamp = SceneObject::Create("Lamp")->AddComponent<Light>();
    lamp->Transform().SetPosition({0, 1, 0});
    EXPECT_GT(GroundColour().r, dark.r + 0.1f);

    // Objects close to a strong lamp must not be overexposed.
    lamp->intensity = 9;
    EXPECT_LT(GroundColour().r, 0.98f);

    // The ground is one unit away from the lamp.
    lamp->intensity = 1;
    lamp->range = 0.5f;
    EXPECT_NEAR(GroundColour().r, dark.r, 0.01f);

    // A spotlight that points straight down, then ahead
    lamp->range = 10;
    lamp->kind = LightKind::Spot;
    lamp->Transform().SetEuler({90, 0, 0});
    EXPECT_GT(GroundColour().r, dark.r + 0.1f);
    lamp->Transform().SetEuler({30, 0, 0});
    EXPECT_NEAR(GroundColour().r, dark.r, 0.01f);
}

TEST_F(CameraPicture, EachPartOfAMeshThrowsAShadowIfItsMaterialIsSolid) {
    // The camera and the sun look straight down at a grey ground.
    camera->Transform().SetPosition({0, 2, 0});
    camera->Transform().SetEuler({90, 0, 0});
    Put(Quad(20), Plain({0.7f, 0.7f, 0.7f, 1}, "Standard"), {0, 0, 0})->Transform().SetEuler({90, 0, 0});
    const auto sun = SceneObject::Create("Sun")->AddComponent<Light>();
    sun->kind = LightKind::Directional;
    sun->Transform().SetEuler({90, 0, 0});
    const float open = PixelAt(0, 0).r;

    // Two halves of a roof above the camera.
    const Asset<Mesh> mesh = Quad(2);
    mesh->SetVertices(std::vector<Vector3>{
        {-2, -2, 0}, {-2, 2, 0}, {0, 2, 0}, {0, -2, 0}, {0, -2, 0}, {0, 2, 0}, {2, 2, 0}, {2, -2, 0}});
    mesh->SetUv({});
    mesh->SetTriangles(std::vector<uint32_t>{0, 1, 2, 0, 2, 3});
    mesh->SetTriangles(std::vector<uint32_t>{4, 5, 6, 4, 6, 7}, 1);
    mesh->RecalculateNormals();
    MeshRenderer* roof = Put(mesh, nullptr, {0, 6, 0});
    roof->Transform().SetEuler({90, 0, 0});

    // `lit`: on which sides the ground is lit, l for left and r for right
    const Asset<Material> solid = Plain(Red, "Standard"), clear = Plain(Red, "Transparent");
    const struct {
        Asset<Material> left, right;
        const char* lit;
    } cases[] = {{solid, Plain(Blue, "Standard"), "  "},  // both halves are solid
                 {clear, solid, "l "},                    // the left half is transparent
                 {solid, nullptr, " r"}};                 // the right half isn't drawn
    for (const auto& [left, right, lit] : cases) {
        roof->SetSharedMaterials({left, right});
        const bool leftLit = PixelAt(-0.5f, 0).r > open - 0.1f, rightLit = PixelAt(0.5f, 0).r > open - 0.1f;
        EXPECT_EQ((std::string{leftLit ? 'l' : ' ', rightLit ? 'r' : ' '}), lit);
    }
}
