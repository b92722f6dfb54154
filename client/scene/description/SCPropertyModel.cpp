#include "client/scene/description/SCPropertyModel.h"

#include <algorithm>
#include <cmath>

#include "client/scene/description/Reading.h"
#include "engine/base/Text.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::JsonData;
using engine::JsonError;
using engine::Vector3;
using ParamType = SCScriptParamModel::ParamType;

namespace {

/// Returns the value as a float, or 0 if it isn't a number.
float ReadAxis(const JsonData& json) {
    const bool isNumber = json.GetKind() == JsonData::Kind::Int || json.GetKind() == JsonData::Kind::Double;
    return isNumber ? static_cast<float>(json.AsDouble()) : 0;
}

Vector3 ReadVector(const JsonData& json) {
    return {ReadAxis(json.At("x")), ReadAxis(json.At("y")), ReadAxis(json.At("z"))};
}

/// Returns the number as JSON. Throws a JsonError if it is infinite or not a number.
template <std::floating_point T>
JsonData FiniteOrThrow(T value) {
    if (!std::isfinite(value)) throw JsonError("JSON can't represent " + engine::ToText(value));
    return value;
}

JsonData WriteVector(Vector3 value) {
    JsonData json;
    json["x"] = FiniteOrThrow(value.x);
    json["y"] = FiniteOrThrow(value.y);
    json["z"] = FiniteOrThrow(value.z);
    return json;
}

/// Returns the value as a text. An empty value gives an empty text.
std::string TextOf(const SCValue& value) {
    if (const auto* integer = std::get_if<int32_t>(&value)) return engine::ToText(*integer);
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* number = std::get_if<float>(&value)) return engine::ToText(*number);
    if (const auto* number = std::get_if<double>(&value)) return engine::ToText(*number);
    return "";
}

/// Returns the number `parsed` from the value of `param`. Throws a JsonError if the value isn't such a
/// number.
template <typename T>
T NumberOrThrow(const std::optional<T>& parsed, const SCScriptParamModel& param) {
    if (!parsed) throw JsonError(param.VarName + " can't be \"" + TextOf(param.VarValue) + "\"");
    return *parsed;
}

struct ParamTypeName {
    const char* name;
    ParamType type;
};
/// The names of parameter types in descriptions.
constexpr ParamTypeName ParamTypeNames[] = {{"int", ParamType::Int},
                                            {"string", ParamType::String},
                                            {"float", ParamType::Float},
                                            {"double", ParamType::Double}};

}  // namespace

SCTransform::SCTransform(const engine::SceneObject& object)
    : SCTransform(object.Transform().Position(), object.Transform().Euler(),
                  object.Transform().LocalScale()) {}

// ---- Properties

bool ParseProperties(const JsonData& json, SCProperties& properties) {
    for (const JsonData& element : ReadArray(json, "properties")) {
        const std::string type = ReadLowerCase(element, "type");
        std::shared_ptr<SCPropertyModel> model;
        if (type == "transform") model = std::make_shared<SCTransformPropertyModel>();
        if (type == "script") model = std::make_shared<SCScriptPropertyModel>();
        // Skip properties of unknown types.
        if (!model) continue;

        const bool isValid = model->Parse(element);
        if (!isValid) return false;
        properties.push_back(std::move(model));
    }
    return true;
}

void SerializeProperties(const SCProperties& properties, JsonData& json) {
    if (properties.empty()) return;
    JsonData list = JsonData::Array();
    for (const auto& model : properties) {
        // A property without a type has nothing to save.
        if (model->Type != SCPropertyModel::PropertyType::None) list.Add(model->Serialize());
    }
    json["properties"] = std::move(list);
}

SCProperties CopyOf(const SCProperties& properties) {
    SCProperties copies;
    for (const auto& model : properties) copies.push_back(CopyOf(model));
    return copies;
}

