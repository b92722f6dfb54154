#pragma once

#include <functional>
#include <set>
#include <string>
#include <unordered_map>

#include "client/framework/Singleton.h"
#include "engine/ui/SpriteAtlas.h"

namespace engine::ui {
class Image;
}

namespace Telvo::Zuzi::QEL::MetaCore {

/// Provides the client's icons by name, and shows downloaded pictures in images.
///
/// There are no icons until Init() has been called and the atlases have been loaded. Survives scene loads.
class AtlasManager : public VR::Singleton2<AtlasManager> {
public:
    using Atlas = engine::Asset<engine::ui::SpriteAtlas>;
    using Sprite = engine::Asset<engine::ui::Sprite>;
    using Picture = engine::Asset<engine::Texture>;
    using Image = engine::Ref<engine::ui::Image>;

    /// Icons of items and controls. Null until loaded.
    Atlas IconAtlas;
    /// Head icons, from which users choose their portrait. Null until loaded.
    Atlas HeadIconAtlas;
    std::set<std::string> HeadIconNameSet;
    // Head icon of users who haven't chosen one, as a sprite and as a texture. It's the first one in the
    // table HeadIconConfig; null without that table.
    Sprite DefaultHeadSprite;
    Picture DefaultHead;

    void Init();

    /// Returns the icon. If the name is unknown, logs an error and returns a fallback icon.
    Sprite GetIconSprite(const std::string& name) const;
    /// Returns the head icon. If the name is unknown, logs an error and returns the default one.
    Sprite GetHeadIconSprite(const std::string& name) const;
    const Sprite& GetDefaultHeadIconSprite() const { return DefaultHeadSprite; }
    const Picture& GetDefaultHeadIconTexture() const { return DefaultHead; }
    /// Always returns the default head icon, whatever the name is.
    const Picture& GetIconTexture(const std::string& /*name*/) const { return DefaultHead; }
    /// Returns a copy of the icon as a new texture that belongs to the caller. Returns null until the icons
    /// are loaded.
    Picture GetIconTexture1(const std::string& name) const;

    /// Replaces the image's sprite with the icon. Returns false and logs an error if the icons aren't loaded
    /// yet, or if the image has no sprite yet.
    bool SetIconSprite(Image image, const std::string& name);
    /// Downloads a picture and shows it in the image. If the download fails, the image keeps its sprite; if
    /// the file isn't a picture, the image loses its sprite. A new call for the same image cancels the
    /// earlier download.
    void SetWWWImage(Image image, const std::string& path);
    /// Does the same as SetWWWImage(), and shows a placeholder until the picture has arrived.
    void SetWWWHeadIcon(Image image, const std::string& path);

    // The next two functions load a shipped asset by its catalog key. If that fails, they log an error and
    // pass null.
    static void LoadAtlas(const std::string& path, std::function<void(const Atlas&)> callback);
    static void LoadTexture(const std::string& path, std::function<void(const Picture&)> callback);

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(AtlasManager, (VR::Singleton2<AtlasManager>), (), (), ())

private:
    void SetHeadIconAtlas(const Atlas& atlas);
    void CancelDownload(Image image);

    /// The running downloads, by the image that will show the picture.
    std::unordered_map<Image, engine::TaskHandle> m_downloads;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
