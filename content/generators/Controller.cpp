#include "content/generators/Controller.h"

#include "content/generators/gltf/GltfFile.h"
#include "content/generators/shape/Openness.h"
#include "content/generators/shape/Solids.h"

namespace content {

namespace {

const Colour Shell{0.88f, 0.86f, 0.82f, 1}, Rubber{0.24f, 0.25f, 0.28f, 1}, Accent{0.84f, 0.62f, 0.27f, 1};

/// Turned around an axis that begins at `foot` and is tilted against the upright by degrees about x.
Surface Turned(const std::vector<Vector2>& outline, Vector3 foot, float tilt, Colour colour) {
    return Lathe(outline, 28)
        .Transform(Matrix::Place(foot, Quaternion::Euler({tilt, 0, 0}), Vector3::One()))
        .Paint(colour);
}

}  // namespace

void WriteController(const std::string& assets) {
    // The hand's middle is the origin. There, and right behind it, the rig puts a ball and a bar that show
    // where the controller points: the head is built around the bar.
    Surface model = Turned({{0, 0},
                            {0.017f, 0},
                            {0.022f, 0.006f},
                            {0.023f, 0.020f},
                            {0.023f, 0.052f},
                            {0.020f, 0.058f},
                            {0, 0.058f}},
                           {0, 0, -0.080f}, 90, Shell);
    model.Append(Turned({{0, 0.000f}, {0.0235f, 0.000f}, {0.0240f, 0.002f}, {0.0235f, 0.004f}, {0, 0.004f}},
                        {0, 0, -0.040f}, 90, Accent));
    // The grip leans back from the head.
    constexpr float Lean = 35;
    model.Append(Turned({{0, 0},
                         {0.012f, 0.001f},
                         {0.017f, 0.006f},
                         {0.018f, 0.014f},
                         {0.0155f, 0.040f},
                         {0.0165f, 0.070f},
                         {0.0175f, 0.105f},
                         {0, 0.105f}},
                        {0, -0.088f, -0.128f}, Lean, Rubber));
    // Trigger and thumbstick.
    model.Append(
        Turned({{0, 0}, {0.005f, 0.001f}, {0.007f, 0.005f}, {0.007f, 0.022f}, {0.005f, 0.026f}, {0, 0.027f}},
               {0, -0.040f, -0.062f}, 10, Accent));
    model.Append(Turned({{0, 0},
                         {0.005f, 0},
                         {0.005f, 0.008f},
                         {0.010f, 0.010f},
                         {0.011f, 0.012f},
                         {0.010f, 0.014f},
                         {0, 0.0125f}},
                        {0, 0.018f, -0.062f}, 0, Rubber));
    BakeOpenness({&model}, 0.05f, false);

    GltfFile file;
    file.AddNode("Controller", -1, {}, file.AddMesh("Controller", {{"Controller", model, {}, {}}}));
    file.Save(assets + "/Models/Controller.glb");
}

}  // namespace content
