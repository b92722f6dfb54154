#pragma once

#include <map>
#include <memory>

#include "client/config/IConfigManager.h"
#include "client/config/LoadSingleConfigOperation.h"
#include "client/config/avatar/AvatarDefine.h"
#include "client/config/avatar/CustomizationAvatarEditorData.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"
#include "engine/scene/Task.h"

// Tables that load further tables: one for each avatar model that can be edited.

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Source files that the authoring tools of the avatar editor work on.
struct AuthoringFiles {
    static std::string Folder();
    /// Returns the content of a file in Folder(). Returns an empty string and logs an error if that fails.
    static std::string Read(const std::string& name);
};

/// A table that loads a further table, of type T, for each of its rows, and stores it by the row's id.
///
/// With `syncLoad`, ParseJson() blocks until all tables have been loaded. Otherwise they are loaded
/// concurrently, and are available one frame after `isDoneAll` has become true. Create objects with
/// std::make_shared.
template <typename T>
class TableLoader : public Protocol::ZData, public std::enable_shared_from_this<TableLoader<T>> {
public:
    using Descriptions = std::map<int32_t, std::shared_ptr<T>>;

    /// Number of rows in this table, or -1 until ParseJson() has read them.
    int32_t count = -1;
    bool isDoneAll = false;
    bool syncLoad = false;

    /// Loads the table of each row. If an id appears twice, drops the second row with this id and all rows
    /// after it. With `syncLoad`, also throws a JsonError in this case.
    void ParseJson(const std::string& jsonStr) override;

protected:
    /// `nameKey`: JSON key under which each row has the catalog key of the table to load.
    explicit TableLoader(const char* nameKey) : m_nameKey(nameKey) {}

    std::shared_ptr<T> Find(int32_t id) const;
    /// Reads the tables from the source files of the authoring tools instead of the catalog. Blocks until
    /// that's done.
    void ReadAuthoringFiles();

    Descriptions m_all;

private:
    struct Row {
        int32_t id;
        std::shared_ptr<LoadSingleConfigOperation> load;
    };
    using Rows = std::vector<Row>;

    Rows ReadRows(const std::string& text);
    static engine::Task<> LoadConfigs(std::shared_ptr<TableLoader> self, Rows rows);
    void Register(const Rows& rows);
    void Add(int32_t id, std::shared_ptr<T> description);

    const char* const m_nameKey;
};

/// What each avatar model looks like before the user changes it.
class AvatarModelHandlerData final : public TableLoader<CustomizationAvatarModelData> {
public:
    AvatarModelHandlerData() : TableLoader("modelname") {}

    const Descriptions& allModelData() const { return m_all; }
    std::shared_ptr<CustomizationAvatarModelData> GetModelData(int32_t id) const { return Find(id); }

    /// Does nothing in avatar editor mode: there, GetConfig() reads the source files of the authoring tools.
    void ParseJson(const std::string& jsonStr) override;
    static std::shared_ptr<AvatarModelHandlerData> GetConfig(Protocol::IConfigManager& configManager);
    static void SetAvatarEditorMode(bool isEditor) { debugAvatarEditor = isEditor; }
    static void ReloadData();

    inline static bool debugAvatarEditor = false;
    inline static std::shared_ptr<AvatarModelHandlerData> editorHandlerData;

    BOOST_DESCRIBE_CLASS(AvatarModelHandlerData, (), (syncLoad), (), ())

protected:
    std::span<const Protocol::Property> Properties() const override;
};

/// The content of the avatar editor for each avatar model.
class CustomizationAvatarHandlerData final : public TableLoader<CustomizationAvatarEditorData> {
public:
    CustomizationAvatarHandlerData() : TableLoader("name") {}

    const Descriptions& allEditorData() const { return m_all; }
    std::shared_ptr<CustomizationAvatarEditorData> GetEditorData(int32_t id) const { return Find(id); }

    static std::shared_ptr<CustomizationAvatarHandlerData> GetConfig(Protocol::IConfigManager& configManager);
    static void ReloadData();

    inline static std::shared_ptr<CustomizationAvatarHandlerData> editorHandlerData;

    BOOST_DESCRIBE_CLASS(CustomizationAvatarHandlerData, (), (syncLoad), (), ())

protected:
    std::span<const Protocol::Property> Properties() const override;
};

/// A ready-made face or body that users can start with.
struct AvatarTemplateData {
    /// Index of the template's row in the table.
    int32_t id = 0;
    /// Catalog key of the file from which `model` is loaded.
    std::string configName;
    std::string icon;
    AvatarGender gender = AvatarGender::None;
    int32_t type = -1;
    ControlItem::ControlType controlType = ControlItem::CONTROL_DEFAULT;
    /// The content of the file `configName`. Null until it has been loaded, and if it can't be loaded.
    std::shared_ptr<CustomizationAvatarModelData> model;
    bool isSelected = false;
};

/// All templates: ready-made faces and bodies that users can start with. Templates with the same `configName`
/// share their `model`.
class TemplateAvatarHandlerData final : public Protocol::ZData,
                                        public std::enable_shared_from_this<TemplateAvatarHandlerData> {
public:
    using Templates = std::vector<std::shared_ptr<AvatarTemplateData>>;

    int32_t count = -1;
    /// Templates by gender, then by type.
    engine::OrderedMap<int32_t, engine::OrderedMap<int32_t, Templates>> AllTemplateData;

    void ParseJson(const std::string& jsonStr) override;

private:
    using Loads = std::map<std::string, std::shared_ptr<LoadSingleConfigOperation>>;

    static engine::Task<> LoadConfigs(std::shared_ptr<TemplateAvatarHandlerData> self, Loads loads);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
