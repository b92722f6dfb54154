#include "engine/scene/Tree.h"

#include <algorithm>

#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Lifecycle.h"

namespace engine {

// --- Data

struct Tree::Builder {
    const std::string& file;
    FieldReader reader;
    std::vector<Pending> pending;

    SceneObject* Object(const JsonData& data) {
        if (!data.IsObject()) throw JsonError(file + ": an object is needed");
        bool rectangle = false;
        if (const JsonData* components = data.GetValue("components")) {
            for (const JsonData& entry : components->Elements()) {
                rectangle |=
                    entry.IsObject() && entry.GetValue("type", "") == SceneObject::RectangleType().Name();
            }
        }
        SceneObject* object = FromTemplate(data);
        if (!object) object = NewObject(data.GetValue("name", ""), rectangle);
        Settings(*object, data);
        if (const JsonData* components = data.GetValue("components")) {
            for (const JsonData& entry : components->Elements()) AddComponent(*object, entry);
        }
        if (const JsonData* children = data.GetValue("children")) {
            for (const JsonData& child : children->Elements()) {
                Guarded(file, [&] { Attach(*Object(child), object, nullptr); });
            }
        }
        return object;
    }

    /// A copy of the template that the data name; none when they name none, or one that isn't there.
    SceneObject* FromTemplate(const JsonData& data) {
        const JsonData* asset = data.GetValue("template");
        if (!asset) return nullptr;
        SceneObject* copy = nullptr;
        Guarded(file + ": \"" + data.GetValue("name", "") + "\"", [&] {
            engine::Asset<Template> source;
            ReadJson(*asset, source);
            copy = Copy(source->Root());
            copy->SetName(data.GetValue("name", copy->Name().c_str()));
        });
        return copy;
    }

    void Settings(SceneObject& object, const JsonData& data) {
        // What the data leave out stays as a template has it, or as a new object begins.
        object.m_active = data.GetValue("active", object.m_active);
        object.m_survives = data.GetValue("survives", false);
        object.SetTag(data.GetValue("tag", object.Tag()));
        if (const std::string id = data.GetValue("id", ""); !id.empty()) reader.m_objects[id] = &object;
        if (const std::string layer = data.GetValue("layer", ""); layers::ByName(layer) >= 0) {
            object.SetLayer(layers::ByName(layer));
        } else if (!layer.empty()) {
            LogError("{0}: \"{1}\" has the unknown layer \"{2}\"", file, object.Name(), layer);
        }
        Place(object, data, "position", &engine::Transform::SetLocalPosition);
        Place(object, data, "euler", &engine::Transform::SetLocalEuler);
        Place(object, data, "scale", &engine::Transform::SetLocalScale);
    }

    void Place(SceneObject& object, const JsonData& data, const char* key,
               void (engine::Transform::*set)(Vector3)) {
        const JsonData* json = data.GetValue(key);
        if (!json) return;
        Guarded(file + ": \"" + object.Name() + "\"." + key,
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

    void Fill(const Pending& entry) {
        const auto complain = [&](const std::string& damage) {
            LogError("{0}: \"{1}\" {2}.{3}", file, entry.component->Owner().Name(),
                     entry.component->Type().Name(), damage);
        };
        if (const JsonData* values = entry.data->GetValue("fields")) {
            void* whole = dynamic_cast<void*>(entry.component);
            std::ranges::for_each(reader.Fill(whole, entry.component->Type().Fields(), *values), complain);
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

SceneObject* Tree::Build(const JsonData& data, const std::string& file) {
    Builder builder{file, {}, {}};
    SceneObject* object = builder.Object(data);
    for (const Pending& entry : builder.pending) builder.Fill(entry);
    return object;
}

// --- Copies

SceneObject* Tree::Copy(const SceneObject& source) {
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
        map.m_twins[const_cast<SceneObject*>(&original)] = twin;
        for (Component* component : original.m_components) {
            const bool own = component == &original.Transform();
            Component* added = own ? &twin->Transform() : NewComponent(*twin, component->Type());
            if (!added) continue;
            added->m_enabled = component->m_enabled;
            map.m_twins[component] = added;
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
                binding.target = dynamic_cast<Component*>(map.Twin(target));
            Builder::AddBinding(*to, std::move(binding));
        }
    }
    return result;
}

SceneObject* Instantiate(const SceneObject& source, SceneObject* parent) {
    SceneObject* copy = Tree::Copy(source);
    Tree::Attach(*copy, parent, parent ? nullptr : &Scenes::Get().Active());
    Lifecycle::TellChildrenChanged(parent);
    return copy;
}

// --- Hierarchy

SceneObject* Tree::NewObject(std::string name, bool rectangle) {
    auto* object = new SceneObject(std::move(name));
    const ComponentType& type = rectangle ? SceneObject::RectangleType() : ComponentType::Of<Transform>();
    object->m_transform = static_cast<Transform*>(NewComponent(*object, type));
    return object;
}

Component* Tree::NewComponent(SceneObject& owner, const ComponentType& type) {
    Component* component = type.m_make ? type.m_make() : nullptr;
    if (!component) {
        LogError("A component of the type {0} can't be made", type.Name());
        return nullptr;
    }
    component->m_owner = &owner;
    component->m_type = &type;
    owner.m_components.push_back(component);
    if (type.m_callbacks & ComponentType::Listens) Lifecycle::NoteListener(owner);
    return component;
}

void Tree::Place(SceneObject& object, SceneObject* parent, Scene* scene) {
    Transform& transform = object.Transform();
    transform.m_parent = parent ? &parent->Transform() : nullptr;
    if (parent)
        parent->Transform().m_children.Add(&transform);
    else if (scene)
        scene->m_roots.Add(&transform);
    SetScene(object, parent ? parent->m_scene : scene);
    transform.BranchChanged();
    transform.m_stale = false;
    transform.Invalidate();
    transform.OnPlaced();
}

void Tree::Attach(SceneObject& object, SceneObject* parent, Scene* scene) {
    Place(object, parent, scene);
    const bool active = object.m_active && object.m_scene && (!parent || parent->m_activeInHierarchy);
    if (active && !object.m_activeInHierarchy)
        Application::Get().GetLifecycle().Activate({&object});
    else if (!active && object.m_activeInHierarchy)
        Application::Get().GetLifecycle().Deactivate(object);
}

void Tree::Detach(SceneObject& object) {
    Transform& transform = object.Transform();
    if (transform.m_parent)
        transform.m_parent->m_children.Remove(&transform);
    else if (object.m_scene)
        object.m_scene->m_roots.Remove(&transform);
    transform.BranchChanged();
    transform.m_parent = nullptr;
}

void Tree::SetScene(SceneObject& object, Scene* scene) {
    if (object.m_scene == scene) return;
    object.m_scene = scene;
    object.m_transform->m_children.Each([&](Transform& child) { SetScene(child.Owner(), scene); });
}

void Tree::Free(SceneObject& object) {
    object.m_transform->m_children.Each([](Transform& child) { Free(child.Owner()); });
    for (Component* component : object.m_components) delete component;
    delete &object;
}

}  // namespace engine
