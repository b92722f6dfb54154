#include "engine/scene/SceneTree.h"

#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

// --- Data

/// Builds a branch from data. Build() below calls its functions.
struct SceneTree::Builder {
    const std::string& file;
    FieldReader reader;
    std::vector<UnreadComponent> unreadComponents;

    SceneObject* BuildObject(const JsonData& data) {
        if (!data.IsObject()) throw JsonError(file + ": expected an object");

        const bool hasRectangle = HasRectangle(data);
        SceneObject* object = CopyTemplate(data);
        if (!object) object = NewObject(data.GetValue("name", ""), hasRectangle);
        ReadSettings(*object, data);

        if (const JsonData* components = data.GetValue("components")) {
            for (const JsonData& component : components->Elements()) AddComponent(*object, component);
        }
        if (const JsonData* children = data.GetValue("children")) {
            for (const JsonData& child : children->Elements()) {
                // Skip a damaged child, but build the others.
                CatchAndLog(file, [&] {
                    SceneObject* built = BuildObject(child);
                    Attach(*built, object, /*scene=*/nullptr);
                });
            }
        }
        return object;
    }

    /// Returns whether the object's components include a RectangleTransform. An object gets its transform
    /// when it's created, so this must be known before the components are added.
    static bool HasRectangle(const JsonData& data) {
        const JsonData* components = data.GetValue("components");
        if (!components) return false;

        bool hasRectangle = false;
        for (const JsonData& component : components->Elements()) {
            const bool isRectangle =
                component.IsObject() && component.GetValue("type", "") == SceneObject::RectangleType().Name();
            if (isRectangle) hasRectangle = true;
        }
        return hasRectangle;
    }

    /// Returns a copy of the template that the data names. Returns null if the data names no template, or one
    /// that doesn't exist.
    SceneObject* CopyTemplate(const JsonData& data) {
        const JsonData* asset = data.GetValue("template");
        if (!asset) return nullptr;
        SceneObject* copy = nullptr;
        CatchAndLog(file + ": \"" + data.GetValue("name", "") + "\"", [&] {
            engine::Asset<Template> source;
            ReadJson(*asset, source);
            copy = Copy(source->Root());
            copy->SetName(data.GetValue("name", copy->Name().c_str()));
        });
        return copy;
    }

    void ReadSettings(SceneObject& object, const JsonData& data) {
        // Values that are missing in the data stay as they are in the template or the new object. Only
        // "survives", which keeps a root object when another scene is loaded, must stand in the data itself.
        object.m_active = data.GetValue("active", object.m_active);
        object.m_survivesSceneLoads = data.GetValue("survives", false);
        object.SetTag(data.GetValue("tag", object.Tag()));
        if (const std::string id = data.GetValue("id", ""); !id.empty()) reader.m_objectsById[id] = &object;
        ReadLayer(object, data);
        ReadVector(object, data, "position", &engine::Transform::SetLocalPosition);
        ReadVector(object, data, "euler", &engine::Transform::SetLocalEuler);
        ReadVector(object, data, "scale", &engine::Transform::SetLocalScale);
    }

    void ReadLayer(SceneObject& object, const JsonData& data) {
        const std::string name = data.GetValue("layer", "");
        if (name.empty()) return;

        const int layer = layers::ByName(name);
        const bool isKnown = layer >= 0;
        if (isKnown)
            object.SetLayer(layer);
        else
            LogError("{0}: \"{1}\" has the unknown layer \"{2}\"", file, object.Name(), name);
    }

    /// Passes the vector with this key to the function `set` of the object's transform. Does nothing if the
    /// data has no such key.
    void ReadVector(SceneObject& object, const JsonData& data, const char* key,
                    void (engine::Transform::*set)(Vector3)) {
        const JsonData* json = data.GetValue(key);
        if (!json) return;
        CatchAndLog(file + ": \"" + object.Name() + "\"." + key,
                    [&] { (object.Transform().*set)(FromJson<Vector3>(*json)); });
    }

    void AddComponent(SceneObject& object, const JsonData& data) {
        const std::string name = data.IsObject() ? data.GetValue("type", "") : "";
        const ComponentType* type = ComponentType::Find(name);
        if (!type) {
            LogError("{0}: \"{1}\" has a component of the unknown type \"{2}\"", file, object.Name(), name);
            return;
        }

        // The object has its transform already. The data only adds settings to it.
        const bool isTransform = type == &object.Transform().Type();
        Component* component = isTransform ? &object.Transform() : NewComponent(object, *type);
        if (!component) return;

        component->m_enabled = data.GetValue("enabled", true);
        if (const std::string id = data.GetValue("id", ""); !id.empty()) reader.m_objectsById[id] = component;
        unreadComponents.push_back({component, &data});
    }

