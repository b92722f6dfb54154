#pragma once

#include <unordered_map>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace Telvo::VR {

/// Names the objects that a laser may meet through this one.
class LaserThroughObject : public engine::Component {
public:
    std::vector<engine::Ref<engine::SceneObject>> m_canBeHittedObjects;

    bool isObjCanBeHittedThroughThis(const engine::SceneObject* object) const;

    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(LaserThroughObject, (engine::Component), (m_canBeHittedObjects), (), ())
};

/// Finds an object's LaserThroughObject, looking only once.
class LaserThroughObjectDictionary {
public:
    static engine::Maybe<LaserThroughObject> GetLaserThroughObject(engine::SceneObject* host);
    static void RemoveFromDictionary(const LaserThroughObject& component);

private:
    struct Entry {
        /// Another object may have got the place of one that is gone.
        engine::Ref<engine::SceneObject> host;
        engine::Ref<LaserThroughObject> component;
    };
    static inline std::unordered_map<const engine::SceneObject*, Entry> mDict;
};

}  // namespace Telvo::VR
