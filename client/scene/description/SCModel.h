#pragma once

#include <memory>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Base class for the parts of a scene description, which says what a space contains. Descriptions are sent
/// and saved as JSON.
class SCModel {
public:
    virtual ~SCModel() = default;

    /// Reads `json` into this model, which must be newly created. If this returns false or throws a
    /// JsonError, the whole description is rejected.
    virtual bool Parse(const engine::JsonData& json) = 0;
    virtual std::shared_ptr<SCModel> Clone() const = 0;
    /// Returns the model as JSON. Throws a JsonError if a value can't be written.
    virtual engine::JsonData Serialize() const = 0;
};

/// Returns a copy that has the same class as `model`, or null if `model` is null.
template <typename Model>
std::shared_ptr<Model> CopyOf(const std::shared_ptr<Model>& model) {
    return model ? std::static_pointer_cast<Model>(model->Clone()) : nullptr;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
