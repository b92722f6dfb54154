#pragma once

#include "client/player/rig/Teleport.h"

/// Says whose pointer the rig's head or hand stands for; scene scripts read it.
class CameraCtrl : public engine::Component {
public:
    Teleport::GazeType gazeType = Teleport::GazeType::Reticle;

    BOOST_DESCRIBE_CLASS(CameraCtrl, (engine::Component), (gazeType), (), ())
};
