#include "content/generators/figure/Tops.h"

#include <cmath>

#include "content/generators/shape/Noise.h"

namespace content {

Box Around(const Build& b, float low, float high, float wide) {
    return {{-wide, low, -0.24f}, {wide, b.headMiddle.y + high, 0.24f}};
}

Field Folded(const Build& b, Field field, float strength) {
    const Vector3 elbow = b.Elbow(), arm = b.ArmDirection();
    return Emboss(std::move(field), [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        const float along = Dot(q - elbow, arm);
        const float atElbow = Bump(along, 0.085f) * Step(0.17f, 0.22f, q.x + (b.shoulder.y - q.y) * 0.1f);
        const float rings = std::sin(along * 150 + 5 * q.z * 20) * atElbow;
        return strength * (0.0030f * rings +
                           0.0040f * Noise({q.x * 16 + q.y * 7, q.y * 9, q.z * 16 + 3}) * (1 - atElbow));
    });
}

Vector3 OnArm(const Build& b, float t) {
    const float elbow = b.upperArm / (b.upperArm + b.lowerArm);
    return t < elbow ? Lerp(b.shoulder, b.Elbow(), t / elbow)
                     : Lerp(b.Elbow(), b.Wrist(), (t - elbow) / (1 - elbow));
}

namespace {

Field Sleeves(const Model& m, const TopCut& cut) {
    const Build& b = m.build;
    const float wide = b.male ? 1.16f : 1.0f, extra = cut.sleeveWidth;
    return Symmetric(Strand({{b.shoulder + Vector3{-0.016f, -0.004f, 0}, 0.038f * wide + extra * 0.8f},
                             {OnArm(b, 0.25f), 0.040f * wide + extra * 1.1f},
                             {b.Elbow(), 0.034f * wide + extra * 1.2f},
                             {OnArm(b, 0.80f), 0.031f * wide + extra * 1.2f},
                             {b.Wrist() + b.ArmDirection() * 0.03f, 0.024f * wide + extra * 0.8f}}),
                     0);
}

}  // namespace

Field Top(const Model& m, const TopCut& cut) {
    const Build& b = m.build;
    const float middle = (b.hips + b.chest) * 0.5f;
    const Vector3 drape = b.male ? Vector3{0.140f, 0.24f, 0.096f} : Vector3{0.104f, 0.18f, 0.080f};
    const Field loose = Egg({0, middle, -0.002f}, drape + Vector3{cut.waist, 0, cut.waist});
    const Field trunk =
        Join(0.05f, {Grow(m.body.torso, cut.thick), loose, Grow(m.body.legs, cut.thick + 0.007f)});
    const Field collar =
        Limb({0, b.neck - 0.06f, -0.018f}, {0, b.neck + 0.05f, -0.008f}, 0.056f, 0.044f + cut.thick);
    return Join(0.045f, {trunk, Sleeves(m, cut), collar});
}

std::function<float(Vector3)> KeepTop(const Model& m, const TopCut& cut) {
    const Build& b = m.build;
    const Vector3 end = OnArm(b, cut.sleeve), arm = b.ArmDirection();
    const float neck = b.head.neck * b.headScale + cut.neck;
    return [=, &m](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        const float sleeve =
            std::min(Dot(q - end, arm), 0.08f - m.body.arms(p));  // the hips lie beyond that plane too
        const float collar = std::min(neck - std::hypot(p.x, p.z + 0.012f), p.y - b.neck + 0.09f);
        // The neckline is lower in front; the shoulders stay whole.
        const float top = std::min(p.y - b.neck - cut.collar + 0.30f * (p.z + 0.02f),
                                   0.080f - std::hypot(p.x, p.z + 0.012f));
        const float hem = std::min(cut.hem - p.y, m.body.arms(p) - 0.07f);  // sleeves hang lower than it
        return std::max({hem, sleeve, collar, top});
    };
}

std::function<float(Vector3)> Cuffs(const Build& b, Vector3 from) {
    const Vector3 arm = b.ArmDirection();
    return [=](Vector3 p) {
        const Vector3 q{std::fabs(p.x), p.y, p.z};
        return std::max(Dot(from - q, arm), 0.19f - q.x);
    };
}

Garment Patch(const Field& under, float thick, Box box, std::function<float(Vector3)> outline) {
    return {.field = Grow(under, thick),
            .box = box,
            .keep = std::move(outline),
            .hem = thick + 0.003f,
            .cell = 0.005f,
            .triangles = 240,
            .material = "Top",
            .bones = TorsoBones};
}

}  // namespace content
