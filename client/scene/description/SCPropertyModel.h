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

/// An object's position and rotation in the world, and its scale relative to the parent. Angles are in
/// degrees.
struct SCTransform {
    engine::Vector3 Position, Rotation, Scale = engine::Vector3::One();

    SCTransform() = default;
    SCTransform(engine::Vector3 position, engine::Vector3 rotation, engine::Vector3 scale)
        : Position(position), Rotation(rotation), Scale(scale) {}
    explicit SCTransform(const engine::SceneObject& object);
};

/// Value of a script's parameter. Values that were read from a running script are always texts.
using SCValue = std::variant<std::monostate, int32_t, std::string, float, double>;

/// A property of a component or of a space: its transform, or one of its scripts.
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

/// Reads the array "properties" in `json` into `properties`. Skips properties of unknown types. Returns false
/// if a property is invalid; the whole description is then rejected.
bool ParseProperties(const engine::JsonData& json, SCProperties& properties);
/// Stores `properties` in `json` as the array "properties". Does nothing if there are no properties.
void SerializeProperties(const SCProperties& properties, engine::JsonData& json);
SCProperties CopyOf(const SCProperties& properties);

class SCTransformPropertyModel final : public SCPropertyModel {
public:
    SCTransformPropertyModel() : SCPropertyModel(PropertyType::Transform) {}
    explicit SCTransformPropertyModel(const SCTransform& transform) : SCTransformPropertyModel() {
        *Transform = transform;
    }

    /// Never null. When the component's transform changes, this points to a new object.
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

/// A script of a component or of a space, with its parameters.
class SCScriptPropertyModel final : public SCPropertyModel {
public:
    using ParamList = std::vector<std::shared_ptr<SCScriptParamModel>>;

    SCScriptPropertyModel() : SCPropertyModel(PropertyType::Script) {}
    SCScriptPropertyModel(std::string className, std::string library, ParamList paramList)
        : SCPropertyModel(PropertyType::Script),
          ClassName(std::move(className)),
          Library(std::move(library)),
          Params(std::move(paramList)) {}

    /// `ClassName`: the full name of the class. `Library`: read and saved, but not used, since all script
    /// classes come from one module.
    std::string ClassName, Library;
    ParamList Params;

    bool Parse(const engine::JsonData& json) override;
    std::shared_ptr<SCModel> Clone() const override;
    engine::JsonData Serialize() const override;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
