#include "content/generators/Controller.h"

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/shape/AmbientOcclusion.h"
#include "content/generators/shape/Solids.h"

namespace content {

namespace {

const Colour Shell{0.88f, 0.86f, 0.82f, 1}, Rubber{0.24f, 0.25f, 0.28f, 1}, Accent{0.84f, 0.62f, 0.27f, 1};

/// Returns the solid that `outline` forms when it rotates around an axis. The axis begins at `foot`. `tilt`
/// is the angle between the axis and the vertical, in degrees around x.
Surface RoundPart(const std::vector<Vector2>& outline, Vector3 foot, float tilt, Colour colour) {
    return Lathe(outline, /*sides=*/28)
        .Transform(Matrix::Compose(foot, Quaternion::Euler({tilt, 0, 0}), Vector3::One()))
        .Paint(colour);
}

}  // namespace

void WriteController(const std::string& assets) {
    // Each part is given by its outline, which consists of pairs (radius, height).
    //
    // The model's origin is the middle of the hand. The client draws a marker there, which shows where the
    // controller points: a small ball with a bar behind it. The controller's head encloses the bar.
    Surface model = RoundPart({{0, 0},
                               {0.017f, 0},
                               {0.022f, 0.006f},
                               {0.023f, 0.020f},
                               {0.023f, 0.052f},
                               {0.020f, 0.058f},
                               {0, 0.058f}},
                              {0, 0, -0.080f}, /*tilt=*/90, Shell);

    // A ring around the head.
    model.Append(
        RoundPart({{0, 0.000f}, {0.0235f, 0.000f}, {0.0240f, 0.002f}, {0.0235f, 0.004f}, {0, 0.004f}},
                  {0, 0, -0.040f}, /*tilt=*/90, Accent));

    // The grip leads down and back from the head.
    constexpr float Lean = 35;
    model.Append(RoundPart({{0, 0},
                            {0.012f, 0.001f},
                            {0.017f, 0.006f},
                            {0.018f, 0.014f},
                            {0.0155f, 0.040f},
                            {0.0165f, 0.070f},
                            {0.0175f, 0.105f},
                            {0, 0.105f}},
                           {0, -0.088f, -0.128f}, Lean, Rubber));

    // The trigger.
    model.Append(RoundPart(
        {{0, 0}, {0.005f, 0.001f}, {0.007f, 0.005f}, {0.007f, 0.022f}, {0.005f, 0.026f}, {0, 0.027f}},
        {0, -0.040f, -0.062f}, /*tilt=*/10, Accent));

    // The thumbstick.
    model.Append(RoundPart({{0, 0},
                            {0.005f, 0},
                            {0.005f, 0.008f},
                            {0.010f, 0.010f},
                            {0.011f, 0.012f},
                            {0.010f, 0.014f},
                            {0, 0.0125f}},
                           {0, 0.018f, -0.062f}, /*tilt=*/0, Rubber));
    BakeAmbientOcclusion({&model}, /*reach=*/0.05f, /*onGround=*/false);

    GltfFile file;
    const int mesh = file.AddMesh("Controller", {{.material = "Controller", .surface = model}});
    file.AddNode("Controller", /*parent=*/-1, /*position=*/{}, mesh);
    file.Save(assets + "/Models/Controller.glb");
}

}  // namespace content