bool SCTransformPropertyModel::Parse(const JsonData& json) {
    *Transform = {ReadVector(json.At("position")), ReadVector(json.At("rotation")),
                  ReadVector(json.At("scale"))};
    return true;
}

JsonData SCTransformPropertyModel::Serialize() const {
    JsonData json;
    json["type"] = "transform";
    json["position"] = WriteVector(Transform->Position);
    json["rotation"] = WriteVector(Transform->Rotation);
    json["scale"] = WriteVector(Transform->Scale);
    return json;
}

// ---- Scripts

/// Returns false if the parameter's type is unknown, and throws a JsonError if the value doesn't have this
/// type. In both cases, the whole description is rejected.
bool SCScriptParamModel::Parse(const JsonData& json) {
    VarName = json.At("var_name").AsText();
    const std::string type = ReadLowerCase(json, "var_type");
    const auto found = std::ranges::find(ParamTypeNames, type, &ParamTypeName::name);
    if (found == std::end(ParamTypeNames)) return false;
    VarType = found->type;

    // An "int" can't have a decimal point, and a "double" must have one. A "float" may be written either way.
    const JsonData& value = json.At("var_value");
    const bool isInvalidInt = VarType == ParamType::Int && value.GetKind() != JsonData::Kind::Int;
    const bool isInvalidDouble = VarType == ParamType::Double && value.GetKind() != JsonData::Kind::Double;
    if (isInvalidInt || isInvalidDouble) throw JsonError(VarName + " is no " + type);

    if (VarType == ParamType::Int)
        VarValue = value.AsInt();
    else if (VarType == ParamType::String)
        VarValue = value.AsText();
    else if (VarType == ParamType::Float)
        VarValue = static_cast<float>(value.AsDouble());
    else
        VarValue = value.AsDouble();
    return true;
}

JsonData SCScriptParamModel::Serialize() const {
    JsonData json;
    json["var_name"] = VarName;
    // Without a type, it isn't known how to write the value.
    if (VarType == ParamType::None) return json;
    json["var_type"] = std::ranges::find(ParamTypeNames, VarType, &ParamTypeName::type)->name;

    // The value may have another type than the parameter: values from running scripts are always texts. So
    // convert numbers by way of their text.
    JsonData& value = json["var_value"];
    const std::string text = TextOf(VarValue);
    if (VarType == ParamType::Int) {
        value = NumberOrThrow(engine::ParseInteger<int32_t>(text), *this);
    } else if (VarType == ParamType::String) {
        const bool isEmpty = std::holds_alternative<std::monostate>(VarValue);
        const bool isText = std::holds_alternative<std::string>(VarValue);
        if (!isEmpty && !isText) throw JsonError(VarName + " is no text");
        value = text;
    } else if (VarType == ParamType::Float) {
        value = FiniteOrThrow(NumberOrThrow(engine::ParseFloat(text), *this));
    } else {
        value = FiniteOrThrow(NumberOrThrow(engine::ParseDouble(text), *this));
    }
    return json;
}

bool SCScriptPropertyModel::Parse(const JsonData& json) {
    ClassName = json.At("class_name").AsText();
    Library = json.At("library").AsText();
    for (const JsonData& element : ReadArray(json, "params")) {
        const auto param = std::make_shared<SCScriptParamModel>();
        if (!param->Parse(element)) return false;
        Params.push_back(param);
    }
    return true;
}

std::shared_ptr<SCModel> SCScriptPropertyModel::Clone() const {
    ParamList params;
    for (const auto& param : Params) params.push_back(SCSceneLoader::CopyOf(param));
    return std::make_shared<SCScriptPropertyModel>(ClassName, Library, std::move(params));
}

JsonData SCScriptPropertyModel::Serialize() const {
    JsonData json;
    json["type"] = "script";
    json["class_name"] = ClassName;
    json["library"] = Library;
    for (const auto& param : Params) json["params"].Add(param->Serialize());
    return json;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
