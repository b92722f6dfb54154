#pragma once

#include <string>
#include <vector>

#include "engine/base/JsonData.h"
#include "engine/scene/FieldValues.h"
#include "engine/scene/Scenes.h"

namespace engine {

/// Builds and copies branches, and adds them to the hierarchy. A branch is an object with all objects below
/// it. Only for the engine itself.
///
/// All objects of a branch are built, and all fields set, before one of them becomes active. Callbacks run
/// only when the branch is added to an active part of a scene.
class SceneTree {
public:
    /// Creates an object with its transform, outside all scenes.
    static SceneObject* NewObject(std::string name, bool rectangle);
    static Component* NewComponent(SceneObject& owner, const ComponentType& type);

    /// Builds an object, with all objects below it, from the data of a scene or template. `file` is the
    /// data's name in log lines.
    static SceneObject* Build(const JsonData& data, const std::string& file);
    static SceneObject* Copy(const SceneObject& source);

    /// Adds a detached object below `parent`, or at the root of `scene` if `parent` is null. Activates
    /// nothing, so that no callbacks run.
    static void LinkToParent(SceneObject& object, SceneObject* parent, Scene* scene);
    /// Calls LinkToParent(), then activates or deactivates the object to match its new parent. That runs
    /// callbacks.
    static void Attach(SceneObject& object, SceneObject* parent, Scene* scene);
    /// Removes the object from its parent, or from the roots of its scene. Runs no callbacks: the object
    /// stays active and keeps its Scene() until it's attached again.
    static void Detach(SceneObject& object);
    static void SetScene(SceneObject& object, Scene* scene);
    /// Frees an object that has never been in a scene, with all objects below it.
    static void Free(SceneObject& object);

private:
    /// A component that is built, but whose fields and events haven't been read from its data yet.
    struct UnreadComponent {
        Component* component;
        const JsonData* data;
    };
    struct Builder;
    struct Copier;
};

}  // namespace engine
