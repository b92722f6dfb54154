#include "client/entrance/Assembly.h"

#include "client/entrance/TelvoAssetsCreator.h"
#include "client/entrance/hotfix/HotFixManager.h"
#include "client/framework/ServiceFetcher.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

class HotFixManagerFetcher
    : public APPFramework::Core::ServiceFetcher<HotFix::Protocol::IHotFixManager, HotFix::HotFixManager> {};
class TelvoAssetsCreatorFetcher
    : public APPFramework::Core::ServiceFetcher<APPFramework::Protocol::IAssetsCreator, TelvoAssetsCreator> {
};

APPFramework::Assembly EntranceServices() {
    return APPFramework::Assembly::Of<HotFixManagerFetcher, TelvoAssetsCreatorFetcher>("Telvo.Zuzi.QEL");
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
