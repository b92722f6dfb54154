#pragma once

#include <string>

#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

struct SCComponentLocalStorageModel {
    std::string ComponentID;
    /// Base address of the component's files when their catalog was fetched.
    std::string VumUrl;
    /// Whether the component's asset has been downloaded since its catalog was fetched.
    bool IsDownloaded = false;
};

/// The components whose catalogs (the lists of their files) have been downloaded to this device. The list of
/// components is kept in a file, which is written after every change.
class SCComponentLocalStorage : public VR::Singleton<SCComponentLocalStorage> {
public:
    SCComponentLocalStorage();

    bool Contain(const std::string& componentID) const { return configMap.Has(componentID); }
    /// Returns the component's entry, or an empty one if there is none.
    SCComponentLocalStorageModel Query(const std::string& componentID) const;
    void Add(const SCComponentLocalStorageModel& model);
    void Update(const SCComponentLocalStorageModel& model) { Add(model); }
    void Remove(const std::string& componentID);
    /// Records that the component's asset has been downloaded to this device.
    void MarkDownloaded(const std::string& componentID);

private:
    void Read();
    void Save() const;

    engine::OrderedMap<std::string, SCComponentLocalStorageModel> configMap;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