    void ReadComponent(const UnreadComponent& entry) {
        if (const JsonData* fields = entry.data->GetValue("fields")) ReadFields(*entry.component, *fields);
        if (const JsonData* events = entry.data->GetValue("events")) ReadEvents(*entry.component, *events);
    }

    void ReadFields(Component& component, const JsonData& fields) {
        // This cast returns the start of the object, which can lie before its Component part.
        void* wholeObject = dynamic_cast<void*>(&component);
        const std::vector<std::string> errors =
            reader.ReadFields(wholeObject, component.Type().Fields(), fields);
        for (const std::string& error : errors) LogDataError(component, error);
    }

    void ReadEvents(Component& component, const JsonData& events) {
        for (const auto& [name, calls] : events.Members()) {
            for (const JsonData& call : calls.Elements()) {
                try {
                    Bind(component, name, call);
                } catch (const std::exception& error) {
                    LogDataError(component, name + ": " + error.what());
                }
            }
        }
    }

    /// Logs an error in the component's data. `error` begins with the name of the field or event.
    void LogDataError(const Component& component, const std::string& error) {
        LogError("{0}: \"{1}\" {2}.{3}", file, component.Owner().Name(), component.Type().Name(), error);
    }

    /// Makes the component's event call a function of another component, as `call` describes it.
    void Bind(Component& component, const std::string& event, const JsonData& call) {
        const auto target = fields::ResolveAs<Component>(reader.Find(call.At("ref").AsText()));
        const JsonData* argument = call.GetValue("with");
        AddBinding(component, {.event = event,
                               .target = target,
                               .call = call.At("call").AsText(),
                               .argument = argument ? *argument : JsonData()});
    }

    /// Binds the call to the component's event, and keeps the binding for copies of the component.
    static void AddBinding(Component& component, EventBinding binding) {
        for (const ComponentType::EventSlot& slot : component.Type().Events()) {
            if (slot.name != binding.event) continue;
            if (!component.m_bindings) component.m_bindings = std::make_unique<std::vector<EventBinding>>();
            component.m_bindings->push_back(binding);
            slot.bind(component, std::move(binding));
            return;
        }
        throw JsonError("there is no such event");
    }
};

SceneObject* SceneTree::Build(const JsonData& data, const std::string& file) {
    Builder builder{file, {}, {}};
    SceneObject* object = builder.BuildObject(data);
    // Fields and events can refer to any object of the branch, so read them when all objects exist.
    for (const UnreadComponent& entry : builder.unreadComponents) builder.ReadComponent(entry);
    return object;
}

// --- Copies

/// Copies a branch. Copy() below calls its functions.
struct SceneTree::Copier {
    CopyMap map;
    /// Each copied component, with its copy.
    std::vector<std::pair<const Component*, Component*>> copiedComponents;

    SceneObject* CopyObject(const SceneObject& original) {
        const engine::Transform& transform = original.Transform();
        const bool hasRectangle = &transform.Type() == &SceneObject::RectangleType();
        SceneObject* copy = NewObject(original.Name(), hasRectangle);
        copy->m_tag = original.m_tag;
        copy->m_layer = original.m_layer;
        copy->m_active = original.m_active;
        CopyPose(transform, copy->Transform());
        // The map is for redirecting references to the copies. Its keys aren't const, as in references.
        map.m_copies[const_cast<SceneObject*>(&original)] = copy;

        CopyComponents(original, *copy);
        transform.m_children.Each([&](engine::Transform& child) {
            SceneObject* childCopy = CopyObject(child.Owner());
            Attach(*childCopy, copy, /*scene=*/nullptr);
        });
        return copy;
    }

    static void CopyPose(const engine::Transform& from, engine::Transform& to) {
        to.SetLocalPosition(from.LocalPosition());
        to.SetLocalRotation(from.LocalRotation());
        // SetLocalRotation() has discarded the Euler angles, but the copy must return the same ones.
        to.m_euler = from.m_euler;
        to.m_isEulerCurrent = from.m_isEulerCurrent;
        to.SetLocalScale(from.LocalScale());
    }

    /// Adds components of the same types to `copy`. Their settings follow when all objects are copied.
    void CopyComponents(const SceneObject& original, SceneObject& copy) {
        for (Component* component : original.m_components) {
            const bool isTransform = component == &original.Transform();
            Component* added = isTransform ? &copy.Transform() : NewComponent(copy, component->Type());
            if (!added) continue;
            added->m_enabled = component->m_enabled;
            map.m_copies[component] = added;
            copiedComponents.emplace_back(component, added);
        }
    }

