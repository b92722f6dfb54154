#pragma once

#include "engine/scene/SceneObject.h"

// What turns objects in venues.

/// The user turns its object by dragging with the mouse.
class RotateController : public engine::Component {
public:
    /// Its own transform.
    engine::Ref<engine::Transform> player;
    /// Degrees for each unit of the mouse's axes.
    float lookSpeed = 200;
    float lookXLimit = 45;
    bool mousePressed = false;

    void OnStarted() override { player = &Transform(); }
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(RotateController, (engine::Component), (lookSpeed, lookXLimit), (), ())
};

/// Its object always faces the scene's origin.
class AutoLookAtZero : public engine::Component {
public:
    void OnFrame() override { Transform().LookAt({}); }

    BOOST_DESCRIBE_CLASS(AutoLookAtZero, (engine::Component), (), (), ())
};
