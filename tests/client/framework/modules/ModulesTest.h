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
class ModulesTest : public UpdateTest {
protected:
    ModulesTest() {
        ServiceManager::ClearService();
        ServiceManager::RegisterServiceByAssembly(FrameworkServices());
        RegisterFrameworkTypes();
        assets::Start(app);
        m_sink = Logger::Shared().SetSink([this](Severity severity, std::string_view line) {
            const size_t at = std::min(line.find("tea "), line.find("component "));
            if (severity == Severity::Log && at == 0) said.emplace_back(line);
            if (severity != Severity::Log) log.emplace_back(line);
        });
    }
    ~ModulesTest() override {
        Logger::Shared().SetSink(m_sink);
        ServiceManager::ClearService();
    }

    static std::string Module(const std::string& name) {
        return files::Read(BUILD_FOLDER "/lib/Tea" + name + ".dll");
    }
    void Ship(const std::string& path, const std::string& bytes) const {
        files::Write(folder + "/shipped/config/" + path, bytes);
    }
    static std::shared_ptr<Impl::Assets> Package(const std::string& place) {
        return std::make_shared<Impl::Assets>("", place, false);
    }
    std::shared_ptr<IInternalAssetsManager> Internal() const {
        auto manager = ServiceManager::Get<IInternalAssetsManager>();
        manager->Init("TLHotfix.dll", "TLHotfix.pdb", false);
        manager->SetAssets(Package("home"));
        return manager;
    }
    Lines Said() { return std::exchange(said, {}); }

    Lines said;

private:
    Logger::Sink m_sink;
};

}  // namespace engine::test
