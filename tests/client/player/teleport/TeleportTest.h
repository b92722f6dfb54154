#pragma once

#include "client/player/teleport/Assembly.h"
#include "client/player/teleport/MoveTeleport.h"
#include "client/player/teleport/TeleportArea.h"
#include "client/player/teleport/TeleportPoint.h"
#include "tests/client/player/rig/RigTest.h"

namespace Telvo::APPFramework::InputSDK {

/// A floor to land on, and a right hand that points ahead over it.
class MoveTest : public RigTest {
protected:
    MoveTest() {
        RegisterTeleportTypes();
        Input::Get().SetControllers({"Orb Left", "Orb Right"});
        Input::Get().SetTracked(TrackedNode::Head, {{{0.2f, 1.6f, 0}, {}}});
        Point({});
        InputManager::Instance()->SetCurMode(InputManager::Mode::Hand);
        floor = &Target<TeleportArea>("Floor", {0, -0.5f, 0}, {40, 1, 40});
    }
    ~MoveTest() override {
        for (auto* event : {&MoveTeleport::PlayerPre, &MoveTeleport::Player, &MoveTeleport::PlayerArrived})
            *event = {};
    }

    template <typename T>
    T& Target(const std::string& name, Vector3 place, Vector3 size) {
        SceneObject* object = SceneObject::Create(name);
        object->Transform().SetPosition(place);
        object->AddComponent<engine::BoxCollider>()->SetBox({}, size);
        return *object->AddComponent<T>();
    }
    /// The scene's object, with the targets that stand by now.
    MoveTeleport& Begin(const std::function<void(MoveTeleport&)>& set = nullptr) {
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
    static void Point(Vector3 euler) {
        Input::Get().SetTracked(TrackedNode::RightHand, {{{0.2f, 1.2f, 0.4f}, Quaternion::Euler(euler)}});
    }
    /// Where on the touchpad; nowhere lets go.
    void Press(float x, float y) {
        Input::Get().SetAxis("TouchpadXRight", x);
        Input::Get().SetAxis("TouchpadYRight", y);
        Input::Get().SetNamed("TouchpadPressedRight", x != 0 || y != 0);
        app->Step();
    }
    void AimAndLetGo() {
        Press(0, 1);
        Run(0.1);
        Press(0, 0);
    }
    std::string Feet() { return Round(Rig().feetPositionGuess()); }

    Ref<MoveTeleport> move;
    TeleportArea* floor;
};

}  // namespace Telvo::APPFramework::InputSDK
