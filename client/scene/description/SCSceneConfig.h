#pragma once

#include <functional>

#include "client/scene/registry/ApiService.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Reads the description of a space, and updates the space's components to their newest versions.
///
/// An update replaces a component's asset and scripts. It keeps the component's transform and the values of
/// the scripts' parameters. Each component is ready as soon as its own files are there, even if others take
/// longer.
class SCSceneConfig : public std::enable_shared_from_this<SCSceneConfig> {
public:
    using OnComplete = std::function<void(const std::shared_ptr<SCSceneModel>& model)>;

    /// Whether the last Load() has updated a component to a newer version. Can still become true as long as a
    /// component's `IsUpdating` is true.
    bool IsConfigUpdate = false;

    /// Reads a description and passes the model to `onComplete`, or null if the text can't be read. A new
    /// load cancels the previous one, whose `onComplete` is then not called.
    void Load(const std::string& config, OnComplete onComplete);
    /// Returns the description as a text. An empty text means that a value can't be written, not that the
    /// scene is empty.
    static std::string Serialize(const SCSceneModel& scene);

private:
    void NotifyComplete(const std::shared_ptr<SCSceneModel>& model);
    void UpdateFromRegistry(const std::shared_ptr<SCSceneModel>& model);
    void StartUpdates(const SCSceneModel& model, const HttpComponentData& registry);
    /// All components with the same id. They share their configuration and their catalog, which lists their
    /// files.
    using Group = std::vector<std::shared_ptr<SCGeneralComponentModel>>;
    static engine::Task<> UpdateGroup(std::shared_ptr<SCSceneConfig> self, uint32_t load, Group components,
                                      HttpComponentInfo info);

    OnComplete onComplete;
    /// The number of the current load. Results of loads with an earlier number are ignored.
    uint32_t m_currentLoad = 0;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
