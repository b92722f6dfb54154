#include "client/world/Assembly.h"

#include "client/world/FriendService.h"
#include "client/world/MessageService.h"
#include "client/world/PhoneService.h"
#include "client/world/WorldService.h"
#include "client/world/native/FrameService.h"

namespace Telvo::Zuzi::QEL::World {

namespace {

/// Every service here is fetched under the key that its interface names.
template <typename Interface, typename Implementation>
class Fetcher : public APPFramework::Core::CachedServiceFetcher<Interface> {
public:
    static APPFramework::Core::ServiceProviderAttribute Provider() {
        const auto key = Interface::Reference();
        return {key.Module(), key.Name()};
    }

protected:
    std::shared_ptr<Interface> CreateService() override { return std::make_shared<Implementation>(); }
};

}  // namespace

class FrameServiceFetcher : public Fetcher<Frame::Protocol::IFrameService, Frame::FrameService> {};
class WorldServiceFetcher : public Fetcher<Protocol::IWorldService, WorldService> {};
class FriendServiceFetcher : public Fetcher<Protocol::IFriendService, FriendService> {};
class MessageServiceFetcher : public Fetcher<Protocol::IMessageService, MessageService> {};
class PhoneServiceFetcher : public Fetcher<Protocol::IPhoneService, PhoneService> {};

APPFramework::Assembly WorldServices() {
    return APPFramework::Assembly::Of<FrameServiceFetcher, WorldServiceFetcher, FriendServiceFetcher,
                                      MessageServiceFetcher, PhoneServiceFetcher>("Telvo.Zuzi.QEL.World");
}

}  // namespace Telvo::Zuzi::QEL::World