    void CopyBindings(const Component& from, Component& to) const {
        if (!from.m_bindings) return;
        for (EventBinding binding : *from.m_bindings) {
            // If the target was copied, too, call its copy. Other targets stay the same.
            if (Component* target = binding.target.Get())
                binding.target = dynamic_cast<Component*>(map.FindCopy(target));
            Builder::AddBinding(to, std::move(binding));
        }
    }
};

SceneObject* SceneTree::Copy(const SceneObject& source) {
    Copier copier;
    SceneObject* copy = copier.CopyObject(source);
    // Settings and event bindings can refer to any object of the branch, so copy them when all copies exist.
    for (const auto& [from, to] : copier.copiedComponents) from->Type().CopySettings(*from, *to, copier.map);
    for (const auto& [from, to] : copier.copiedComponents) copier.CopyBindings(*from, *to);
    return copy;
}

SceneObject* Instantiate(const SceneObject& source, SceneObject* parent) {
    SceneObject* copy = SceneTree::Copy(source);
    Scene* sceneOfRoot = parent ? nullptr : &Scenes::Get().ActiveScene();
    SceneTree::Attach(*copy, parent, sceneOfRoot);
    Lifecycle::NotifyChildrenChanged(parent);
    return copy;
}

// --- Hierarchy

SceneObject* SceneTree::NewObject(std::string name, bool rectangle) {
    auto* object = new SceneObject(std::move(name));
    // Objects on a canvas have a RectangleTransform instead of a plain Transform.
    const ComponentType& type = rectangle ? SceneObject::RectangleType() : ComponentType::Of<Transform>();
    object->m_transform = static_cast<Transform*>(NewComponent(*object, type));
    return object;
}

Component* SceneTree::NewComponent(SceneObject& owner, const ComponentType& type) {
    // For an abstract type, `m_make` returns null.
    Component* component = type.m_make ? type.m_make() : nullptr;
    if (!component) {
        LogError("Can't create a component of the abstract type {0}", type.Name());
        return nullptr;
    }
    component->m_owner = &owner;
    component->m_type = &type;
    owner.m_components.push_back(component);
    if (type.m_callbacks & ComponentType::Listens) Lifecycle::SetHasListeners(owner);
    return component;
}

void SceneTree::LinkToParent(SceneObject& object, SceneObject* parent, Scene* scene) {
    Transform& transform = object.Transform();
    transform.m_parent = parent ? &parent->Transform() : nullptr;
    if (parent)
        parent->Transform().m_children.Add(&transform);
    else if (scene)
        scene->m_roots.Add(&transform);
    SetScene(object, parent ? parent->m_scene : scene);
    transform.RaiseBranchVersionsAbove();

    // A new parent always counts as a move. InvalidateWorldMatrix() reports a move only if the matrix wasn't
    // out of date before.
    transform.m_stale = false;
    transform.InvalidateWorldMatrix();
    transform.OnPlaced();
}

void SceneTree::Attach(SceneObject& object, SceneObject* parent, Scene* scene) {
    LinkToParent(object, parent, scene);

    const bool isParentActive = !parent || parent->m_activeInHierarchy;
    const bool shouldBeActive = object.m_active && object.m_scene && isParentActive;
    const bool wasActive = object.m_activeInHierarchy;
    if (shouldBeActive && !wasActive)
        Application::Get().GetLifecycle().Activate({&object});
    else if (!shouldBeActive && wasActive)
        Application::Get().GetLifecycle().Deactivate(object);
}

void SceneTree::Detach(SceneObject& object) {
    Transform& transform = object.Transform();
    if (transform.m_parent)
        transform.m_parent->m_children.Remove(&transform);
    else if (object.m_scene)
        object.m_scene->m_roots.Remove(&transform);
    transform.RaiseBranchVersionsAbove();
    transform.m_parent = nullptr;
}

void SceneTree::SetScene(SceneObject& object, Scene* scene) {
    if (object.m_scene == scene) return;
    object.m_scene = scene;
    object.m_transform->m_children.Each([&](Transform& child) { SetScene(child.Owner(), scene); });
}

void SceneTree::Free(SceneObject& object) {
    object.m_transform->m_children.Each([](Transform& child) { Free(child.Owner()); });
    for (Component* component : object.m_components) delete component;
    delete &object;
}

}  // namespace engine
