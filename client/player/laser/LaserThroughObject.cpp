#include "client/player/laser/LaserThroughObject.h"

#include <algorithm>

namespace Telvo::VR {

bool LaserThroughObject::isObjCanBeHittedThroughThis(const engine::SceneObject* object) const {
    return object && std::any_of(m_canBeHittedObjects.begin(), m_canBeHittedObjects.end(),
                                 [&](const auto& behind) { return behind.Get() == object; });
}

void LaserThroughObject::OnDestroyed() { LaserThroughObjectDictionary::RemoveFromDictionary(*this); }

engine::Maybe<LaserThroughObject> LaserThroughObjectDictionary::GetLaserThroughObject(
    engine::SceneObject* host) {
    if (!host) return nullptr;
    if (const auto known = mDict.find(host); known != mDict.end() && known->second.host)
        return known->second.component.Get();
    std::erase_if(mDict, [](const auto& entry) { return !entry.second.host; });
    const auto component = host->GetComponent<LaserThroughObject>();
    mDict[host] = {host, component.Get()};
    return component;
}

void LaserThroughObjectDictionary::RemoveFromDictionary(const LaserThroughObject& component) {
    const auto known = mDict.find(&component.Owner());
    if (known != mDict.end() && known->second.component.Get() == &component) mDict.erase(known);
}

}  // namespace Telvo::VR
