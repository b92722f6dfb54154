#include "client/config/LoadSingleConfigOperation.h"

#include "client/config/Assembly.h"
#include "client/config/TableText.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Config {

std::shared_ptr<LoadSingleConfigOperation> LoadSingleConfigOperation::AsyncLoad() {
    APPFramework::Utility::App::Instance()->StartTask(Load(shared_from_this()));
    return shared_from_this();
}

/// Loads the text and, unless `className` is empty, the table. Ends even after an error, which is logged.
engine::Task<> LoadSingleConfigOperation::Load(std::shared_ptr<LoadSingleConfigOperation> self) {
    try {
        std::string text = co_await LoadText(self->name);
        // Creates an empty table in `data`, unless only the text is wanted.
        self->MakeData();
        if (self->data) self->data->ParseJson(text);
        self->jsonString = std::move(text);
    } catch (const std::exception& error) {
        self->Report(error);
    }
    self->m_isDone = true;
}

std::shared_ptr<LoadSingleConfigOperation> LoadSingleConfigOperation::SyncLoad() {
    try {
        jsonString = LoadTextNow(name);
        // Creates an empty table in `data`, unless only the text is wanted.
        MakeData();
        if (data) {
            // Tables that load further tables have this property. It makes ParseJson() block until those have
            // been loaded. Other tables ignore it.
            data->RefSetValue("syncLoad", true);
            data->ParseJson(jsonString);
        }
    } catch (const std::exception& error) {
        Report(error);
    }
    m_isDone = true;
    return shared_from_this();
}

/// Creates an empty table in `data`, unless `className` is empty: then the caller only wants the text.
void LoadSingleConfigOperation::MakeData() {
    if (className.empty()) return;
    data = MakeTable(className);
    if (!data) throw std::runtime_error("no table class has this name");
}

void LoadSingleConfigOperation::Report(const std::exception& error) const {
    using APPFramework::Utility::LoggerUtils;
    LoggerUtils::LogError("className: " + className + "   config:" + name);
    LoggerUtils::LogError(error.what());
}

}  // namespace Telvo::Zuzi::QEL::Config
