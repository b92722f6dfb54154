#pragma once

#include <functional>

#include "client/scene/registry/ApiService.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Reads a space's description and brings its components up to date: a new version of one brings its own
/// asset and scripts, but the component stays where the description has it, and keeps the values that its
/// scripts were given. Each is ready as soon as its own files are there, however long others take.
class SCSceneConfig : public std::enable_shared_from_this<SCSceneConfig> {
public:
    using OnComplete = std::function<void(const std::shared_ptr<SCSceneModel>& model)>;

    /// The last load has changed a component. That is certain once none is updating any more.
    bool IsConfigUpdate = false;

    /// Answers none for a text that can't be read. One load at a time: who begins another one hears nothing
    /// more of the first.
    void Load(const std::string& config, OnComplete onComplete);
    /// Empty when a value can't be written.
    static std::string Serialize(const SCSceneModel& scene);

private:
    void NotifyComplete(const std::shared_ptr<SCSceneModel>& model);
    void CheckComponents(const std::shared_ptr<SCSceneModel>& model);
    void Update(const SCSceneModel& model, const HttpComponentData& known);
    /// Components of one kind share their configuration and their catalog.
    using Kind = std::vector<std::shared_ptr<SCGeneralComponentModel>>;
    static engine::Task<> Update(std::shared_ptr<SCSceneConfig> self, uint32_t load, Kind components,
                                 HttpComponentInfo info);

    OnComplete onComplete;
    uint32_t m_load = 0;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
