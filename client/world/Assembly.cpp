#include "client/world/Assembly.h"

#include "client/framework/ServiceFetcher.h"
#include "client/world/FriendService.h"
#include "client/world/MessageService.h"
#include "client/world/PhoneService.h"
#include "client/world/WorldService.h"
#include "client/world/native/FrameService.h"

namespace Telvo::Zuzi::QEL::World {

using APPFramework::Core::ServiceFetcher;

class FrameServiceFetcher : public ServiceFetcher<Frame::Protocol::IFrameService, Frame::FrameService> {};
class WorldServiceFetcher : public ServiceFetcher<Protocol::IWorldService, WorldService> {};
class FriendServiceFetcher : public ServiceFetcher<Protocol::IFriendService, FriendService> {};
class MessageServiceFetcher : public ServiceFetcher<Protocol::IMessageService, MessageService> {};
class PhoneServiceFetcher : public ServiceFetcher<Protocol::IPhoneService, PhoneService> {};

APPFramework::Assembly WorldServices() {
    return APPFramework::Assembly::Of<FrameServiceFetcher, WorldServiceFetcher, FriendServiceFetcher,
                                      MessageServiceFetcher, PhoneServiceFetcher>("Telvo.Zuzi.QEL.World");
}

}  // namespace Telvo::Zuzi::QEL::World
