#pragma once

#include <memory>
#include <string>

#include "client/config/ZData.h"
#include "client/framework/CheckProcedure.h"

namespace Telvo::Zuzi::QEL::Config {

/// Loads one table: its text by catalog key, read by the class of that full name. Without a class it only
/// brings the text.
///
///     const auto load = std::make_shared<LoadSingleConfigOperation>(key, engine::TypeName<MapData>());
///     co_await load->AsyncLoad();        // or load->SyncLoad(), which blocks
///     Use(load->data);
///
/// What goes wrong is logged, and the operation completes all the same. A table that failed in the middle of
/// its text holds what came before.
class LoadSingleConfigOperation final : public APPFramework::Utility::CheckProcedure,
                                        public std::enable_shared_from_this<LoadSingleConfigOperation> {
public:
    LoadSingleConfigOperation(std::string name, std::string className)
        : name(std::move(name)), className(std::move(className)) {}

    std::shared_ptr<LoadSingleConfigOperation> AsyncLoad();
    /// Sets the table's property `syncLoad`, when it has one, so that the table's own loads block too.
    std::shared_ptr<LoadSingleConfigOperation> SyncLoad();

    /// None when there is no text or no such class.
    std::shared_ptr<Protocol::ZData> data;
    /// The catalog key.
    std::string name;
    std::string className;
    std::string jsonString;

private:
    static engine::Task<> Load(std::shared_ptr<LoadSingleConfigOperation> self);
    void MakeData();
    void Report(const std::exception& error) const;
};

}  // namespace Telvo::Zuzi::QEL::Config
