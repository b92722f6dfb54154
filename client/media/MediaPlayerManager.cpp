#include "client/media/MediaPlayerManager.h"

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::MediaPlayer {

namespace {

/// Returns the modules that AddAssembly() has added, but whose providers ProviderTypes() hasn't registered
/// yet.
std::vector<ProviderAssembly>& AddedAssemblies() {
    static std::vector<ProviderAssembly>& assemblies = *new std::vector<ProviderAssembly>;
    return assemblies;
}

}  // namespace

void MediaPlayerManager::AddAssembly(ProviderAssembly assembly) {
    AddedAssemblies().push_back(std::move(assembly));
}

/// Returns all registered provider classes. Before that, registers those of the modules that AddAssembly()
/// has added since the last call.
const MediaPlayerManager::Classes& MediaPlayerManager::ProviderTypes() {
    static Classes& classes = *new Classes;
    const std::vector<ProviderAssembly> added = std::exchange(AddedAssemblies(), {});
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

Protocol::IMediaPlayerProvider* MediaPlayerManager::GetProvider(const std::string& name) {
    InitializeProviders();
    for (const std::string& candidate : {name, _defaultProvider, std::string(DefaultFallbackProvider)}) {
        if (const auto* provider = _providers.Find(candidate)) return provider->get();
    }

    // Not even the default providers exist. Any other player is better than none.
    if (_providers.Empty()) return nullptr;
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
    // No provider has an empty name, so this selects the default provider.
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
