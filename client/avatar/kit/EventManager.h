#pragma once

#include <any>
#include <map>
#include <typeindex>

#include "client/avatar/kit/Singletons.h"
#include "engine/base/Event.h"

namespace LOM::Ivra {

/// Dispatches an event to the handlers that were added for the event's object and its type of data.
class EventManager : public InnerClassSingleton<EventManager> {
public:
    using SceneObject = engine::SceneObject;
    /// A handler gets the sender and the data of an event.
    template <typename T>
    using Handler = engine::Delegate<void(SceneObject*, const T&)>;

    template <typename T>
    void AddEvent(SceneObject& owner, Handler<T> handler) {
        Entry& entry = m_dic[&owner];
        // Start a new entry if the old one belongs to a destroyed object that had the same address.
        if (entry.object != &owner) entry = {&owner, {}};

        std::any& list = entry.events[typeid(T)];
        if (!list.has_value()) list = List<T>();
        *std::any_cast<List<T>>(&list) += std::move(handler);
    }
    template <typename T>
    void RemoveEvent(SceneObject& owner, const Handler<T>& handler) {
        if (List<T>* list = Find<T>(owner)) *list -= handler;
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
    struct Entry {
        engine::Ref<SceneObject> object;
        std::map<std::type_index, std::any> events;
    };

    /// Returns the handlers for events of `owner` with data of the type `T`, or null if none were added.
    template <typename T>
    List<T>* Find(SceneObject& owner) {
        const auto entry = m_dic.find(&owner);
        if (entry == m_dic.end()) return nullptr;
        // The entry may belong to a destroyed object that had the same address. Then its `object` is null.
        if (entry->second.object != &owner) return nullptr;

        const auto list = entry->second.events.find(typeid(T));
        return list == entry->second.events.end() ? nullptr : std::any_cast<List<T>>(&list->second);
    }

    std::map<const SceneObject*, Entry> m_dic;
};

/// Dispatches an event to all handlers that were added for its type of data. Unlike in EventManager, events
/// don't belong to an object.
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
