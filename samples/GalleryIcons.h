#pragma once

#include "engine/scene/SceneObject.h"

/// Loads the pictures that the scene "Gallery" doesn't contain. Each image below this object shows the icon
/// that it's named after. If the settings name a local server, `download` shows a picture from there.
class GalleryIcons : public engine::Component {
public:
    engine::Ref<engine::SceneObject> download;

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(GalleryIcons, (engine::Component), (download), (), ())

private:
    engine::Task<> ShowIcons();
    engine::Task<> ShowDownload();
};
