#pragma once

#include <span>
#include <string>

#include "client/player/rig/HeadController.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"

namespace Telvo::APPFramework::InputSDK {

class Player;

/// Creates the parts of the rig (the object that represents the user) that no scene contains. Arguments may
/// be null: parts that need them are left out.
class InputSDKCreator {
public:
    using SceneObject = engine::SceneObject;
    using Transform = engine::Transform;

    /// Adds an input controller without any keys, a CameraCtrl on the head and on each hand, and a handle in
    /// each hand; see CreateHandle(). Callers pass the whole rig, but only some of its parts are needed.
    /// `Interlining`: the object that contains the tracked head and hands.
    static void Init(Player* player, SceneObject* Interlining, SceneObject* Head, SceneObject* leftEye,
                     SceneObject* rightEye, HeadController* headCtrl, MotionController* motionCtrl,
                     std::span<Hand* const> hands, Hand* leftHand, Hand* rightHand,
                     InputManager* inputManager);
    /// Creates the marker that shows where a controller points: a small ball with a bar behind it.
    static SceneObject* CreateHandle();

    /// Resets the local position, rotation and scale.
    static void ResetTransform(Transform* t);
    static void SetParentAndResetTransform(Transform* t, Transform* parent);
    static void ResetCamera(SceneObject* eye);
    static void DestoryObject(SceneObject* obj);

    /// Returns the component of type T on the object. Adds one if there is none.
    template <typename T>
    static T* AddComponent(SceneObject& go) {
        return go.GetOrAddComponent<T>();
    }
    /// Creates an object with this name below `parent`, adds a component of type T to it, and returns the
    /// component.
    template <typename T>
    static T* AddChild(const std::string& name, Transform* parent) {
        SceneObject* child = SceneObject::Create(name);
        SetParentAndResetTransform(&child->Transform(), parent);
        return child->AddComponent<T>();
    }
    /// Creates an input controller, a component of type T that reads buttons, on a new object below `parent`.
    /// The head (`headCtrl`) and the hands (`motionCtrl`) then use it; either can be null.
    template <typename T>
    static T* AddInputController(HeadController* headCtrl, MotionController* motionCtrl,
                                 SceneObject* parent) {
        T* controller = SceneObject::Create("InputController", parent)->AddComponent<T>();
        if (headCtrl) headCtrl->inputCtrl = controller;
        if (motionCtrl) motionCtrl->inputCtrl = controller;
        return controller;
    }
};

}  // namespace Telvo::APPFramework::InputSDK
