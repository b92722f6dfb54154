#pragma once

#include "engine/scene/SceneObject.h"

/// Fills the pictures of the scene "Gallery" that aren't part of it: every image on a child shows the icon
/// that the child is named after, and `download` a picture from the local server, where there is one.
class GalleryIcons : public engine::Component {
public:
    engine::Ref<engine::SceneObject> download;

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(GalleryIcons, (engine::Component), (download), (), ())

private:
    engine::Task<> ShowIcons();
    engine::Task<> ShowDownload();
};
