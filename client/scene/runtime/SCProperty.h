#pragma once

#include "client/scene/runtime/ISCScriptInterface.h"
#include "engine/scene/SceneObject.h"

namespace engine {
class ScriptType;
}

namespace Telvo::Zuzi::QEL::SCSceneLoader {

namespace Protocol {

/// Answers an order to a scene: 0 for success, -1 for failure, and the object if one was made.
using OnComplete = std::function<void(int32_t errorCode, engine::SceneObject* object)>;

}  // namespace Protocol

/// A part of a scene that stands in the world. It works on the description's models, so that saving those
/// saves what one sees.
class SCBase {
public:
    virtual ~SCBase() = default;
    virtual void Create() = 0;
    virtual void Destroy() = 0;
};

/// A property at work on a component's object.
class SCProperty : public SCBase {
public:
    explicit SCProperty(std::shared_ptr<SCPropertyModel> model) : Model(std::move(model)) {}

    /// Set before Create().
    engine::Ref<engine::SceneObject> HostGo;
    const std::shared_ptr<SCPropertyModel> Model;

    void Destroy() override { HostGo = nullptr; }

    /// None for a model that does nothing.
    static std::shared_ptr<SCProperty> Make(const std::shared_ptr<SCPropertyModel>& model);
};

class SCTransformProperty final : public SCProperty {
public:
    using SCProperty::SCProperty;

    void Create() override;
    /// None changes nothing.
    void UpdateTransform(std::shared_ptr<SCTransform> transform);
    std::shared_ptr<SCTransform> GetTransform() const { return Place().Transform; }

private:
    SCTransformPropertyModel& Place() const { return static_cast<SCTransformPropertyModel&>(*Model); }
};

/// Puts a script on the object and tells it its parameters. Names of parameters and classes are compared
/// without regard to case, but for the look-up of the class itself.
class SCScriptProperty final : public SCProperty {
public:
    using SCProperty::SCProperty;

    const std::string& ClassName() const { return Script().ClassName; }

    /// Two of one class on one object share the script.
    void Create() override;
    void Destroy() override;
    /// Succeeds wherever there is such a parameter, whatever the script makes of it.
    void UpdateValue(const std::string& varName, const SCValue& varValue,
                     const Protocol::OnComplete& onComplete);
    /// As it was told last; empty when there is no such parameter.
    SCValue GetValue(const std::string& varName) const;

    /// The module that all scripts come from; none before it was loaded.
    static const engine::ScriptType* FindClass(const std::string& name);

private:
    SCScriptPropertyModel& Script() const { return static_cast<SCScriptPropertyModel&>(*Model); }
    std::shared_ptr<SCScriptParamModel> Find(const std::string& varName) const;
    void Tell(const SCScriptParamModel& param) const;

    engine::Ref<engine::Component> ueComponent;
};

/// The scripts among the properties of a component or a space.
class SCScripts {
public:
    using Properties = std::vector<std::shared_ptr<SCProperty>>;

    static std::shared_ptr<SCScriptProperty> Find(const Properties& properties, const std::string& className);
    static void UpdateValue(const Properties& properties, const std::string& className,
                            const std::string& varName, const SCValue& varValue,
                            const Protocol::OnComplete& onComplete);
    static SCValue GetValue(const Properties& properties, const std::string& className,
                            const std::string& varName);
    /// Adds one to the models too, and begins it on `host`.
    static void Add(Properties& properties, SCProperties& models, engine::SceneObject& host,
                    std::shared_ptr<SCScriptPropertyModel> model);
    /// False when there is none of that class.
    static bool Delete(Properties& properties, SCProperties& models, const std::string& className);
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
