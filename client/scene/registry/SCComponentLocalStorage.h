#pragma once

#include <string>

#include "client/framework/Singleton.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

struct SCComponentLocalStorageModel {
    std::string ComponentID;
    /// With which the component's catalog was made.
    std::string VumUrl;
    /// Its asset was loaded once since then.
    bool IsDownloaded = false;
};

/// Which components this device has. Keeps them in a file, which is written after every change.
class SCComponentLocalStorage : public VR::Singleton<SCComponentLocalStorage> {
public:
    SCComponentLocalStorage();

    bool Contain(const std::string& componentID) const { return configMap.Has(componentID); }
    /// Empty for one that isn't there.
    SCComponentLocalStorageModel Query(const std::string& componentID) const;
    void Add(const SCComponentLocalStorageModel& model);
    void Update(const SCComponentLocalStorageModel& model) { Add(model); }
    void Remove(const std::string& componentID);
    /// Its asset is there now.
    void MarkDownloaded(const std::string& componentID);

private:
    void Read();
    void Save() const;

    engine::OrderedMap<std::string, SCComponentLocalStorageModel> configMap;
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
