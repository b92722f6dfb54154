#include "engine/scene/SceneTree.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

// --- Data

struct SceneTree::Builder {
    const std::string& file;
    FieldReader reader;
    std::vector<Pending> pending;

    SceneObject* BuildObject(const JsonData& data) {
        if (!data.IsObject()) throw JsonError(file + ": expected an object");
        bool rectangle = false;
        if (const JsonData* components = data.GetValue("components")) {
            for (const JsonData& entry : components->Elements()) {
                rectangle |=
                    entry.IsObject() && entry.GetValue("type", "") == SceneObject::RectangleType().Name();
            }
        }
        SceneObject* object = CopyTemplate(data);
        if (!object) object = NewObject(data.GetValue("name", ""), rectangle);
        ReadSettings(*object, data);
        if (const JsonData* components = data.GetValue("components")) {
            for (const JsonData& entry : components->Elements()) AddComponent(*object, entry);
        }
        if (const JsonData* children = data.GetValue("children")) {
            for (const JsonData& child : children->Elements()) {
                CatchAndLog(file, [&] { Attach(*BuildObject(child), object, nullptr); });
            }
        }
        return object;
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
        // If the data leaves out a value, keep the value of the template or the new object. "survives" is an
        // exception: it's never taken from a template.
        object.m_active = data.GetValue("active", object.m_active);
        object.m_survives = data.GetValue("survives", false);
        object.SetTag(data.GetValue("tag", object.Tag()));
        if (const std::string id = data.GetValue("id", ""); !id.empty()) reader.m_objects[id] = &object;
        if (const std::string layer = data.GetValue("layer", ""); layers::ByName(layer) >= 0) {
            object.SetLayer(layers::ByName(layer));
        } else if (!layer.empty()) {
            LogError("{0}: \"{1}\" has the unknown layer \"{2}\"", file, object.Name(), layer);
        }
        ReadVector(object, data, "position", &engine::Transform::SetLocalPosition);
        ReadVector(object, data, "euler", &engine::Transform::SetLocalEuler);
        ReadVector(object, data, "scale", &engine::Transform::SetLocalScale);
    }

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
        const bool own = type == &object.Transform().Type();
        Component* component = own ? &object.Transform() : NewComponent(object, *type);
        if (!component) return;
        component->m_enabled = data.GetValue("enabled", true);
        if (const std::string id = data.GetValue("id", ""); !id.empty()) reader.m_objects[id] = component;
        pending.push_back({component, &data});
    }

    void ReadComponent(const Pending& entry) {
        const auto complain = [&](const std::string& damage) {
            LogError("{0}: \"{1}\" {2}.{3}", file, entry.component->Owner().Name(),
                     entry.component->Type().Name(), damage);
        };
        if (const JsonData* values = entry.data->GetValue("fields")) {
            void* whole = dynamic_cast<void*>(entry.component);
            std::ranges::for_each(reader.ReadFields(whole, entry.component->Type().Fields(), *values),
                                  complain);
        }
        if (const JsonData* events = entry.data->GetValue("events")) {
            for (const auto& [name, calls] : events->Members()) {
                for (const JsonData& call : calls.Elements()) {
                    try {
                        Bind(*entry.component, name, call);
                    } catch (const std::exception& error) {
                        complain(name + ": " + error.what());
                    }
                }
            }
        }
    }

    void Bind(Component& component, const std::string& event, const JsonData& call) {
        const auto target = fields::ResolveAs<Component>(reader.Find(call.At("ref").AsText()));
        const JsonData* argument = call.GetValue("with");
        AddBinding(component, {event, target, call.At("call").AsText(), argument ? *argument : JsonData()});
    }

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
    for (const Pending& entry : builder.pending) builder.ReadComponent(entry);
    return object;
}

// --- Copies

SceneObject* SceneTree::Copy(const SceneObject& source) {
    CopyMap map;
    std::vector<std::pair<const Component*, Component*>> pairs;
    const auto copy = [&](const SceneObject& original, const auto& self) -> SceneObject* {
        SceneObject* twin =
            NewObject(original.Name(), &original.Transform().Type() == &SceneObject::RectangleType());
        twin->m_tag = original.m_tag;
        twin->m_layer = original.m_layer;
        twin->m_active = original.m_active;
        const engine::Transform& place = original.Transform();
        twin->Transform().SetLocalPosition(place.LocalPosition());
        twin->Transform().SetLocalRotation(place.LocalRotation());
        twin->Transform().m_euler = place.m_euler;
        twin->Transform().m_eulerKnown = place.m_eulerKnown;
        twin->Transform().SetLocalScale(place.LocalScale());
        map.m_copies[const_cast<SceneObject*>(&original)] = twin;
        for (Component* component : original.m_components) {
            const bool own = component == &original.Transform();
            Component* added = own ? &twin->Transform() : NewComponent(*twin, component->Type());
            if (!added) continue;
            added->m_enabled = component->m_enabled;
            map.m_copies[component] = added;
            pairs.emplace_back(component, added);
        }
        place.m_children.Each(
            [&](engine::Transform& child) { Attach(*self(child.Owner(), self), twin, nullptr); });
        return twin;
    };
    SceneObject* result = copy(source, copy);
    for (const auto& [from, to] : pairs) from->Type().CopySettings(*from, *to, map);
    for (const auto& [from, to] : pairs) {
        if (!from->m_bindings) continue;
        for (EventBinding binding : *from->m_bindings) {
            if (Component* target = binding.target.Get())
                binding.target = dynamic_cast<Component*>(map.FindCopy(target));
            Builder::AddBinding(*to, std::move(binding));
        }
    }
    return result;
}

SceneObject* Instantiate(const SceneObject& source, SceneObject* parent) {
    SceneObject* copy = SceneTree::Copy(source);
    SceneTree::Attach(*copy, parent, parent ? nullptr : &Scenes::Get().ActiveScene());
    Lifecycle::NotifyChildrenChanged(parent);
    return copy;
}

// --- Hierarchy

SceneObject* SceneTree::NewObject(std::string name, bool rectangle) {
    auto* object = new SceneObject(std::move(name));
    const ComponentType& type = rectangle ? SceneObject::RectangleType() : ComponentType::Of<Transform>();
    object->m_transform = static_cast<Transform*>(NewComponent(*object, type));
    return object;
}

Component* SceneTree::NewComponent(SceneObject& owner, const ComponentType& type) {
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
    transform.MarkBranchChanged();
    transform.m_stale = false;
    transform.Invalidate();
    transform.OnPlaced();
}

void SceneTree::Attach(SceneObject& object, SceneObject* parent, Scene* scene) {
    LinkToParent(object, parent, scene);
    const bool active = object.m_active && object.m_scene && (!parent || parent->m_activeInHierarchy);
    if (active && !object.m_activeInHierarchy)
        Application::Get().GetLifecycle().Activate({&object});
    else if (!active && object.m_activeInHierarchy)
        Application::Get().GetLifecycle().Deactivate(object);
}

void SceneTree::Detach(SceneObject& object) {
    Transform& transform = object.Transform();
    if (transform.m_parent)
        transform.m_parent->m_children.Remove(&transform);
    else if (object.m_scene)
        object.m_scene->m_roots.Remove(&transform);
    transform.MarkBranchChanged();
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
