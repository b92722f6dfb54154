#include "client/entrance/login/Assembly.h"

#include "client/entrance/login/tessera/LoginService.h"
#include "client/entrance/login/windows/Login.h"
#include "client/framework/ServiceFetcher.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::Login {

namespace Tessera {
class LoginServiceFetcher : public APPFramework::Core::ServiceFetcher<ILoginService, LoginService> {};
}  // namespace Tessera

APPFramework::Assembly LoginServices() {
    return APPFramework::Assembly::Of<Tessera::LoginServiceFetcher>("Telvo.Zuzi.QEL.Login");
}

void RegisterLoginWindows() {
    engine::ComponentType::Register<Login>();
    engine::ComponentType::Register<LoginMobilePC>();
}

}  // namespace Telvo::Zuzi::QEL::Login
