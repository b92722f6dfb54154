#pragma once

#include "client/framework/Assembly.h"
#include "client/framework/modules/AssetsManager.h"
#include "engine/assets/Content.h"
#include "tests/client/framework/update/UpdateTest.h"

namespace engine::test {

using Protocol::IAssetsManager;
using Protocol::IInternalAssetsManager;
using testing::ElementsAre;

/// Fixture with a client whose own package is called "home". Tests write the package's modules to the device,
/// or add them to the shipped files with Ship().
///
/// The modules are compiled from samples/modules/Tea.cpp. They log what is called in them, for example "tea
/// loaded 1" for edition 1 of the main module. TakeModuleLog() leaves out the "tea".
class ModulesTest : public UpdateTest {
protected:
    ModulesTest() {
        ServiceManager::ClearService();
        ServiceManager::RegisterServiceByAssembly(FrameworkServices());
        RegisterFrameworkTypes();
        assets::Start(app);
        m_sink = Logger::Shared().SetSink([this](Severity severity, std::string_view line) {
            const size_t at = std::min(line.find("tea "), line.find("component "));
            if (severity == Severity::Log && at == 0)
                m_moduleLog.emplace_back(line.starts_with("tea ") ? line.substr(4) : line);
            if (severity != Severity::Log) log.emplace_back(line);
        });
    }
    ~ModulesTest() override {
        Logger::Shared().SetSink(m_sink);
        ServiceManager::ClearService();
    }

    /// What the main modules log when their Main() is called: that of the client's own package, and that of a
    /// world's package. 2 is the number of the platform, and 0 has no meaning.
    static constexpr const char *ClientMainCalled = "main 2", *WorldMainCalled = "world 2 0";

    /// Returns the bytes of a compiled main module. There are the editions 1 and 2.
    static std::string MainModule(int edition) { return ReadModule(std::to_string(edition)); }
    /// Returns the bytes of a compiled module for the folder "Components": "A", "B", "C" or "D".
    static std::string ComponentModule(const std::string& name) { return ReadModule(name); }

    /// Returns the package whose files are in this subfolder of the data folder.
    static std::shared_ptr<Impl::Assets> PackageAt(const std::string& place) {
        return std::make_shared<Impl::Assets>(/*url=*/"", place, /*hasShippedVersion=*/false);
    }
    /// Lets the manager of the client's own package use the package "home", and returns the manager. The
    /// package's main module is "TLHotfix.dll".
    static std::shared_ptr<IInternalAssetsManager> SetUpClientPackage() {
        auto manager = ServiceManager::Get<IInternalAssetsManager>();
        manager->Init("TLHotfix.dll", "TLHotfix.pdb", /*onlyShipped=*/false);
        manager->SetAssets(PackageAt("home"));
        return manager;
    }
    /// Returns the manager of worlds' packages, whose main modules are called "Hotfix.dll".
    static std::shared_ptr<IAssetsManager> SetUpWorldPackages() {
        auto manager = ServiceManager::Get<IAssetsManager>();
        manager->Init("Hotfix.dll", "Hotfix.pdb", /*onlyShipped=*/false);
        return manager;
    }
    /// Returns what modules have logged since the last call.
    Lines TakeModuleLog() { return std::exchange(m_moduleLog, {}); }

private:
    static std::string ReadModule(const std::string& name) {
        return files::Read(BUILD_FOLDER "/lib/Tea" + name + ".dll");
    }

    Lines m_moduleLog;
    Logger::Sink m_sink;
};

}  // namespace engine::test
