#pragma once

#include <memory>
#include <span>
#include <string>

#include "engine/base/TypeName.h"
#include "engine/render/Pipeline.h"
#include "engine/scene/FieldValues.h"

// This header is needed only where render features are registered.

namespace engine {

/// A type of render feature that pipeline settings can name: how to create it, and its members.
struct FeatureType {
    std::unique_ptr<RenderFeature> (*make)();
    std::span<const DescribedMember> members;

    static void Add(const std::string& name, FeatureType type);
    static const FeatureType* Find(const std::string& name);
};

template <typename T>
void RenderFeature::Register() {
    FeatureType::Add(TypeName<T>(), {[]() -> std::unique_ptr<RenderFeature> { return std::make_unique<T>(); },
                                     MembersOf<T>});
}

}  // namespace engine
