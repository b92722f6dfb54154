#pragma once

#include <string>
#include <vector>

#include "engine/base/JsonData.h"
#include "engine/scene/FieldValues.h"
#include "engine/scene/Scenes.h"

namespace engine {

/// Builds and copies branches of objects, and puts them into the hierarchy. The engine's own.
///
/// A branch is built whole, with all fields, before anything of it is active; its place decides whether
/// callbacks follow.
class Tree {
public:
    /// An object with its transform, in no scene yet.
    static SceneObject* NewObject(std::string name, bool rectangle);
    static Component* NewComponent(SceneObject& owner, const ComponentType& type);

    /// From scene or template data. `file` names the data in log lines.
    static SceneObject* Build(const JsonData& data, const std::string& file);
    static SceneObject* Copy(const SceneObject& source);

    /// Below `parent`, or at the root of `scene`; runs no callback.
    static void Place(SceneObject& object, SceneObject* parent, Scene* scene);
    /// Place, then the callbacks that follow from it.
    static void Attach(SceneObject& object, SceneObject* parent, Scene* scene);
    /// Out of its parent's or scene's list; changes nothing else.
    static void Detach(SceneObject& object);
    static void SetScene(SceneObject& object, Scene* scene);
    /// Frees a branch that never was in a scene.
    static void Free(SceneObject& object);

private:
    struct Pending {
        Component* component;
        const JsonData* data;
    };
    struct Builder;
};

}  // namespace engine
