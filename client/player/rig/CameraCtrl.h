#pragma once

#include "client/player/rig/Teleport.h"

/// Tells scene scripts which pointer its object belongs to. InputSDKCreator adds it to the user's head and
/// hands.
class CameraCtrl : public engine::Component {
public:
    Teleport::GazeType gazeType = Teleport::GazeType::Reticle;

    BOOST_DESCRIBE_CLASS(CameraCtrl, (engine::Component), (gazeType), (), ())
};
