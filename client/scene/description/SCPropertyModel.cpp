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

template <std::floating_point T>
JsonData WriteFloat(T value) {
    if (!std::isfinite(value)) throw JsonError("JSON can't represent " + engine::ToText(value));
    return value;
}

JsonData WriteVector(Vector3 value) {
    JsonData json;
    json["x"] = WriteFloat(value.x);
    json["y"] = WriteFloat(value.y);
    json["z"] = WriteFloat(value.z);
    return json;
}

std::string TextOf(const SCValue& value) {
    return std::visit(
        [](const auto& held) -> std::string {
            if constexpr (std::is_same_v<std::decay_t<decltype(held)>, std::monostate>)
                return "";
            else
                return engine::ToText(held);
        },
        value);
}

template <typename T>
T ValueOrThrow(const std::optional<T>& value, const SCScriptParamModel& param) {
    if (!value) throw JsonError(param.VarName + " can't be \"" + TextOf(param.VarValue) + "\"");
    return *value;
}

constexpr std::pair<const char*, ParamType> ParamTypes[] = {{"int", ParamType::Int},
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
        if (type == "transform")
            model = std::make_shared<SCTransformPropertyModel>();
        else if (type == "script")
            model = std::make_shared<SCScriptPropertyModel>();
        else
            continue;
        if (!model->Parse(element)) return false;
        properties.push_back(std::move(model));
    }
    return true;
}

void SerializeProperties(const SCProperties& properties, JsonData& json) {
    if (properties.empty()) return;
    JsonData list = JsonData::Array();
    for (const auto& model : properties) {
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

bool SCScriptParamModel::Parse(const JsonData& json) {
    VarName = json.At("var_name").AsText();
    const std::string type = ReadLowerCase(json, "var_type");
    const auto known = std::ranges::find(ParamTypes, type, &std::pair<const char*, ParamType>::first);
    if (known == std::end(ParamTypes)) return false;
    VarType = known->second;
    const JsonData& value = json.At("var_value");
    const auto expect = [&](bool right) {
        if (!right) throw JsonError(VarName + " is no " + type);
    };
    if (VarType == ParamType::Int) {
        expect(value.GetKind() == JsonData::Kind::Int);
        VarValue = value.AsInt();
    } else if (VarType == ParamType::String) {
        VarValue = value.AsText();
    } else if (VarType == ParamType::Float) {
        VarValue = static_cast<float>(value.AsDouble());
    } else {
        expect(value.GetKind() == JsonData::Kind::Double);
        VarValue = value.AsDouble();
    }
    return true;
}

JsonData SCScriptParamModel::Serialize() const {
    JsonData json;
    json["var_name"] = VarName;
    if (VarType == ParamType::None) return json;
    json["var_type"] =
        std::ranges::find(ParamTypes, VarType, &std::pair<const char*, ParamType>::second)->first;
    JsonData& value = json["var_value"];
    if (VarType == ParamType::Int) {
        value = ValueOrThrow(engine::ParseInteger<int32_t>(TextOf(VarValue)), *this);
    } else if (VarType == ParamType::String) {
        if (VarValue.index() != 0 && !std::holds_alternative<std::string>(VarValue))
            throw JsonError(VarName + " is no text");
        value = TextOf(VarValue);
    } else if (VarType == ParamType::Float) {
        value = WriteFloat(ValueOrThrow(engine::ParseFloat(TextOf(VarValue)), *this));
    } else {
        value = WriteFloat(ValueOrThrow(engine::ParseDouble(TextOf(VarValue)), *this));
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
