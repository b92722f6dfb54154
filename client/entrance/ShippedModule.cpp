#include "client/entrance/ShippedModule.h"

#include "client/framework/App.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/script/ScriptModule.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

void StartShippedModule(const std::string& name) {
    engine::Guarded(name, [&] {
        const std::string file = engine::folders::Content() + "/telvo/" + name;
        const engine::ScriptModule& module = engine::ScriptModule::Load(engine::files::Read(file));
        const engine::ScriptType* main = module.FindType("Hotfix.DllMain");
        if (!main) throw engine::ModuleError("it has no Hotfix.DllMain");
        main->CallStatic("DllLoaded");
        main->CallStatic("Main", {APPFramework::Utility::App::Platform()});
    });
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
