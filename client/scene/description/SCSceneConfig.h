#pragma once

#include <functional>

#include "client/scene/registry/ApiService.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Reads a space's description and brings its components up to date: a new version of one brings its own
/// asset and scripts, but the component stays where the description has it, and keeps the values that its
/// scripts were given.
class SCSceneConfig : public std::enable_shared_from_this<SCSceneConfig> {
public:
    using OnComplete = std::function<void(const std::shared_ptr<SCSceneModel>& model)>;

    /// The last load has changed a component.
    bool IsConfigUpdate = false;

    /// Answers none for a text that can't be read. One load at a time: who begins another one hears nothing
    /// more of the first.
    void Load(const std::string& config, OnComplete onComplete);
    /// Empty when a value can't be written.
    static std::string Serialize(const SCSceneModel& scene);

private:
    void NotifyComplete(const std::shared_ptr<SCSceneModel>& model);
    void CheckComponents(const std::shared_ptr<SCSceneModel>& model);
    static engine::Task<> Update(std::shared_ptr<SCSceneConfig> self, uint32_t load,
                                 std::shared_ptr<SCSceneModel> model, HttpComponentData known);
    /// False for one that stays as it is.
    bool Update(SCGeneralComponentModel& component, const HttpComponentInfo& info);

    OnComplete onComplete;
    uint32_t m_load = 0;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
