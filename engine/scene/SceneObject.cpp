#include "engine/scene/SceneObject.h"

#include "engine/scene/Application.h"
#include "engine/scene/Lifecycle.h"
#include "engine/scene/MoveTracker.h"
#include "engine/scene/SceneTree.h"

namespace engine {

namespace {
const ComponentType* g_rectangleType = nullptr;
}

void SceneObject::SetLayer(int layer) {
    m_layer = layer;
    MoveTracker::MarkForDrawing(*m_transform);
}

SceneObject::~SceneObject() = default;

void SceneObject::SetRectangleType(const ComponentType& type) { g_rectangleType = &type; }

const ComponentType& SceneObject::RectangleType() {
    return g_rectangleType ? *g_rectangleType : ComponentType::Of<engine::Transform>();
}

SceneObject* SceneObject::Create(std::string name, SceneObject* parent, bool rectangle) {
    SceneObject* object = SceneTree::NewObject(std::move(name), rectangle);
    SceneTree::Attach(*object, parent, parent ? nullptr : &Scenes::Get().ActiveScene());
    Lifecycle::NotifyChildrenChanged(parent);
    return object;
}

void SceneObject::SetActive(bool active) {
    if (m_active == active || m_dying) return;
    m_active = active;
    const bool parentActive = !Parent() || Parent()->m_activeInHierarchy;
    if (!m_scene || !parentActive) return;
    Lifecycle& lifecycle = Application::Get().GetLifecycle();
    if (active)
        lifecycle.Activate({this});
    else
        lifecycle.Deactivate(*this);
}

// --- Hierarchy

SceneObject* SceneObject::Parent() const {
    engine::Transform* parent = m_transform->Parent();
    return parent ? &parent->Owner() : nullptr;
}

void SceneObject::SetParent(SceneObject* parent, bool keepWorld) {
    const auto isPossible = [&] {
        return !m_dying && parent != Parent() && !(parent && (parent->IsWithin(*this) || parent->m_dying));
    };
    if (!isPossible()) return;
    if (m_hasListeners) {
        Lifecycle::NotifyListeners(*this, &HierarchyListener::OnParentChanging);
        if (!isPossible()) return;
    }
    SceneObject* before = Parent();
    const Vector3 position = m_transform->Position(), scale = m_transform->WorldScale();
    const Quaternion rotation = m_transform->Rotation();
    // Without a parent, the object stays in its scene. If it comes from a template, or from below an object
    // that survives scene loads, it moves to the active scene.
    engine::Scene* scene = m_scene && !SurvivesSceneLoads() ? m_scene : &Scenes::Get().ActiveScene();
    SceneTree::Detach(*this);
    SceneTree::Attach(*this, parent, parent ? nullptr : scene);
    if (keepWorld) {
        const Vector3 above = parent ? parent->Transform().WorldScale() : Vector3::One();
        const auto divide = [](float a, float b) { return b == 0 ? a : a / b; };
        m_transform->SetLocalScale(
            {divide(scale.x, above.x), divide(scale.y, above.y), divide(scale.z, above.z)});
        m_transform->SetPositionAndRotation(position, rotation);
    }
    Lifecycle::NotifyChildrenChanged(before);
    Lifecycle::NotifyChildrenChanged(parent);
    Lifecycle::NotifyListeners(*this, &HierarchyListener::OnParentChanged);
}

size_t SceneObject::ChildCount() const { return m_transform->m_children.Count(); }

SceneObject& SceneObject::Child(size_t index) const {
    engine::Transform* child = m_transform->m_children.At(index);
    if (!child) throw std::out_of_range("\"" + m_name + "\" has no child " + std::to_string(index));
    return child->Owner();
}

TransformList* SceneObject::Siblings() const {
    if (SceneObject* parent = Parent()) return &parent->m_transform->m_children;
    return m_scene ? &m_scene->m_roots : nullptr;
}

size_t SceneObject::SiblingIndex() const {
    const TransformList* siblings = Siblings();
    return siblings ? siblings->IndexOf(m_transform) : 0;
}

void SceneObject::SetSiblingIndex(size_t index) {
    TransformList* siblings = Siblings();
    if (!siblings) return;
    siblings->Remove(m_transform);
    siblings->Insert(m_transform, index);
    m_transform->OnPlaced();
    Lifecycle::NotifyChildrenChanged(Parent());
}

void SceneObject::SetName(std::string name) {
    TransformList* siblings = Siblings();
    if (siblings) siblings->RemoveName(*m_transform);
    m_name = std::move(name);
    if (siblings) siblings->AddName(*m_transform);
}

Maybe<SceneObject> SceneObject::Find(std::string_view path) const {
    const size_t slash = path.find('/');
    const TransformList& children = m_transform->m_children;
    for (engine::Transform* child = children.FirstNamed(path.substr(0, slash)); child;
         child = children.NextNamed(*child)) {
        if (slash == std::string_view::npos) return &child->Owner();
        if (const auto found = child->Owner().Find(path.substr(slash + 1))) return found;
    }
    return nullptr;
}

bool SceneObject::IsWithin(const SceneObject& ancestor) const {
    for (const SceneObject* object = this; object; object = object->Parent()) {
        if (object == &ancestor) return true;
    }
    return false;
}

void SceneObject::SurviveSceneLoads() {
    SceneObject* root = this;
    while (root->Parent()) root = root->Parent();
    engine::Scene& kept = Scenes::Get().PersistentScene();
    if (!root->m_scene || root->m_scene == &kept) return;
    SceneTree::Detach(*root);
    SceneTree::SetScene(*root, &kept);
    kept.m_roots.Add(root->m_transform);
}

bool SceneObject::SurvivesSceneLoads() const {
    return m_scene && m_scene == &Scenes::Get().PersistentScene();
}

// --- Components

Maybe<Component> SceneObject::AddComponent(const ComponentType& type) {
    if (m_dying) return nullptr;
    Component* component = SceneTree::NewComponent(*this, type);
    if (component && m_scene) Application::Get().GetLifecycle().OnAdded(*component);
    return component;
}

void SceneObject::Destroy() { Application::Get().GetLifecycle().Destroy(*this); }

// --- Component

Component::~Component() = default;

void Component::SetEnabled(bool enabled) {
    if (m_enabled == enabled) return;
    m_enabled = enabled;
    if (!m_owner->InLoadedScene()) return;
    Lifecycle& lifecycle = Application::Get().GetLifecycle();
    if (enabled)
        lifecycle.Enable(*this);
    else
        lifecycle.Disable(*this);
}

bool Component::ActiveAndEnabled() const { return m_enabled && m_owner->ActiveInHierarchy(); }

TaskHandle Component::StartTask(Task<> task) {
    return Application::Get().tasks.Start(*this, std::move(task));
}

void Component::StopAllTasks() {
    if (m_tasks) Application::Get().tasks.StopAll(*this);
}

void Component::Remove() { Application::Get().GetLifecycle().Destroy(*this); }

}  // namespace engine
