#include "client/entrance/TelvoAssetsCreator.h"

#include "client/backend/HttpProtocol.h"
#include "client/framework/App.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

std::shared_ptr<APPFramework::Protocol::IAssets> TelvoAssetsCreator::CreateAssets(const std::string& path,
                                                                                  bool isInternal) {
    const std::string address = isInternal ? ""
                                           : RestApi::Protocol::HttpProtocol::CUSTOM_DEVELOP_CDN_DOMAIN() +
                                                 "/" + path + "/" + APPFramework::Utility::App::Target();
    return std::make_shared<APPFramework::Impl::VumAssets>(address, path, isInternal);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
