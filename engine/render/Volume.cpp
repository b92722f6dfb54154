#include "engine/render/Volume.h"

#include <algorithm>
#include <vector>

namespace engine {

namespace {

std::vector<VolumeBase*>& Active() {
    static std::vector<VolumeBase*>& active = *new std::vector<VolumeBase*>;
    return active;
}

}  // namespace

void VolumeBase::OnJoin() { Active().push_back(this); }

void VolumeBase::OnLeave() {
    std::erase(Active(), this);
    Forget();
}

void VolumeBase::MixAll() {
    std::vector<VolumeBase*>& volumes = Active();
    // Priorities may change at any time; there are few, and equal ones keep their order.
    for (size_t i = 1; i < volumes.size(); ++i) {
        for (size_t k = i; k > 0 && volumes[k]->priority < volumes[k - 1]->priority; --k)
            std::swap(volumes[k], volumes[k - 1]);
    }
    for (const VolumeBase* volume : volumes) volume->Forget();
    for (const VolumeBase* volume : volumes) volume->Mix();
}

}  // namespace engine
