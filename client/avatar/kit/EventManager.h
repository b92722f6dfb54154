#pragma once

#include <any>
#include <map>
#include <typeindex>

#include "client/avatar/kit/Singletons.h"
#include "engine/base/Event.h"

namespace LOM::Ivra {

/// Events by the object that they concern and the type of what they bring.
class EventManager : public InnerClassSingleton<EventManager> {
public:
    using SceneObject = engine::SceneObject;
    /// The sender, and what happened.
    template <typename T>
    using Handler = engine::Delegate<void(SceneObject*, const T&)>;

    template <typename T>
    void AddEvent(SceneObject& owner, Handler<T> eh) {
        Owner& entry = m_dic[&owner];
        // Another object may have the place of one that is gone.
        if (entry.object != &owner) entry = {&owner, {}};
        std::any& list = entry.events[typeid(T)];
        if (!list.has_value()) list = List<T>();
        *std::any_cast<List<T>>(&list) += std::move(eh);
    }
    template <typename T>
    void RemoveEvent(SceneObject& owner, const Handler<T>& eh) {
        if (List<T>* list = Find<T>(owner)) *list -= eh;
    }
    template <typename T>
    void TriggerEvent(SceneObject& owner, SceneObject* sender, const T& t) {
        if (List<T>* list = Find<T>(owner)) list->Raise(sender, t);
    }

private:
    friend InnerClassSingleton;
    EventManager() = default;

    template <typename T>
    using List = engine::Event<SceneObject*, const T&>;
    struct Owner {
        engine::Ref<SceneObject> object;
        std::map<std::type_index, std::any> events;
    };

    template <typename T>
    List<T>* Find(SceneObject& owner) {
        const auto entry = m_dic.find(&owner);
        if (entry == m_dic.end() || entry->second.object != &owner) return nullptr;
        const auto list = entry->second.events.find(typeid(T));
        return list == entry->second.events.end() ? nullptr : std::any_cast<List<T>>(&list->second);
    }

    std::map<const SceneObject*, Owner> m_dic;
};

/// Events by the type of what they bring alone.
class OrbixEventManager : public InnerClassSingleton<OrbixEventManager> {
public:
    template <typename T>
    using OrbixEventArgs = engine::Event<const T&>;
    template <typename T>
    using Listener = typename OrbixEventArgs<T>::Handler;

    template <typename T>
    void AddEvent(Listener<T> uEvent) {
        std::any& list = m_OrbixEventDic[typeid(T)];
        if (!list.has_value()) list = OrbixEventArgs<T>();
        *std::any_cast<OrbixEventArgs<T>>(&list) += std::move(uEvent);
    }
    template <typename T>
    void RemoveEvent(const Listener<T>& uEvent) {
        if (const auto list = m_OrbixEventDic.find(typeid(T)); list != m_OrbixEventDic.end())
            *std::any_cast<OrbixEventArgs<T>>(&list->second) -= uEvent;
    }
    template <typename T>
    void TriggerEvent(const T& t) {
        if (const auto list = m_OrbixEventDic.find(typeid(T)); list != m_OrbixEventDic.end())
            std::any_cast<OrbixEventArgs<T>>(&list->second)->Raise(t);
    }

private:
    friend InnerClassSingleton;
    OrbixEventManager() = default;

    std::map<std::type_index, std::any> m_OrbixEventDic;
};

}  // namespace LOM::Ivra
