#pragma once

#include "client/player/teleport/Assembly.h"
#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportPoint.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

/// Fixture with a floor to land on, and a right hand above it that points forward.
class MoveTest : public RigTest {
protected:
    /// Places on the touchpad.
    static constexpr engine::Vector2 Front{0, 1}, Back{0, -1}, LeftSide{-1, 0}, RightSide{1, 0};

    MoveTest() {
        RegisterTeleportTypes();
        Input::Get().SetControllers({"Orb Left", "Orb Right"});
        Input::Get().SetPose(TrackedNode::Head, {{{0.2f, 1.6f, 0}, {}}});
        PointRightHand({});
        InputManager::Instance()->SetCurMode(InputManager::Mode::Hand);
        floor = &AddTarget<TeleportArea>("Floor", {0, -0.5f, 0}, {40, 1, 40});
    }
    ~MoveTest() override {
        for (auto* event : {&MoveTeleport::PlayerPre, &MoveTeleport::Player, &MoveTeleport::PlayerArrived})
            *event = {};
    }

    template <typename T>
    T& AddTarget(const std::string& name, Vector3 position, Vector3 size) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(position);
        object->AddComponent<engine::BoxCollider>()->SetBox({}, size);
        return *object->AddComponent<T>();
    }
    /// Creates the scene's MoveTeleport. Create all targets before that, because MoveTeleport only finds
    /// existing ones.
    MoveTeleport& CreateTeleport(const std::function<void(MoveTeleport&)>& set = nullptr) {
        SceneObject* object = SceneObject::Create("MoveTeleport");
        object->SetActive(false);
        object->AddComponent<TeleportArc>();
        move = object->AddComponent<MoveTeleport>();
        move->traceLayerMask = move->floorFixupTraceLayerMask = engine::layers::All;
        if (set) set(*move);
        object->SetActive(true);
        Run(0.1);
        const auto listen = [this](const char* what) {
            return [this, what](TeleportMarkerBase* marker) {
                heard.push_back(std::string(what) + (marker ? " " + marker->Owner().Name() : ""));
            };
        };
        MoveTeleport::PlayerPre.Listen(listen("before"));
        MoveTeleport::Player.Listen(listen("moved to"));
        MoveTeleport::PlayerArrived.Listen(listen("arrived at"));
        return *move;
    }
    static void PointRightHand(Vector3 euler) {
        Input::Get().SetPose(TrackedNode::RightHand, {{{0.2f, 1.2f, 0.4f}, Quaternion::Euler(euler)}});
    }
    /// Presses the right touchpad.
    void PressTouchpad(engine::Vector2 place) { SetTouchpad(place, /*pressed=*/true); }
    void ReleaseTouchpad() { SetTouchpad({}, /*pressed=*/false); }
    /// Aims straight ahead and releases the touchpad, which starts a teleport.
    void AimAndTeleport() {
        PressTouchpad(Front);
        Run(0.1);
        ReleaseTouchpad();
    }
    std::string FeetPlace() { return Round(Rig().feetPositionGuess()); }

    Ref<MoveTeleport> move;
    TeleportArea* floor;

private:
    void SetTouchpad(engine::Vector2 place, bool pressed) {
        Input::Get().SetAxis("TouchpadXRight", place.x);
        Input::Get().SetAxis("TouchpadYRight", place.y);
        Input::Get().SetNamedButton("TouchpadPressedRight", pressed);
        app->RunFrame();
    }
};

}  // namespace Telvo::APPFramework::InputSDK
