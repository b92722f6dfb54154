#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/Delegate.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Task.h"

namespace engine {

class AssetJob;
class AssetLoader;
class Catalog;

enum class LoadStatus { Running, Succeeded, Failed };

/// A request to a catalog, running or completed.
///
///     const auto load = Catalog::OfSpace().LoadAsset<Template>("mobile/UI/Tips.prefab");
///     co_await load;                                             // in a task, or
///     load->Then({this, [](auto& load) { ... }});                // while this component lives, or
///     load->Wait();                                              // blocking
///     if (load->Result()) Instantiate(load->Result()->Root());
///
/// A request continues even if the caller doesn't keep this object. It completes exactly once, whether it
/// succeeds or fails, and never in the frame in which it was made. Main thread only.
class LoadRequest : public WaitStep, public std::enable_shared_from_this<LoadRequest> {
public:
    ~LoadRequest() override;

    /// Returns the status. It can be final before the handlers have been called, for example after Wait(), or
    /// if no catalog has the key.
    LoadStatus Status() const { return m_status; }
    bool Done() const { return m_status != LoadStatus::Running; }
    /// Returns why the request has failed, or an empty string if it hasn't.
    const std::string& Error() const { return m_error; }
    /// If a download has failed, returns the HTTP status, or 0 if no response came. Otherwise returns
    /// `std::nullopt`.
    std::optional<int64_t> NetworkStatus() const { return m_networkStatus; }
    /// Returns the progress of the downloads, from 0 to 1.
    float Progress() const;

    /// Blocks until the work is done, without running frames. Handlers are still called in a later frame.
    void Wait();
    /// Calls `handler` when the request completes. If it already has, calls `handler` in the next frame.
    void Then(Delegate<void(LoadRequest&)> handler);
    /// Returns false once the request has completed.
    bool KeepWaiting() override { return !m_completed; }
    bool IsOver() const override { return m_completed; }

protected:
    friend class AssetLoader;
    friend class Catalog;
    friend class Resources;

    /// Called with the loaded asset. Derived classes make their result from it. If this function throws, the
    /// request fails. Otherwise the request succeeds, unless this function has ended it with End().
    virtual void UseAsset(std::any& /*asset*/) {}
    void End(LoadStatus status, std::string error = {});

    /// The catalog and the catalog file in which {"asset": key} fields of the loaded data are looked up
    /// first; see CatalogScope.
    Catalog* m_catalog = nullptr;
    std::string m_catalogPath;

    /// The assets to make, in this order: dependencies first, the requested asset last.
    std::vector<std::shared_ptr<AssetJob>> m_jobs;

private:
    void MakeAssets(const std::function<bool()>& isTimeUp);
    void MakeNextAsset();
    void Complete();

    LoadStatus m_status = LoadStatus::Running;
    std::string m_error;
    std::optional<int64_t> m_networkStatus;
    /// Whether the request fails if a dependency can't be loaded. If false, that's only logged.
    bool m_needsAll = false;
    /// Index in `m_jobs` of the next asset to make.
    size_t m_nextJob = 0;
    std::vector<Delegate<void(LoadRequest&)>> m_handlers;
    /// The frame in which the request was made, or in which Then() was last called after its completion. The
    /// handlers aren't called before the next frame.
    uint64_t m_startFrame = 0;
    bool m_completed = false;
    bool m_isMakingAssets = false;
};

template <typename T>
class LoadRequestOf : public LoadRequest {
public:
    /// Returns the result, which is null until the request has succeeded.
    const T& Result() const { return m_result; }
    /// Drops this object's reference to the result. If you still need the result, copy it first.
    void Release() { m_result = T(); }

    void Then(Delegate<void(LoadRequestOf&)> handler) {
        LoadRequest::Then([handler = std::move(handler)](LoadRequest& self) {
            handler(static_cast<LoadRequestOf&>(self));
        });
    }

protected:
    friend class Catalog;
    T m_result{};
};

template <typename T>
class AssetLoad final : public LoadRequestOf<Asset<T>> {
    void UseAsset(std::any& asset) override { this->m_result = std::any_cast<Asset<T>>(asset); }
};

/// Loads a template and creates an object from it, which is the result. If the object is active, its
/// components have already received their first callbacks, such as OnCreated().
class InstanceLoad final : public LoadRequestOf<Ref<SceneObject>> {
    friend class Catalog;
    void UseAsset(std::any& asset) override;

    Ref<SceneObject> m_parent;
};

class SceneLoad final : public LoadRequest {
public:
    /// Opens a scene that was loaded with `activate` set to false, and returns when it's open. Does nothing
    /// before the request has succeeded.
    void Activate();

private:
    friend class Catalog;
    void UseAsset(std::any& asset) override;

    std::string m_name;
    SceneMode m_mode = SceneMode::Single;
    bool m_activate = true;
    /// The template from which Activate() creates the scene. Made while loading, so that Activate() takes
    /// less time.
    std::unique_ptr<Template> m_content;
};

/// The result of Catalog::Preload(). The preloaded assets stay loaded while this object exists.
class PreloadedAssets final : public LoadRequest {
public:
    std::vector<Asset<Template>> Models() const;

private:
    friend class Catalog;
    void UseAsset(std::any& asset) override;

    std::vector<std::shared_ptr<AssetJob>> m_keptJobs;
};

}  // namespace engine
