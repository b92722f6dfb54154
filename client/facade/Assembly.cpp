#include "client/facade/Assembly.h"

#include "client/facade/ClientManager.h"
#include "client/facade/Interface.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/NetworkSetting.h"
#include "client/facade/PlayerBinderFactory.h"
#include "client/facade/PlayerControls.h"
#include "client/facade/device/CloudPhoneManager.h"
#include "client/facade/device/NativeAPI.h"
#include "client/facade/device/OrbixPEXSDK.h"
#include "client/facade/events/Events.h"
#include "client/facade/input/Demo.h"
#include "client/facade/input/MotionController.h"
#include "client/facade/input/MoveTeleport.h"
#include "client/facade/media/FilmScreen.h"
#include "client/facade/media/MediaPlayerCtrlX.h"
#include "client/facade/media/ReelcastPlayer.h"
#include "client/facade/scene/AssetsCenter.h"
#include "client/facade/scene/Behaviours.h"
#include "client/facade/scene/Carousel.h"
#include "client/facade/scene/ChooseEnvironment.h"
#include "client/facade/scene/Controls.h"
#include "client/facade/scene/Mascot.h"
#include "client/facade/scene/Records.h"
#include "client/facade/scripts/DeveloperTool.h"
#include "client/facade/sound/AudioManager.h"
#include "client/facade/sound/AudioTTS.h"
#include "client/facade/tools/DeveloperTools.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::VR::Vask {

namespace {

template <typename... Types>
void Register() {
    (engine::ComponentType::Register<Types>(), ...);
}

}  // namespace

/// Registers the components of this folder, so that scenes can name them. Copies of objects lose the settings
/// of components that aren't registered.
void RegisterFacadeTypes() {
    Register<NetworkObject, NetworkAvatar, NetworkTransferNPC, NetworkSetting, NetworkSettingGlobal,
             NetworkManager, ClientManager, RtcClient, RtcManager, SelfPlayerBinder_VR,
             SelfPlayerBinder_MobilePhone, ::OtherPlayerBinder, ::OtherPlayerBinder_VR,
             OtherPlayerBinder_MobilePhone>();
    Register<PlayerJoystickController, PlayerThirdCamera, PlayerNaviController, PlayerSetting, UICanvas,
             UIClickHandler, UIDragHandler, UIPointerMoveHandle, VaskBaseUI>();
    Register<MediaPlayerCtrlX, FilmScreen, Conference::MovieTexture, Conference::ReelcastPlayer,
             Global::AudioDefinition, Global::AudioManager, Global::AudioTTS>();
    Register<XRBehaviourOrbix, CoroutineVask, DeveloperTool::XRBehaviourOrbix, DeveloperTool::CoroutineVask,
             DeveloperTool::ChooseScene, DeveloperTool::ChooseSceneItem,
             DeveloperTool::PlayerJoystickController>();

    using namespace Global::Event;
    Register<TeleportEventListener, AnimationListener, UI::UIClickEvent, UI::UIVRDragEvent,
             UI::UTriggerPointEnter, UI::UTriggerPointExit>();
    Register<MotionController, MoveTeleport, AllowTeleportWhileAttachedToHand, IgnoreTeleportTrace,
             TeleportArc, TeleportArea, TeleportCameraMask, TeleportLaserPointer, TeleportPoint,
             TeleportReflection, Demo::DemoThrowable, Demo::DemoResetThrowable, Demo::DemoThrowSpeedInfo>();
    Register<FlutterOrbix::NativeAPI, OperationSdkTestMono, OrbixPEXSDK, ForceCrash>();

    Register<::UIEventListener, ::SliderEndDrag, ::UIDragEvent, ::GesturePanel, ::PlayerUI,
             ::TeleportLaserAutoHide, ::ImageAlphaAni, ::EnableMusic, ::LodGroupRefresh, ::DistanceChecker,
             ::NavOffMeshLinkUpdater, ::Test, ::SourceManage, ::AnimCtrlStore, ::AnimationComp,
             ::AnimationExport, ::ModelEquipmentPart, ::DontLoadPrefabMark, ::FixedJoystick,
             ::AssetsCenter>();
    Register<::nollo_jiqiren_controller, ::Item, ::BezierController, ::ChooseEnvironment>();
    Register<::ProcessPic, ::ProcessVideo, ::MovingCameraTargetAudience, ::RenderHIPStars>();
}

}  // namespace Telvo::VR::Vask
