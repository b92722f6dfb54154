#include <filesystem>
#include <thread>

#include "bench/Benchmark.h"
#include "client/config/LoadSingleConfigOperation.h"
#include "client/config/items/BackpackTypeConfig.h"
#include "client/config/items/ItemNames.h"
#include "engine/assets/Content.h"
#include "engine/base/JsonData.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"

// Compares loading the configuration tables, as the client does at its start, with only parsing their JSON.

namespace {

using namespace Telvo::Zuzi::QEL::Config;
using engine::JsonData;

constexpr int Tables = 60, Rows = 1000;

/// Half of the tables have small rows with only a name. In the others, the rows are items with all their
/// keys.
bool HasSmallRows(int table) { return table % 2 == 1; }

/// Returns the class of a table's rows.
std::string ClassOf(int table) {
    return HasSmallRows(table) ? engine::TypeName<Define::BackPack::ItemType>()
                               : engine::TypeName<Define::BackPack::BackpackTypeConfig>();
}

/// Returns a table's JSON text.
std::string TextOf(int table) {
    JsonData rows;
    for (int i = 0; i < Rows; ++i) {
        JsonData& row = rows[engine::ToText(table * Rows + i)];
        if (HasSmallRows(table)) {
            row["name"] = engine::Format("名称 {0}", i);
            continue;
        }
        for (const char* key : {"ItemName",
                                "Desc",
                                "ItemIconBig",
                                "UseScript",
                                "UseCFunction",
                                "Bundle",
                                "Price",
                                "DropModel",
                                "AloneModel",
                                "BackPackSound",
                                "UseSound",
                                "UseEffect",
                                "DropSound",
                                "icon_url",
                                "ItemCondition",
                                "ItemConditionNavi",
                                "ItemConditionDesc",
                                "ModuleConnection",
                                "ItemUrl",
                                "ItemModelID",
                                "Prefab",
                                "ModelDesc",
                                "EquipTypeConnection",
                                "component_id"})
            row[key] = engine::Format("{0} {1}", key, i);
        for (const char* key : {"ItemType", "StackNum", "MaxNum", "TimeLimitType", "TimeLimitParam",
                                "itemQuality", "Trade", "Sell", "AccessID", "SubType"})
            row[key] = i % 10;
        row["CanUse"] = "true";
        row["isLink"] = false;
    }
    return rows.Write();
}

/// A temporary content folder that contains only the configuration tables.
class Content {
public:
    Content() {
        std::string pattern = std::filesystem::temp_directory_path() / "ostrel-tables-XXXXXX";
        root = mkdtemp(pattern.data());
        JsonData catalog;
        catalog["format"] = 1;
        for (int i = 0; i < Tables; ++i) {
            JsonData& entry = catalog["entries"].Add(JsonData::Object());
            entry["key"] = entry["url"] = NameOf(i);
            entry["kind"] = "json";
            engine::files::Write(root + "/" + NameOf(i), TextOf(i));
        }
        engine::files::Write(root + "/catalog.json", catalog.Write());
    }
    ~Content() { std::filesystem::remove_all(root); }

    static std::string NameOf(int table) { return engine::Format("{0}.json", table); }

    std::string root;
};

/// Loads all tables at once, as the client does, and waits until they are ready.
void LoadTables() {
    std::vector<std::shared_ptr<LoadSingleConfigOperation>> loads;
    for (int i = 0; i < Tables; ++i) {
        loads.push_back(std::make_shared<LoadSingleConfigOperation>(Content::NameOf(i), ClassOf(i)));
        loads.back()->AsyncLoad();
    }
    for (const auto& load : loads) {
        while (!load->IsDone()) {
            engine::Application::Get().RunFrame();
            // Give the threads that read files time to run.
            std::this_thread::yield();
        }
        if (!load->data) throw std::runtime_error("A table can't be loaded");
    }
}

/// Compares loading the configuration tables with only parsing their JSON.
const bench::Benchmark tables("tables", [] {
    const Content content;
    const engine::Settings originalSettings = engine::Settings::Get();
    engine::Settings::Get().content = content.root;
    {
        engine::Application app;
        app.clock.SetManual();
        engine::assets::Start(app);
        bench::Compare("tables-load", 1.5, &LoadTables, [&] {
            for (int i = 0; i < Tables; ++i)
                bench::DoNotOptimise(
                    JsonData::Parse(engine::files::Read(content.root + "/" + Content::NameOf(i))));
        });
    }
    engine::Settings::Get() = originalSettings;
});

}  // namespace
