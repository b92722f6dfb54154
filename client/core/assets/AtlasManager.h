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

/// The client's icons by name, and pictures from the network in images.
///
/// Knows no icon until Init() has been called and the atlases have arrived. Survives scene loads.
class AtlasManager : public VR::Singleton2<AtlasManager> {
public:
    using Atlas = engine::Asset<engine::ui::SpriteAtlas>;
    using Sprite = engine::Asset<engine::ui::Sprite>;
    using Picture = engine::Asset<engine::Texture>;
    using Image = engine::Ref<engine::ui::Image>;

    /// Of things; none until it's loaded.
    Atlas IconAtlas;
    /// Of people; none until it's loaded.
    Atlas HeadIconAtlas;
    std::set<std::string> HeadIconNameSet;
    // The icon of who has chosen none: the first of the table HeadIconConfig, and none without that table.
    Sprite DefaultHeadSprite;
    Picture DefaultHead;

    void Init();

    /// An unknown name is logged and gives a fallback icon.
    Sprite GetIconSprite(const std::string& name) const;
    /// An unknown name is logged and gives the default head.
    Sprite GetHeadIconSprite(const std::string& name) const;
    const Sprite& GetDefaultHeadIconSprite() const { return DefaultHeadSprite; }
    const Picture& GetDefaultHeadIconTexture() const { return DefaultHead; }
    /// The default head, whatever the name.
    const Picture& GetIconTexture(const std::string& /*name*/) const { return DefaultHead; }
    /// A copy of the icon's pixels, which is the caller's; none while there are no icons.
    Picture GetIconTexture1(const std::string& name) const;

    /// Only replaces a sprite: false, with a log line, for an image that shows none yet.
    bool SetIconSprite(Image image, const std::string& name);
    /// Shows the picture at an address as soon as it's there; after a failure the image stays as it is. What
    /// is asked for last counts, however long the others take.
    void SetWWWImage(Image image, const std::string& path);
    /// The same with a placeholder until then.
    void SetWWWHeadIcon(Image image, const std::string& path);

    // By catalog key. None, with a log line, when loading fails.
    static void LoadAtlas(const std::string& path, std::function<void(const Atlas&)> callback);
    static void LoadTexture(const std::string& path, std::function<void(const Picture&)> callback);

    void OnCreated() override { Owner().SurviveSceneLoads(); }

    BOOST_DESCRIBE_CLASS(AtlasManager, (VR::Singleton2<AtlasManager>), (), (), ())

private:
    void TakeHeadIcons(const Atlas& atlas);

    std::unordered_map<Image, engine::TaskHandle> m_downloads;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
