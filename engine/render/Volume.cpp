#include "engine/render/Volume.h"

#include <algorithm>
#include <vector>

namespace engine {

namespace {

std::vector<VolumeBase*>& ActiveVolumes() {
    static std::vector<VolumeBase*>& active = *new std::vector<VolumeBase*>;
    return active;
}

}  // namespace

void VolumeBase::OnJoin() { ActiveVolumes().push_back(this); }

void VolumeBase::OnLeave() {
    std::erase(ActiveVolumes(), this);
    // If this was the last volume of its type, its settings would stay in effect: CombineSettings() only
    // changes the settings of types with an active volume.
    ResetCombinedSettings();
}

void VolumeBase::CombineSettings() {
    std::vector<VolumeBase*>& volumes = ActiveVolumes();
    // Sort here, since priorities may change at any time. Insertion sort is quick enough for a few volumes,
    // and keeps the order of equal ones.
    for (size_t i = 1; i < volumes.size(); ++i) {
        for (size_t k = i; k > 0 && volumes[k]->priority < volumes[k - 1]->priority; --k)
            std::swap(volumes[k], volumes[k - 1]);
    }

    // Volumes with a higher priority come later, and replace the values of those before them.
    for (const VolumeBase* volume : volumes) volume->ResetCombinedSettings();
    for (const VolumeBase* volume : volumes) volume->ApplyOverrides();
}

}  // namespace engine
