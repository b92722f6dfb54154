#pragma once

#include <string>
#include <variant>
#include <vector>

#include "client/scene/description/SCModel.h"
#include "engine/base/Vector.h"

namespace engine {
class SceneObject;
}

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Where something stands: in the world, but with its own scale. Angles in degrees.
struct SCTransform {
    engine::Vector3 Position, Rotation, Scale = engine::Vector3::One();

    SCTransform() = default;
    SCTransform(engine::Vector3 position, engine::Vector3 rotation, engine::Vector3 scale)
        : Position(position), Rotation(rotation), Scale(scale) {}
    explicit SCTransform(const engine::SceneObject& object);
};

/// A parameter's value. One that was read from a running script is a text, whatever its parameter's type.
using SCValue = std::variant<std::monostate, int32_t, std::string, float, double>;

/// What a component has beside its asset.
class SCPropertyModel : public SCModel {
public:
    enum class PropertyType { None = 0, Transform = 1, Script = 2 };

    explicit SCPropertyModel(PropertyType type = PropertyType::None) : Type(type) {}

    const PropertyType Type;

    bool Parse(const engine::JsonData&) override { return true; }
    std::shared_ptr<SCModel> Clone() const override { return std::make_shared<SCPropertyModel>(Type); }
    engine::JsonData Serialize() const override { return {}; }
};

using SCProperties = std::vector<std::shared_ptr<SCPropertyModel>>;

/// Reads the member "properties" of a component or a space. Kinds that aren't known are left out.
bool ParseProperties(const engine::JsonData& json, SCProperties& properties);
/// Writes it, unless there are none.
void SerializeProperties(const SCProperties& properties, engine::JsonData& json);
SCProperties CopyOf(const SCProperties& properties);

class SCTransformPropertyModel final : public SCPropertyModel {
public:
    SCTransformPropertyModel() : SCPropertyModel(PropertyType::Transform) {}
    explicit SCTransformPropertyModel(const SCTransform& transform) : SCTransformPropertyModel() {
        *Transform = transform;
    }

    /// Never none. Who moves the component may put another one here.
    std::shared_ptr<SCTransform> Transform = std::make_shared<SCTransform>();

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override {
        return std::make_shared<SCTransformPropertyModel>(*Transform);
    }
    engine::JsonData Serialize() const override;
};

class SCScriptParamModel final : public SCModel {
public:
    enum class ParamType { None = 0, Int = 1, String = 2, Float = 3, Double = 4 };

    SCScriptParamModel() = default;
    SCScriptParamModel(ParamType varType, std::string varName, SCValue varValue)
        : VarName(std::move(varName)), VarType(varType), VarValue(std::move(varValue)) {}

    std::string VarName;
    ParamType VarType = ParamType::None;
    SCValue VarValue = 0;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override { return std::make_shared<SCScriptParamModel>(*this); }
    engine::JsonData Serialize() const override;
};

/// A script on the component's object, and what it is told.
class SCScriptPropertyModel final : public SCPropertyModel {
public:
    using ParamList = std::vector<std::shared_ptr<SCScriptParamModel>>;

    SCScriptPropertyModel() : SCPropertyModel(PropertyType::Script) {}
    SCScriptPropertyModel(std::string className, std::string library, ParamList paramList)
        : SCPropertyModel(PropertyType::Script),
          ClassName(std::move(className)),
          Library(std::move(library)),
          Params(std::move(paramList)) {}

    /// The full name. The library is only kept: all classes come from one module.
    std::string ClassName, Library;
    ParamList Params;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
