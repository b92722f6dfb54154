// Small modules as packages bring them, for trying out how they come to life: one source, built as a main
// module and as components.

#include "client/facade/scripts/XRBehaviour.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/base/Log.h"
#include "engine/script/ModuleTable.h"

#ifdef MAIN

namespace Hotfix {

/// The entry class of the client's own package.
class DllMain {
public:
    static void DllLoaded() { engine::LogInfo("tea loaded {0}", EDITION); }
    static void Main(int platform) { engine::LogInfo("tea main {0}", platform); }
    static void DllUnLoaded() { engine::LogInfo("tea unloaded"); }
    BOOST_DESCRIBE_CLASS(DllMain, (), (DllLoaded, Main, DllUnLoaded), (), ())
};

/// Tells when it wakes up and whether it knows its host by then.
template <typename Base>
class TeaBehaviour : public Base {
public:
    void OnCreated() override { engine::LogInfo("tea created {0}", this->BaseMono ? "with host" : "alone"); }
    void OnFrame() override { engine::LogInfo("tea frame"); }
    void Init() override { engine::LogInfo("tea init"); }
};

class Kettle : public TeaBehaviour<Telvo::APPFramework::Internal::InternalXRBehaviour> {
    using Base = Telvo::APPFramework::Internal::InternalXRBehaviour;
    BOOST_DESCRIBE_CLASS(Kettle, (Base), (), (), ())
};

/// The same for scripts that know the facade alone.
class Bowl : public TeaBehaviour<Telvo::VR::Vask::XRBehaviour> {
    using Base = Telvo::VR::Vask::XRBehaviour;
    BOOST_DESCRIBE_CLASS(Bowl, (Base), (), (), ())
};

namespace Custom {

/// The entry class of a world's package.
class DllMain {
public:
    static void Main(int platform, int mode) { engine::LogInfo("tea world {0} {1}", platform, mode); }
    BOOST_DESCRIBE_CLASS(DllMain, (), (Main), (), ())
};

class Cup : public TeaBehaviour<Telvo::APPFramework::Global::XRBehaviour> {
    using Base = Telvo::APPFramework::Global::XRBehaviour;
    BOOST_DESCRIBE_CLASS(Cup, (Base), (), (), ())
};

class Spoon : public TeaBehaviour<Telvo::VR::Vask::DeveloperTool::XRBehaviour> {
    using Base = Telvo::VR::Vask::DeveloperTool::XRBehaviour;
    BOOST_DESCRIBE_CLASS(Spoon, (Base), (), (), ())
};

}  // namespace Custom

}  // namespace Hotfix

SCRIPT_MODULE("Tea", table) {
    table.Add<Hotfix::DllMain>();
    table.Add<Hotfix::Kettle>();
    table.Add<Hotfix::Bowl>();
    table.Add<Hotfix::Custom::DllMain>();
    table.Add<Hotfix::Custom::Cup>();
    table.Add<Hotfix::Custom::Spoon>();
}

#else

namespace COMPONENT {

using namespace Telvo::APPFramework;

class IService : public Protocol::IService {
public:
    static Core::ServiceReferenceAttribute Reference() { return {"Tea", NAME}; }
};
class Fetcher : public Core::CachedServiceFetcher<IService> {
public:
    static Core::ServiceProviderAttribute Provider() { return {"Tea", NAME}; }

protected:
    std::shared_ptr<IService> CreateService() override { return std::make_shared<IService>(); }
};
class Part {
public:
    BOOST_DESCRIBE_CLASS(Part, (), (), (), ())
};

}  // namespace COMPONENT

SCRIPT_MODULE(NAME, table) {
    engine::LogInfo("component {0}", NAME);
    table.Add<COMPONENT::Part>();
    table.fetchers = {Telvo::APPFramework::Core::FetcherClass::Of<COMPONENT::Fetcher>()};
}

#endif
