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

const MediaPlayerManager::Classes& MediaPlayerManager::ProviderTypes() {
    static Classes& classes = *new Classes;
    for (const ProviderAssembly& assembly : std::exchange(AddedAssemblies(), {})) {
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
    if (std::exchange(_isInitialized, true)) return;
    for (const auto& [name, provider] : m_classes) {
        // If one provider throws an exception, the others are still created.
        engine::CatchAndLog(provider.fullName, [&, &name = name, &make = provider.make] {
            auto made = make();
            _providers.Set(name, std::move(made));
        });
    }
}

Protocol::IMediaPlayerProvider* MediaPlayerManager::GetProvider(const std::string& name) {
    InitializeProviders();
    for (const std::string& wish : {name, _defaultProvider, std::string(DefaultFallbackProvider)}) {
        if (const auto* provider = _providers.Find(wish)) return provider->get();
    }
    return _providers.Empty() ? nullptr : _providers.begin()->second.get();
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
