#include "client/player/laser/LaserThroughObject.h"

#include <algorithm>

namespace Telvo::VR {

bool LaserThroughObject::isObjCanBeHittedThroughThis(const engine::SceneObject* object) const {
    return object && std::any_of(m_canBeHittedObjects.begin(), m_canBeHittedObjects.end(),
                                 [&](const auto& behind) { return behind.Get() == object; });
}

void LaserThroughObject::OnDestroyed() { LaserThroughObjectDictionary::RemoveFromDictionary(*this); }

/// Returns the LaserThroughObject of an object, or null if it has none. Caches both answers.
engine::Maybe<LaserThroughObject> LaserThroughObjectDictionary::GetLaserThroughObject(
    engine::SceneObject* host) {
    if (!host) return nullptr;
    // If the entry's own `host` is null, the entry was for a destroyed object that had the same address.
    const auto known = m_entries.find(host);
    const bool isCached = known != m_entries.end() && known->second.host;
    if (isCached) return known->second.component.Get();

    // Remove the entries of destroyed objects.
    std::erase_if(m_entries, [](const auto& entry) { return !entry.second.host; });
    const auto component = host->GetComponent<LaserThroughObject>();
    m_entries[host] = {host, component.Get()};
    return component;
}

void LaserThroughObjectDictionary::RemoveFromDictionary(const LaserThroughObject& component) {
    const auto known = m_entries.find(&component.Owner());
    const bool isCached = known != m_entries.end() && known->second.component.Get() == &component;
    if (isCached) m_entries.erase(known);
}

}  // namespace Telvo::VR
