#pragma once

#include "engine/render/Material.h"
#include "engine/scene/SceneObject.h"

namespace engine {

BOOST_DEFINE_ENUM_CLASS(LightKind, Directional, Point, Spot)

/// A lamp or the sun. Shines along its object's forward axis.
///
/// The brightest directional light is the sun: the one light that throws a shadow. Of the others, the sixteen
/// that matter most to a camera count.
class Light : public Component {
public:
    LightKind kind = LightKind::Point;
    Colour colour = Colour::White();
    /// 1 is a bright day's sun; lamps are as bright as this at one metre.
    float intensity = 1;
    /// Metres; a lamp's light ends there.
    float range = 10;
    /// Degrees from edge to edge of a spot.
    float angle = 45;
    bool shadows = true;
    /// 0 to 1.
    float shadowStrength = 1;

    BOOST_DESCRIBE_CLASS(Light, (Component), (kind, colour, intensity, range, angle, shadows, shadowStrength),
                         (), ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

/// What is behind everything, and the light that comes from all sides. The first enabled one counts; without
/// any there is a plain grey-blue day.
class Sky : public Component {
public:
    Colour zenith{0.22f, 0.42f, 0.78f, 1};
    Colour horizon{0.70f, 0.82f, 0.94f, 1};
    /// Light that comes back from below.
    Colour ground{0.32f, 0.30f, 0.27f, 1};
    /// The glow around the sun.
    Colour glow{1.0f, 0.85f, 0.65f, 1};
    Colour clouds{1, 1, 1, 1};
    /// 0 none to 1 overcast.
    float cloudiness = 0.4f;
    /// How strongly the sky lights the scene.
    float light = 1;
    /// Brightness of the whole picture.
    float exposure = 1;
    /// Drawn in place of the built-in sky.
    Asset<Material> material;

    BOOST_DESCRIBE_CLASS(Sky, (Component),
                         (zenith, horizon, ground, glow, clouds, cloudiness, light, exposure, material), (),
                         ())

protected:
    void OnJoin() override;
    void OnLeave() override;
};

}  // namespace engine
