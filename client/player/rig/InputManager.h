#pragma once

#include <string>

#include "client/framework/Singleton.h"
#include "client/player/rig/Teleport.h"
#include "engine/base/Event.h"

namespace Telvo::APPFramework::InputSDK {

/// Knows whose pointers are present and which of them the user works with, and shows just those.
///
/// The mode says what the user works with. Its pointers and hands appear when they are present, and go when
/// the mode or the device does. While the manager is disabled it only keeps what it is told.
class InputManager : public VR::Singleton2<InputManager> {
public:
    using GazeType = Teleport::GazeType;

    enum class Mode : int32_t { Reticle, ReticleCountDown, Hand, HandGesture, Mouse, Touch };
    BOOST_DESCRIBE_NESTED_ENUM(Mode, Reticle, ReticleCountDown, Hand, HandGesture, Mouse, Touch)

    /// A controller came or went, by its name.
    engine::Event<std::string, GazeType> OnHandDetected, OnHandLost;
    /// With the mode that was just entered.
    engine::Event<Mode> OnModeChange;

    Mode CurMode() const { return curMode; }
    void SetCurMode(Mode value);

    void HandDetected(const std::string& name, GazeType type);
    void HandLost(const std::string& name, GazeType type);

    // --- Whose pointers are present; `type` may be a set

    void Add(GazeType type) { curGazeType = curGazeType | type; }
    /// False when none of them was present.
    bool Remove(GazeType type);
    bool Check(GazeType type) const { return Shares(curGazeType, type); }
    /// Whether the present mode is that one pointer's. Mouse and Touch never are.
    bool TypeActive(GazeType type) const;

    // --- What is seen of them. False when there is nothing to show or hide.

    bool ShowHand(GazeType type, bool show);
    /// Shows the head's pointer of that source alone; None hides all.
    bool SetHeadGazeType(GazeType type);

    void OnCreated() override;
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(InputManager, (VR::Singleton2<InputManager>), (), (), (curMode))

private:
    void OnModeEnter(Mode mode);
    void OnModeExit(Mode mode);
    /// Of one source that came or went in the present mode.
    void ShowSource(GazeType type, bool show);

    /// Head, mouse and fingers count as always present.
    GazeType curGazeType = GazeType::Reticle | GazeType::ReticleCountDown | GazeType::Mouse | GazeType::Touch;
    Mode curMode = Mode::Reticle;
};

}  // namespace Telvo::APPFramework::InputSDK
