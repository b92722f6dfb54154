#include "engine/scene/SceneObject.h"

#include "engine/scene/Application.h"
#include "engine/scene/Lifecycle.h"
#include "engine/scene/MoveTracker.h"
#include "engine/scene/SceneTree.h"

namespace engine {

namespace {

const ComponentType* g_rectangleType = nullptr;

/// Returns the local scale that gives an object this world scale below a parent. An axis on which the
/// parent's scale is 0 keeps the world scale.
Vector3 LocalScaleBelow(Vector3 parentScale, Vector3 worldScale) {
    const auto divide = [](float world, float parent) { return parent == 0 ? world : world / parent; };
    return {divide(worldScale.x, parentScale.x), divide(worldScale.y, parentScale.y),
            divide(worldScale.z, parentScale.z)};
}

}  // namespace

void SceneObject::SetLayer(int layer) {
    m_layer = layer;
    // Drawing keeps a copy of the layer, and updates it when this object is marked.
    MoveTracker::MarkForDrawing(*m_transform);
}

SceneObject::~SceneObject() = default;

void SceneObject::SetRectangleType(const ComponentType& type) { g_rectangleType = &type; }

const ComponentType& SceneObject::RectangleType() {
    return g_rectangleType ? *g_rectangleType : ComponentType::Of<engine::Transform>();
}

SceneObject* SceneObject::Create(std::string name, SceneObject* parent, bool rectangle) {
    SceneObject* object = SceneTree::NewObject(std::move(name), rectangle);
    engine::Scene* sceneOfRoot = parent ? nullptr : &Scenes::Get().ActiveScene();
    SceneTree::Attach(*object, parent, sceneOfRoot);
    Lifecycle::NotifyChildrenChanged(parent);
    return object;
}

void SceneObject::SetActive(bool active) {
    if (m_active == active || m_dying) return;
    m_active = active;

    // In a template, or below an inactive parent, the object stays inactive in the hierarchy.
    const bool isParentActive = !Parent() || Parent()->m_activeInHierarchy;
    if (!m_scene || !isParentActive) return;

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

/// Returns whether SetParent() has something to do: `parent` is new, isn't below this object, and neither of
/// the two is being destroyed.
bool SceneObject::CanMoveBelow(const SceneObject* parent) const {
    if (m_dying || parent == Parent()) return false;
    if (!parent) return true;
    return !parent->IsWithin(*this) && !parent->m_dying;
}

void SceneObject::SetParent(SceneObject* parent, bool keepWorld) {
    if (!CanMoveBelow(parent)) return;
    if (m_hasListeners) {
        Lifecycle::NotifyListeners(*this, &HierarchyListener::OnParentChanging);
        // A listener may have moved or destroyed one of the two objects.
        if (!CanMoveBelow(parent)) return;
    }

    SceneObject* oldParent = Parent();
    const Vector3 worldPosition = m_transform->Position();
    const Vector3 worldScale = m_transform->WorldScale();
    const Quaternion worldRotation = m_transform->Rotation();

    // `sceneOfRoot` is for an object without a parent. It stays in its scene, but leaves a template or
    // PersistentScene() for the active scene.
    const bool staysInScene = m_scene && !SurvivesSceneLoads();
    engine::Scene* sceneOfRoot = staysInScene ? m_scene : &Scenes::Get().ActiveScene();
    SceneTree::Detach(*this);
    SceneTree::Attach(*this, parent, parent ? nullptr : sceneOfRoot);

    if (keepWorld) {
        const Vector3 parentScale = parent ? parent->Transform().WorldScale() : Vector3::One();
        m_transform->SetLocalScale(LocalScaleBelow(parentScale, worldScale));
        m_transform->SetPositionAndRotation(worldPosition, worldRotation);
    }

    Lifecycle::NotifyChildrenChanged(oldParent);
    Lifecycle::NotifyChildrenChanged(parent);
    Lifecycle::NotifyListeners(*this, &HierarchyListener::OnParentChanged);
}

size_t SceneObject::ChildCount() const { return m_transform->m_children.Count(); }

SceneObject& SceneObject::Child(size_t index) const {
    engine::Transform* child = m_transform->m_children.At(index);
    if (!child) throw std::out_of_range("\"" + m_name + "\" has no child " + std::to_string(index));
    return child->Owner();
}

/// Returns the list that this object is in: its parent's children or its scene's roots. Null for the root of
/// a template, which is in none.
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
    // On a canvas, the layout and the drawing order depend on the order of the siblings.
    m_transform->OnPlaced();
    Lifecycle::NotifyChildrenChanged(Parent());
}

void SceneObject::SetName(std::string name) {
    // The list of siblings has an index of their names.
    TransformList* siblings = Siblings();
    if (siblings) siblings->RemoveName(*m_transform);
    m_name = std::move(name);
    if (siblings) siblings->AddName(*m_transform);
}

Maybe<SceneObject> SceneObject::Find(std::string_view path) const {
    const size_t slash = path.find('/');
    const bool isPath = slash != std::string_view::npos;
    const std::string_view childName = path.substr(0, slash);

    // Several children may have this name. The rest of the path can be below any of them.
    const TransformList& children = m_transform->m_children;
    for (engine::Transform* child = children.FirstNamed(childName); child;
         child = children.NextNamed(*child)) {
        if (!isPath) return &child->Owner();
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
    // Objects are always in the scene of their parent, so move the root with everything below it.
    SceneObject* root = this;
    while (root->Parent()) root = root->Parent();

    engine::Scene& persistent = Scenes::Get().PersistentScene();
    const bool isInOtherScene = root->m_scene && root->m_scene != &persistent;
    if (!isInOtherScene) return;

    SceneTree::Detach(*root);
    SceneTree::SetScene(*root, &persistent);
    persistent.m_roots.Add(root->m_transform);
}

bool SceneObject::SurvivesSceneLoads() const {
    return m_scene && m_scene == &Scenes::Get().PersistentScene();
}

// --- Components

Maybe<Component> SceneObject::AddComponent(const ComponentType& type) {
    if (m_dying) return nullptr;
    Component* component = SceneTree::NewComponent(*this, type);
    // Components of templates get no callbacks.
    if (component && m_scene) Application::Get().GetLifecycle().OnAdded(*component);
    return component;
}

void SceneObject::Destroy() { Application::Get().GetLifecycle().Destroy(*this); }

// --- Component

Component::~Component() = default;

void Component::SetEnabled(bool enabled) {
    if (m_enabled == enabled) return;
    m_enabled = enabled;
    // Components of templates get no callbacks.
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
