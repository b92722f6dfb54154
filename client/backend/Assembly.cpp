#include "client/backend/Assembly.h"

#include "client/backend/CloudControllerManager.h"
#include "client/backend/EnvironmentManager.h"
#include "client/backend/RestApiManager.h"
#include "client/framework/ServiceFetcher.h"

namespace Telvo::Zuzi::QEL {

using APPFramework::Core::ServiceFetcher;

namespace Environment {
class EnvironmentManagerFetcher : public ServiceFetcher<Protocol::IEnvironmentManager, EnvironmentManager> {};
}  // namespace Environment

namespace CloudController {
class CloudControllerManagerFetcher
    : public ServiceFetcher<Protocol::ICloudControllerManager, CloudControllerManager> {};
}  // namespace CloudController

namespace RestApi {

class RestApiManagerFetcher : public ServiceFetcher<Protocol::IRestApiManager, RestApiManager> {};

APPFramework::Assembly BackendServices() {
    return APPFramework::Assembly::Of<Environment::EnvironmentManagerFetcher, RestApiManagerFetcher,
                                      CloudController::CloudControllerManagerFetcher>(
        "Telvo.Zuzi.QEL.RestApi");
}

}  // namespace RestApi

}  // namespace Telvo::Zuzi::QEL
