#pragma once

#include <memory>
#include <string>

#include "client/config/ZData.h"
#include "client/framework/CheckProcedure.h"

namespace Telvo::Zuzi::QEL::Config {

/// Loads one table: creates an object of the class `className`, which reads the text with the catalog key
/// `name`. If `className` is empty, only the text is loaded.
///
///     const auto load = std::make_shared<LoadSingleConfigOperation>(key, engine::TypeName<MapData>());
///     co_await load->AsyncLoad();        // or load->SyncLoad(), which blocks
///     Use(load->data);
///
/// Errors are logged, and the operation completes anyway. If the table can't read its whole text, it keeps
/// what it has read before the error.
class LoadSingleConfigOperation final : public APPFramework::Utility::CheckProcedure,
                                        public std::enable_shared_from_this<LoadSingleConfigOperation> {
public:
    LoadSingleConfigOperation(std::string name, std::string className)
        : name(std::move(name)), className(std::move(className)) {}

    std::shared_ptr<LoadSingleConfigOperation> AsyncLoad();
    /// Loads the table and blocks until that's done. Some tables load further tables. SyncLoad() sets their
    /// property `syncLoad` to true, so that they wait until the further tables have been loaded.
    std::shared_ptr<LoadSingleConfigOperation> SyncLoad();

    /// The loaded table. Null until its text has arrived. Stays null if there is no text under `name` or no
    /// class `className`.
    std::shared_ptr<Protocol::ZData> data;
    /// Catalog key of the table's text.
    std::string name;
    std::string className;
    std::string jsonString;

private:
    static engine::Task<> Load(std::shared_ptr<LoadSingleConfigOperation> self);
    void MakeData();
    void Report(const std::exception& error) const;
};

}  // namespace Telvo::Zuzi::QEL::Config
