#pragma once

namespace engine {

/// Base class of the interfaces for events that only few components need.
///
/// If a component's class implements such an interface, the component gets the events while it is enabled and
/// its object is active. Objects without listeners cost nothing. The engine sends the events through
/// Lifecycle.
class Listener {
public:
    virtual ~Listener() = default;
};

/// Events about changes around the component's object: its parent, its children and its canvas.
class HierarchyListener : public Listener {
public:
    /// Called right before and right after the object gets another parent.
    virtual void OnParentChanging() {}
    virtual void OnParentChanged() {}
    /// Called when a child was added, removed or moved to another place among its siblings.
    virtual void OnChildrenChanged() {}

    /// The next two functions are called only for objects on a canvas. OnRectangleResized(): the object's
    /// rectangle has a new size. OnGroupChanged(): a canvas group on the object or above it has changed
    /// `alpha` or `interactable`.
    virtual void OnRectangleResized() {}
    virtual void OnGroupChanged() {}
};

}  // namespace engine
