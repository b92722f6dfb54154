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
        // Don't log the error's text: it may quote secrets from the file.
        engine::LogError("The deployment file {0} isn't valid", file);
    } catch (const std::exception& error) {
        engine::LogException("Can't read the deployment file", error);
    }
    return {};
}

}  // namespace Telvo::Zuzi::QEL
