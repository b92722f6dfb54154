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
/// The modules are compiled from samples/modules/Tea.cpp. "1" and "2" are two editions of a main module, and
/// letters are modules for the folder "Components". They log what is called in them, for example "tea loaded
/// 1" and "tea main 2". In the calls of Main(), 2 is the number of the platform.
class ModulesTest : public UpdateTest {
protected:
    ModulesTest() {
        ServiceManager::ClearService();
        ServiceManager::RegisterServiceByAssembly(FrameworkServices());
        RegisterFrameworkTypes();
        assets::Start(app);
        m_sink = Logger::Shared().SetSink([this](Severity severity, std::string_view line) {
            const size_t at = std::min(line.find("tea "), line.find("component "));
            if (severity == Severity::Log && at == 0) m_moduleLog.emplace_back(line);
            if (severity != Severity::Log) log.emplace_back(line);
        });
    }
    ~ModulesTest() override {
        Logger::Shared().SetSink(m_sink);
        ServiceManager::ClearService();
    }

    /// Returns the compiled module with this name: "1", "2", "A", "B", "C" or "D".
    static std::string ModuleBytes(const std::string& name) {
        return files::Read(BUILD_FOLDER "/lib/Tea" + name + ".dll");
    }
    void Ship(const std::string& path, const std::string& bytes) const {
        files::Write(folder + "/shipped/config/" + path, bytes);
    }
    /// Returns the package whose files are in this subfolder of the data folder.
    static std::shared_ptr<Impl::Assets> PackageAt(const std::string& place) {
        return std::make_shared<Impl::Assets>("", place, false);
    }
    /// Lets the manager of the client's own package use the package "home", and returns the manager.
    std::shared_ptr<IInternalAssetsManager> SetUpClientPackage() const {
        auto manager = ServiceManager::Get<IInternalAssetsManager>();
        manager->Init("TLHotfix.dll", "TLHotfix.pdb", false);
        manager->SetAssets(PackageAt("home"));
        return manager;
    }
    /// Returns what modules have logged since the last call.
    Lines TakeModuleLog() { return std::exchange(m_moduleLog, {}); }

private:
    Lines m_moduleLog;
    Logger::Sink m_sink;
};

}  // namespace engine::test
