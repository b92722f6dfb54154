#include "client/backend/Deployment.h"

#include "engine/base/JsonMapping.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL {

Deployment Deployment::Read() {
    const std::string& file = engine::Settings::Get().deployment;
    if (file.empty()) return {};
    try {
        return engine::FromJson<Deployment>(engine::JsonData::Parse(engine::files::Read(file)));
    } catch (const engine::JsonError&) {
        // Its text may quote what the file holds.
        engine::LogError("The deployment's settings are damaged");
    } catch (const std::exception& error) {
        engine::LogException("The deployment's settings", error);
    }
    return {};
}

}  // namespace Telvo::Zuzi::QEL
