// Small script modules like those in packages, for tests that load them. This file is compiled several times:
// with MAIN as a package's main module, and without it as modules for the package's folder "Components".

#include <set>

#include "client/facade/scripts/XRBehaviour.h"
#include "client/framework/ServiceManager.h"
#include "client/framework/modules/XRBehaviour.h"
#include "engine/base/Log.h"
#include "engine/render/Texture.h"
#include "engine/script/ModuleTable.h"

#ifdef MAIN

/// The client also has a class with this name. Tests check that the two aren't confused.
class Item : public engine::Component {
public:
    std::string title;
    BOOST_DESCRIBE_CLASS(Item, (engine::Component), (title), (), ())
};

namespace Hotfix {

/// The entry class of the client's own package. The client calls its functions by name.
class DllMain {
public:
    static void DllLoaded() { engine::LogInfo("tea loaded {0}", EDITION); }
    static void Main(int platform) { engine::LogInfo("tea main {0}", platform); }
    static void DllUnLoaded() { engine::LogInfo("tea unloaded"); }
    BOOST_DESCRIBE_CLASS(DllMain, (), (DllLoaded, Main, DllUnLoaded), (), ())
};

/// A script that logs its callbacks. For OnCreated(), also logs whether `BaseMono` is already set: the
/// component that has added the script to its object.
template <typename Base>
class TeaBehaviour : public Base {
public:
    void OnCreated() override { engine::LogInfo("tea created {0}", this->BaseMono ? "with host" : "alone"); }
    void OnFrame() override { engine::LogInfo("tea frame"); }
    void Init() override { engine::LogInfo("tea init"); }
};

/// A script that logs the first call of each callback. Throws an exception in the callback whose name is in
/// `BaseMono->OtherData`, a field that scene data can set.
template <typename Base>
class TeaListener : public Base {
    using Pointer = engine::ui::PointerData;
    using Picture = engine::Asset<engine::RenderTexture>;

public:
    void OnCreated() override { Hear("created"); }
    void OnEnabled() override { Hear("enabled"); }
    void OnStarted() override { Hear("started"); }
    void OnFixedStep() override { Hear("fixed step"); }
    void OnFrame() override { Hear("frame"); }
    void OnAfterFrame() override { Hear("after frame"); }
    void OnDisabled() override { Hear("disabled"); }
    void OnDestroyed() override { Hear("destroyed"); }
    void OnFocus(bool focused) override { Hear(focused ? "focus" : "no focus"); }
    void OnPause(bool paused) override { Hear(paused ? "pause" : "no pause"); }
    void OnQuit() override { Hear("quit"); }

    bool OnUIEventListener(const std::string& type, engine::SceneObject&) override {
        Hear(type.c_str());
        return true;
    }
    void OnTriggerEnter(engine::Collider&) override { Hear("trigger enter"); }
    void OnTriggerStay(engine::Collider&) override { Hear("trigger stay"); }
    void OnTriggerExit(engine::Collider&) override { Hear("trigger exit"); }
    void OnContactEnter(engine::Collider&) override { Hear("contact enter"); }
    void OnContactStay(engine::Collider&) override { Hear("contact stay"); }
    void OnContactExit(engine::Collider&) override { Hear("contact exit"); }

    void OnPointerEnter(Pointer&) override { Hear("pointer enter"); }
    void OnPointerOver() override { Hear("pointer over"); }
    void OnPointerExit(Pointer&) override { Hear("pointer exit"); }
    void OnPointerDown(Pointer&) override { Hear("pointer down"); }
    void OnDrag(Pointer&) override { Hear("drag"); }
    void OnPointerUp(Pointer&) override { Hear("pointer up"); }
    void OnPointerClick(Pointer&) override { Hear("click"); }

    void OnBecameVisible() override { Hear("visible"); }
    void OnBecameInvisible() override { Hear("invisible"); }
    void OnBeforeDrawn(engine::Camera&) override { Hear("before drawn"); }
    void OnSceneDrawn(engine::Camera&) override { Hear("scene drawn"); }
    void OnBeforeCulling() override { Hear("before culling"); }
    void OnBeforeDrawing() override { Hear("before drawing"); }
    void OnAfterDrawing() override { Hear("after drawing"); }
    void OnImage(const Picture& source, const Picture& destination) override {
        engine::DrawTexture(source, destination);
        Hear("image");
    }

    void OnParentChanging() override { Hear("parent changing"); }
    void OnParentChanged() override { Hear("parent changed"); }
    void OnChildrenChanged() override { Hear("children changed"); }
    void OnRectangleResized() override { Hear("rectangle resized"); }
    void OnGroupChanged() override { Hear("group changed"); }
    void OnSound(std::span<float>, int) override { Hear("sound"); }

private:
    void Hear(const char* callback) {
        if (this->BaseMono->OtherData == callback) throw std::runtime_error("spilt");
        const bool isFirstCall = m_heard.insert(callback).second;
        if (isFirstCall) engine::LogInfo("tea {0}", callback);
    }

    /// The callbacks that have been called.
    std::set<std::string> m_heard;
};

class Kettle : public TeaBehaviour<Telvo::APPFramework::Internal::InternalXRBehaviour> {
    using Base = Telvo::APPFramework::Internal::InternalXRBehaviour;
    BOOST_DESCRIBE_CLASS(Kettle, (Base), (), (), ())
};

class KettleGuest : public TeaListener<Telvo::APPFramework::Internal::InternalXRBehaviour> {
    using Base = Telvo::APPFramework::Internal::InternalXRBehaviour;
    BOOST_DESCRIBE_CLASS(KettleGuest, (Base), (), (), ())
};

/// The same script as Kettle, but with the facade's base class for scripts.
class Bowl : public TeaBehaviour<Telvo::VR::Vask::XRBehaviour> {
    using Base = Telvo::VR::Vask::XRBehaviour;
    BOOST_DESCRIBE_CLASS(Bowl, (Base), (), (), ())
};

class BowlGuest : public TeaListener<Telvo::VR::Vask::XRBehaviour> {
    using Base = Telvo::VR::Vask::XRBehaviour;
    BOOST_DESCRIBE_CLASS(BowlGuest, (Base), (), (), ())
};

namespace Custom {

/// The entry class of a space's package. The client calls its Main() by name.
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

class CupGuest : public TeaListener<Telvo::APPFramework::Global::XRBehaviour> {
    using Base = Telvo::APPFramework::Global::XRBehaviour;
    BOOST_DESCRIBE_CLASS(CupGuest, (Base), (), (), ())
};

class SpoonGuest : public TeaListener<Telvo::VR::Vask::DeveloperTool::XRBehaviour> {
    using Base = Telvo::VR::Vask::DeveloperTool::XRBehaviour;
    BOOST_DESCRIBE_CLASS(SpoonGuest, (Base), (), (), ())
};

}  // namespace Custom

}  // namespace Hotfix

SCRIPT_MODULE("Tea", table) {
    table.Add<Hotfix::DllMain>();
    table.Add<Hotfix::Kettle>();
    table.Add<Hotfix::Bowl>();
    table.Add<Hotfix::KettleGuest>();
    table.Add<Hotfix::BowlGuest>();
    table.Add<Hotfix::Custom::DllMain>();
    table.Add<Hotfix::Custom::Cup>();
    table.Add<Hotfix::Custom::Spoon>();
    table.Add<Hotfix::Custom::CupGuest>();
    table.Add<Hotfix::Custom::SpoonGuest>();
    table.Add<Item>();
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
