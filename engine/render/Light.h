#pragma once

#include "engine/render/Material.h"
#include "engine/scene/SceneObject.h"

namespace engine {

BOOST_DEFINE_ENUM_CLASS(LightKind, Directional, Point, Spot)

/// The sun, or a lamp: a point light or a spot. Directional lights and spots shine along their object's
/// forward axis.
///
/// The brightest directional light is the sun, the only light that casts shadows. Other directional lights
/// are ignored. Each camera uses at most sixteen lamps, chosen by intensity, range and distance.
class Light : public Component {
public:
    LightKind kind = LightKind::Point;
    Colour colour = Colour::White();
    /// Brightness: 1 is the sun on a bright day. A lamp has this brightness at a distance of one metre.
    float intensity = 1;
    /// Distance in metres at which a lamp's light ends.
    float range = 10;
    /// Angle of a spot's cone from edge to edge, in degrees.
    float angle = 45;
    bool shadows = true;
    /// From 0 (no shadows) to 1 (full shadows).
    float shadowStrength = 1;

    BOOST_DESCRIBE_CLASS(Light, (Component), (kind, colour, intensity, range, angle, shadows, shadowStrength),
                         (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

/// The background of the scene, and the light that comes from all sides. The first enabled Sky is used. If
/// there is none, the default values below apply.
class Sky : public Component {
public:
    Colour zenith{0.22f, 0.42f, 0.78f, 1};
    Colour horizon{0.70f, 0.82f, 0.94f, 1};
    /// Colour of the light that the ground reflects.
    Colour ground{0.32f, 0.30f, 0.27f, 1};
    /// The glow around the sun.
    Colour glow{1.0f, 0.85f, 0.65f, 1};
    Colour clouds{1, 1, 1, 1};
    /// From 0 (clear) to 1 (overcast).
    float cloudiness = 0.4f;
    /// How strongly the sky lights the scene.
    float light = 1;
    /// Brightness of the whole frame.
    float exposure = 1;
    /// Material to draw instead of the built-in sky; null means the built-in one.
    Asset<Material> material;

    BOOST_DESCRIBE_CLASS(Sky, (Component),
                         (zenith, horizon, ground, glow, clouds, cloudiness, light, exposure, material), (),
                         ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

}  // namespace engine
