#pragma once

#include <unordered_map>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// Lists the objects that a laser may hit through this one. The client's own lasers ignore this list; other
/// code can use it.
class LaserThroughObject : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> m_canBeHittedObjects;

    bool isObjCanBeHittedThroughThis(const engine::SceneObject* object) const;

    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LaserThroughObject, (engine::Component), (m_canBeHittedObjects), (), ())
};

/// Finds the LaserThroughObject component of an object, and caches the result.
class LaserThroughObjectDictionary {
public:
    static engine::Maybe<LaserThroughObject> GetLaserThroughObject(engine::SceneObject* host);
    static void RemoveFromDictionary(const LaserThroughObject& component);

private:
    struct Entry {
        /// The object for which this entry was made. If null, it was destroyed, and another object may have
        /// its address now.
        engine::Ref<engine::SceneObject> host;
        engine::Ref<LaserThroughObject> component;
    };
    static inline std::unordered_map<const engine::SceneObject*, Entry> m_entries;
};

}  // namespace Telvo::VR
