#pragma once

namespace engine {

/// The base of interfaces through which the engine tells components of things that few want to hear of.
///
/// A component hears by implementing such an interface, while it is enabled and its object active. An object
/// on which none does costs nothing; Lifecycle::Tell() is how the engine tells.
class Listener {
public:
    virtual ~Listener() = default;
};

/// Hears when what is around its object changes.
class HierarchyListener : public Listener {
public:
    /// Right before and after the object itself gets another parent.
    virtual void OnParentChanging() {}
    virtual void OnParentChanged() {}
    /// One has come, gone, or got another place among its siblings.
    virtual void OnChildrenChanged() {}

    /// On a canvas: the object's rectangle has another size; a canvas group on it or above it shows or
    /// answers otherwise.
    virtual void OnRectangleResized() {}
    virtual void OnGroupChanged() {}
};

}  // namespace engine
