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

/// Something that a catalog was asked for.
///
///     const auto load = Catalog::Shared().LoadAsset<Template>("mobile/UI/Tips.prefab");
///     co_await load;                                             // in a task, or
///     load->Then({this, [](auto& load) { ... }});                // while this component lives, or
///     load->Wait();                                              // blocking
///     if (load->Result()) Instantiate(load->Result()->Root());
///
/// Runs on when nobody holds it, and completes exactly once: on the main thread, in a later frame than the
/// request's, also after a failure. Main thread only.
class Loading : public WaitStep, public std::enable_shared_from_this<Loading> {
public:
    ~Loading() override;

    /// May be final before the completion: after Wait(), and at once when there was nothing to do.
    LoadStatus Status() const { return m_status; }
    bool Done() const { return m_status != LoadStatus::Running; }
    /// Empty unless it failed.
    const std::string& Error() const { return m_error; }
    /// When the line or a server is why: the status of the answer, 0 without one.
    std::optional<int64_t> NetworkStatus() const { return m_networkStatus; }
    /// 0 to 1.
    float Progress() const;

    /// Blocks until the work is done, without needing frames. The completion still comes with a later one.
    void Wait();
    /// Called at the completion; after it, in the next frame.
    void Then(Delegate<void(Loading&)> handler);
    /// False from the completion on.
    bool KeepWaiting() override { return !m_completed; }
    bool Over() const override { return m_completed; }

protected:
    friend class AssetLoader;
    friend class Catalog;
    friend class Resources;

    /// Gets what was loaded. May end the load by itself; throws for an asset that can't be used.
    virtual void Finish(std::any& /*asset*/) {}
    void End(LoadStatus status, std::string error = {});

    /// Where fields of scene data look first.
    Catalog* m_catalog = nullptr;
    std::string m_file;

    /// What is needed in the order in which it is made: dependencies first, the thing itself last.
    std::vector<std::shared_ptr<AssetJob>> m_jobs;

private:
    /// Works until `enough` says so or nothing is ready; without it until the end.
    void Advance(const std::function<bool()>& enough);
    void Complete();

    LoadStatus m_status = LoadStatus::Running;
    std::string m_error;
    std::optional<int64_t> m_networkStatus;
    /// A missing dependency fails it; else it's only reported.
    bool m_needsAll = false;
    size_t m_next = 0;
    std::vector<Delegate<void(Loading&)>> m_handlers;
    uint64_t m_frame = 0;
    bool m_completed = false, m_advancing = false;
};

template <typename T>
class LoadingOf : public Loading {
public:
    /// None until it has succeeded.
    const T& Result() const { return m_result; }
    /// Lets go of the result. Who needs it longer keeps a copy of the handle in it.
    void Release() { m_result = T(); }

    void Then(Delegate<void(LoadingOf&)> handler) {
        Loading::Then(
            [handler = std::move(handler)](Loading& self) { handler(static_cast<LoadingOf&>(self)); });
    }

protected:
    friend class Catalog;
    T m_result{};
};

template <typename T>
class AssetLoad final : public LoadingOf<Asset<T>> {
    void Finish(std::any& asset) override { this->m_result = std::any_cast<Asset<T>>(asset); }
};

/// The result is the new object; its callbacks have run.
class InstanceLoad final : public LoadingOf<Ref<SceneObject>> {
    friend class Catalog;
    void Finish(std::any& asset) override;

    Ref<SceneObject> m_parent;
};

class SceneLoad final : public Loading {
public:
    /// Opens a scene that was loaded without activation, inside the call.
    void Activate();

private:
    friend class Catalog;
    void Finish(std::any& asset) override;

    std::string m_name;
    SceneMode m_mode = SceneMode::Single;
    bool m_activate = true;
    /// Built ahead: opening it is left for the frame that wants it.
    std::unique_ptr<Template> m_content;
};

/// Keeps what was prepared for as long as somebody holds this.
class Preparation final : public Loading {
public:
    std::vector<Asset<Template>> Models() const;

private:
    friend class Catalog;
    void Finish(std::any& asset) override;

    std::vector<std::shared_ptr<AssetJob>> m_kept;
};

}  // namespace engine
