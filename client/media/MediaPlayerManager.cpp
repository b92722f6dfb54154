#include "client/media/MediaPlayerManager.h"

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

namespace {

/// Returns the modules that AddAssembly() has added, but whose providers ProviderTypes() hasn't registered
/// yet.
std::vector<ProviderAssembly>& AddedAssemblies() {
    // Created on first use and never destroyed, so that it exists whenever a module needs it.
    static std::vector<ProviderAssembly>& assemblies = *new std::vector<ProviderAssembly>;
    return assemblies;
}

}  // namespace

void MediaPlayerManager::AddAssembly(ProviderAssembly assembly) {
    AddedAssemblies().push_back(std::move(assembly));
}

/// Returns the classes of all providers. First, registers the providers of the modules that AddAssembly() has
/// added since the last call.
const MediaPlayerManager::Classes& MediaPlayerManager::ProviderTypes() {
    // Never destroyed, since managers keep a reference to it.
    static Classes& classes = *new Classes;
    const std::vector<ProviderAssembly> added = std::exchange(AddedAssemblies(), {});
    // In these log lines, "test provider" means any provider.
    for (const ProviderAssembly& assembly : added) {
        engine::LogInfo("{0}", assembly.name);
        for (const ProviderClass& provider : assembly.providers) {
            if (classes.Has(provider.name)) {
                engine::LogInfo("Test provider ({0}) is already loaded, bypass {1}", provider.name,
                                provider.fullName);
                continue;
            }
            engine::LogInfo("Test provider ({0}, {1}) is loaded, type is {2}", provider.name, provider.name,
                            provider.fullName);
            classes.Set(provider.name, provider);
        }
    }
    return classes;
}

/// Creates the providers, the factories of media players. Does nothing from the second call on.
void MediaPlayerManager::InitializeProviders() {
    if (_isInitialized) return;
    _isInitialized = true;

    for (const auto& entry : m_classes) {
        const std::string& name = entry.first;
        const ProviderClass& providerClass = entry.second;
        // If one provider throws an exception, the others are still created.
        engine::CatchAndLog(providerClass.fullName, [&] {
            std::unique_ptr<Protocol::IMediaPlayerProvider> provider = providerClass.make();
            _providers.Set(name, std::move(provider));
        });
    }
}

/// Returns the provider, a factory of media players, with that name. If there is none, returns the default
/// that SetDefaultProvider() has set, or else the built-in one. Returns null only if there are no providers.
Protocol::IMediaPlayerProvider* MediaPlayerManager::GetProvider(const std::string& name) {
    InitializeProviders();
    for (const std::string& candidate : {name, _defaultProvider, std::string(DefaultFallbackProvider)}) {
        if (const auto* provider = _providers.Find(candidate)) return provider->get();
    }

    if (_providers.Empty()) return nullptr;
    // Neither default exists. Any other provider is better than none.
    return _providers.begin()->second.get();
}

engine::Maybe<MediaPlayer> MediaPlayerManager::CreateMediaPlayer(engine::SceneObject& go, PlayerType type) {
    switch (type) {
        case PlayerType::PLAYER_CINEVO:
            return CreateMediaPlayer(go, "Cinevo");
        case PlayerType::PLAYER_X:
            return CreateMediaPlayer(go, "Vidmo");
        case PlayerType::PLAYER_X_AUDIO:
            return CreateMediaPlayer(go, "Vidmo_Audio");
    }
    // Any other number selects the default provider, since no provider has an empty name.
    return CreateMediaPlayer(go, "");
}

engine::Maybe<MediaPlayer> MediaPlayerManager::CreateMediaPlayer(engine::SceneObject& go,
                                                                 const std::string& preferredProvider) {
    Protocol::IMediaPlayerProvider* provider = GetProvider(preferredProvider);
    if (!provider) {
        engine::LogError("There is no provider of media players");
        return nullptr;
    }
    return provider->CreateMediaPlayer(go);
}

}  // namespace Telvo::Zuzi::QEL::MediaPlayer
