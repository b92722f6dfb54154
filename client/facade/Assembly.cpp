#include "client/facade/Assembly.h"

#include "client/facade/ClientManager.h"
#include "client/facade/Interface.h"
#include "client/facade/NetworkAvatar.h"
#include "client/facade/NetworkSetting.h"
#include "client/facade/PlayerBinderFactory.h"
#include "client/facade/PlayerControls.h"
#include "client/facade/media/MediaPlayerCtrlX.h"
#include "client/facade/media/ReelcastPlayer.h"
#include "client/facade/scene/GPUAvatarBinder.h"
#include "client/facade/sound/AudioManager.h"
#include "client/facade/sound/AudioTTS.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::VR::Vask {

void RegisterFacadeTypes() {
    using engine::ComponentType;
    ComponentType::Register<NetworkObject>();
    ComponentType::Register<NetworkAvatar>();
    ComponentType::Register<NetworkTransferNPC>();
    ComponentType::Register<NetworkSetting>();
    ComponentType::Register<NetworkSettingGlobal>();
    ComponentType::Register<NetworkManager>();
    ComponentType::Register<ClientManager>();
    ComponentType::Register<RtcClient>();
    ComponentType::Register<RtcManager>();
    ComponentType::Register<PlayerJoystickController>();
    ComponentType::Register<PlayerThirdCamera>();
    ComponentType::Register<PlayerNaviController>();
    ComponentType::Register<UICanvas>();
    ComponentType::Register<MediaPlayerCtrlX>();
    ComponentType::Register<Conference::MovieTexture>();
    ComponentType::Register<Conference::ReelcastPlayer>();
    ComponentType::Register<Global::AudioDefinition>();
    ComponentType::Register<Global::AudioManager>();
    ComponentType::Register<Global::AudioTTS>();
    ComponentType::Register<UIClickHandler>();
    ComponentType::Register<SelfPlayerBinder_VR>();
    ComponentType::Register<SelfPlayerBinder_MobilePhone>();
    ComponentType::Register<OtherPlayerBinder_VR>();
    ComponentType::Register<OtherPlayerBinder_MobilePhone>();
    ComponentType::Register<GPUAvatarBinder>();
}

}  // namespace Telvo::VR::Vask
