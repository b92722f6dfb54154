#pragma once

#include <span>
#include <string>

#include "client/player/rig/HeadController.h"
#include "client/player/rig/InputManager.h"
#include "client/player/rig/MotionController.h"

namespace Telvo::APPFramework::InputSDK {

class Player;

/// Builds the parts of the rig that no scene holds. Whatever is none is left out.
class InputSDKCreator {
public:
    using SceneObject = engine::SceneObject;
    using Transform = engine::Transform;

    /// An input controller without keys, and for head and hands their source's tag and, in the hands, a
    /// pointing marker.
    static void Init(Player* player, SceneObject* Interlining, SceneObject* Head, SceneObject* leftEye,
                     SceneObject* rightEye, HeadController* headCtrl, MotionController* motionCtrl,
                     std::span<Hand* const> hands, Hand* leftHand, Hand* rightHand,
                     InputManager* inputManager);
    /// A small ball with a bar behind it, which shows where a controller points.
    static SceneObject* CreateHandle();

    /// No move, no turn, no stretch.
    static void ResetTransform(Transform* t);
    static void SetParentAndResetTransform(Transform* t, Transform* parent);
    static void ResetCamera(SceneObject* eye);
    static void DestoryObject(SceneObject* obj);

    /// The one that is there, or else a new one.
    template <typename T>
    static T* AddComponent(SceneObject& go) {
        return go.GetOrAddComponent<T>();
    }
    /// On a new object of that name.
    template <typename T>
    static T* AddChild(const std::string& name, Transform* parent) {
        SceneObject* child = SceneObject::Create(name);
        SetParentAndResetTransform(&child->Transform(), parent);
        return child->AddComponent<T>();
    }
    /// Puts a new input controller of the kind T under `parent`; the head and the hands listen to it from
    /// then on.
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
