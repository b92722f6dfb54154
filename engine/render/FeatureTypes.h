#pragma once

#include <functional>
#include <memory>

#include "engine/base/JsonMapping.h"
#include "engine/base/TypeName.h"
#include "engine/render/Pipeline.h"

// Needed only where render features are registered.

namespace engine {

/// How pipeline settings make a feature of a type that they name.
struct FeatureType {
    std::unique_ptr<RenderFeature> (*make)();
    void (*read)(RenderFeature& feature, const JsonData& fields);

    static void Add(const std::string& name, FeatureType type);
    static const FeatureType* Find(const std::string& name);
    /// By key, from the asset catalogs.
    static Asset<Material> FindMaterial(const std::string& key);
};

namespace featurefields {

inline void Read(const JsonData& json, Asset<Shader>& shader) { shader = Shader::Find(json.AsText()); }
inline void Read(const JsonData& json, Asset<Material>& material) {
    material = FeatureType::FindMaterial(json.AsText());
}
template <typename T>
void Read(const JsonData& json, T& value) {
    ReadJson(json, value);
}

}  // namespace featurefields

template <typename T>
void RenderFeature::Register() {
    FeatureType::Add(TypeName<T>(), {[]() -> std::unique_ptr<RenderFeature> { return std::make_unique<T>(); },
                                     [](RenderFeature& feature, const JsonData& fields) {
                                         ForEachMember<T>([&](std::string_view name, auto member) {
                                             const JsonData* value = fields.GetValue(name);
                                             if (value)
                                                 featurefields::Read(*value,
                                                                     static_cast<T&>(feature).*member);
                                         });
                                     }});
}

}  // namespace engine
