#pragma once

#include <string>

#include "client/framework/Singleton.h"
#include "client/player/rig/Teleport.h"
#include "engine/base/Event.h"

namespace Telvo::APPFramework::InputSDK {

/// Shows the pointers and hands that the user works with, and hides all others.
///
/// The mode determines which pointers and hands the user works with. They are shown while their device is
/// present. While the manager is disabled, it only stores the mode and the devices that are present.
class InputManager : public VR::Singleton2<InputManager> {
public:
    using GazeType = Teleport::GazeType;

    enum class Mode : int32_t { Reticle, ReticleCountDown, Hand, HandGesture, Mouse, Touch };
    BOOST_DESCRIBE_NESTED_ENUM(Mode, Reticle, ReticleCountDown, Hand, HandGesture, Mouse, Touch)

    /// Raised when a hand's controller has been connected or disconnected. Passes the controller's name and
    /// the hand.
    engine::Event<std::string, GazeType> OnHandDetected, OnHandLost;
    /// Raised after the mode has changed, with the new mode.
    engine::Event<Mode> OnModeChange;

    Mode CurMode() const { return curMode; }
    /// Hides the pointers of the current mode, and shows those of the new one.
    void SetCurMode(Mode value);

    void HandDetected(const std::string& name, GazeType type);
    void HandLost(const std::string& name, GazeType type);

    // --- The pointer types that are present. `type` can combine several

    void Add(GazeType type) { m_presentTypes = m_presentTypes | type; }
    /// Marks the pointer types in `type` as no longer present. Returns false if none of them was present.
    bool Remove(GazeType type);
    bool Check(GazeType type) const { return HasAny(m_presentTypes, type); }
    /// Returns whether the user works with this pointer type in the current mode. Always returns false for
    /// Mouse, for Touch and for combined types.
    bool TypeActive(GazeType type) const;

    // --- Showing and hiding. Both functions return false if there is nothing to show or hide

    bool ShowHand(GazeType type, bool show);
    /// Shows the head's pointer of this type and hides the head's other pointers. GazeType::None hides all of
    /// them.
    bool SetHeadGazeType(GazeType type);

    void OnCreated() override;
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(InputManager, (VR::Singleton2<InputManager>), (), (), (curMode))

private:
    void OnModeEnter(Mode mode);
    void OnModeExit(Mode mode);
    void ShowSource(GazeType type, bool show);

    /// The pointer types that are present. Head, mouse and touch are present from the start; hands are added
    /// when their controllers are connected.
    GazeType m_presentTypes =
        GazeType::Reticle | GazeType::ReticleCountDown | GazeType::Mouse | GazeType::Touch;
    Mode curMode = Mode::Reticle;
};

}  // namespace Telvo::APPFramework::InputSDK
