#pragma once

#include "client/scene/runtime/ISCScriptInterface.h"
#include "engine/scene/SceneObject.h"

namespace engine {
class ScriptType;
}

namespace Telvo::Zuzi::QEL::SCSceneLoader {

namespace Protocol {

/// Reports the outcome of a change to a scene. `errorCode` is 0 for success or -1 for failure. `object` is
/// the new object, or null if there is none.
using OnComplete = std::function<void(int32_t errorCode, engine::SceneObject* object)>;

}  // namespace Protocol

/// Base class for the parts of a running scene. Every change to a part is also made in the scene's
/// description, so the saved description contains the current state.
class SCBase {
public:
    virtual ~SCBase() = default;
    virtual void Create() = 0;
    virtual void Destroy() = 0;
};

/// A property of a component or of a space, applied to a scene object: the object's transform, or a script on
/// it.
class SCProperty : public SCBase {
public:
    explicit SCProperty(std::shared_ptr<SCPropertyModel> model) : Model(std::move(model)) {}

    /// The object to which the property is applied. Set this before Create().
    engine::Ref<engine::SceneObject> HostGo;
    const std::shared_ptr<SCPropertyModel> Model;

    void Destroy() override { HostGo = nullptr; }

    /// Creates the property that `model` describes. Returns null if its type is neither Transform nor Script.
    static std::shared_ptr<SCProperty> Make(const std::shared_ptr<SCPropertyModel>& model);
};

class SCTransformProperty final : public SCProperty {
public:
    using SCProperty::SCProperty;

    void Create() override;
    /// Stores `transform` in the description and applies it to the object. Does nothing if `transform` is
    /// null.
    void UpdateTransform(std::shared_ptr<SCTransform> transform);
    std::shared_ptr<SCTransform> GetTransform() const { return TransformModel().Transform; }

private:
    SCTransformPropertyModel& TransformModel() const {
        return static_cast<SCTransformPropertyModel&>(*Model);
    }
};

/// A script on the object `HostGo`, with its parameters. Names of parameters and classes are
/// case-insensitive, except in FindClass().
class SCScriptProperty final : public SCProperty {
public:
    using SCProperty::SCProperty;

    const std::string& ClassName() const { return Script().ClassName; }

    /// Adds the script to the object, or uses the script of the same class that is already there. Then sets
    /// the script's parameters.
    void Create() override;
    void Destroy() override;
    /// Sets a parameter. Reports success if the parameter exists, even if the script rejects the value.
    void UpdateValue(const std::string& varName, const SCValue& varValue,
                     const Protocol::OnComplete& onComplete);
    /// Returns the value that the parameter had when it was last set or when the scene was last saved.
    /// Returns an empty value if there is no such parameter.
    SCValue GetValue(const std::string& varName) const;

    /// Finds a script class in the module that contains the scripts of all scenes. Returns null if the module
    /// isn't loaded yet or doesn't contain the class.
    static const engine::ScriptType* FindClass(const std::string& name);

private:
    SCScriptPropertyModel& Script() const { return static_cast<SCScriptPropertyModel&>(*Model); }
    std::shared_ptr<SCScriptParamModel> Find(const std::string& varName) const;
    void PassToScript(const SCScriptParamModel& param) const;

    engine::Ref<engine::Component> ueComponent;
};

/// Functions for the scripts among the properties of a component or a space.
class SCScripts {
public:
    using Properties = std::vector<std::shared_ptr<SCProperty>>;

    static std::shared_ptr<SCScriptProperty> Find(const Properties& properties, const std::string& className);
    static void UpdateValue(const Properties& properties, const std::string& className,
                            const std::string& varName, const SCValue& varValue,
                            const Protocol::OnComplete& onComplete);
    static SCValue GetValue(const Properties& properties, const std::string& className,
                            const std::string& varName);
    /// Adds a script to `properties`, adds its model to `models`, and starts the script on `host`.
    static void Add(Properties& properties, SCProperties& models, engine::SceneObject& host,
                    std::shared_ptr<SCScriptPropertyModel> model);
    /// Removes the first script of the class `className` from its object and from both lists. Returns false
    /// if there is none.
    static bool Delete(Properties& properties, SCProperties& models, const std::string& className);
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
