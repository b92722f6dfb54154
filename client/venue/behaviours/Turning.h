#pragma once

#include "engine/scene/SceneObject.h"

// Components that turn objects in venues.

/// Lets the user turn this object by dragging with the mouse.
class RotateController : public engine::Component {
public:
    /// Transform of this object. Set when the component starts.
    engine::Ref<engine::Transform> player;
    /// Rotation in degrees per unit of the mouse axes.
    float lookSpeed = 200;
    float lookXLimit = 45;
    bool mousePressed = false;

    void OnStarted() override { player = &Transform(); }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(RotateController, (engine::Component), (lookSpeed, lookXLimit), (), ())
};

/// Keeps this object turned towards the scene's origin.
class AutoLookAtZero : public engine::Component {
public:
    void OnFrame() override { Transform().LookAt({}); }

    BOOST_DESCRIBE_CLASS(AutoLookAtZero, (engine::Component), (), (), ())
};
