#pragma once

#include <memory>

#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// A part of a scene description: what a space contains, as the server's JSON says it and as it is saved.
class SCModel {
public:
    virtual ~SCModel() = default;

    /// Fills a new model. False rejects the whole description, and so does a JsonError.
    virtual bool Parse(const engine::JsonData& json) = 0;
    virtual std::shared_ptr<SCModel> Clone() const = 0;
    /// Throws a JsonError for a value that the description can't hold.
    virtual engine::JsonData Serialize() const = 0;
};

/// A copy of the model's own class; none of none.
template <typename Model>
std::shared_ptr<Model> CopyOf(const std::shared_ptr<Model>& model) {
    return model ? std::static_pointer_cast<Model>(model->Clone()) : nullptr;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
