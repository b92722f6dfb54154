#pragma once

#include <functional>
#include <memory>

#include "client/media/IMediaPlayerManager.h"
#include "engine/base/OrderedMap.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

/// A subclass of IMediaPlayerProvider: its names, and a function that creates an instance.
struct ProviderClass {
    std::string name, fullName;
    std::function<std::unique_ptr<Protocol::IMediaPlayerProvider>()> make;

    template <typename Provider>
    static ProviderClass Of() {
        return {Provider::Provider().Name, engine::TypeName<Provider>(),
                [] { return std::make_unique<Provider>(); }};
    }
};

/// The media player providers of a code module, in the order in which the module lists them.
struct ProviderAssembly {
    std::string name;
    std::vector<ProviderClass> providers;

    template <typename... Providers>
    static ProviderAssembly Of(std::string name) {
        return {std::move(name), {ProviderClass::Of<Providers>()...}};
    }
};

class MediaPlayerManager : public Protocol::IMediaPlayerManager {
public:
    using Classes = engine::OrderedMap<std::string, ProviderClass>;

    /// Creates a manager for the given provider classes, by default all registered ones. `classes` must
    /// outlive the manager.
    explicit MediaPlayerManager(const Classes& classes = ProviderTypes()) : m_classes(classes) {}

    /// Registers a module's providers, the factories of media players, for all managers that are created
    /// later. If several providers have the same name, only the first one is used.
    static void AddAssembly(ProviderAssembly assembly);

    engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go, PlayerType type) override;
    void SetDefaultProvider(const std::string& name) override { _defaultProvider = name; }
    engine::Maybe<MediaPlayer> CreateMediaPlayer(engine::SceneObject& go,
                                                 const std::string& preferredProvider) override;

private:
    static constexpr const char* DefaultFallbackProvider = "Cinevo";
    static const Classes& ProviderTypes();

    void InitializeProviders();
    Protocol::IMediaPlayerProvider* GetProvider(const std::string& name);

    const Classes& m_classes;
    engine::OrderedMap<std::string, std::unique_ptr<Protocol::IMediaPlayerProvider>> _providers;
    bool _isInitialized = false;
    std::string _defaultProvider;
};

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
