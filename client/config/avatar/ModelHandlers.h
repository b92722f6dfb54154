#pragma once

#include <map>
#include <memory>

#include "client/config/IConfigManager.h"
#include "client/config/LoadSingleConfigOperation.h"
#include "client/config/avatar/AvatarDefine.h"
#include "client/config/avatar/CustomizationAvatarEditorData.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"
#include "engine/scene/Task.h"

// Tables whose texts name further tables, one for each model that can be edited.

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Files of the authoring tree, which the avatar editor's tools work on.
struct AuthoringFiles {
    static std::string Folder();
    /// Empty, with an error line, when it can't be read.
    static std::string Read(const std::string& name);
};

/// Loads a table of the type T for each row of its own text, and keeps it under the row's id.
///
/// They load side by side, and are all there one frame after `isDoneAll`; or at once with `syncLoad`. Made
/// with std::make_shared.
template <typename T>
class DescriptionHandler : public Protocol::ZData,
                           public std::enable_shared_from_this<DescriptionHandler<T>> {
public:
    using Descriptions = std::map<int32_t, std::shared_ptr<T>>;

    /// Rows of the text; -1 before it was read.
    int32_t count = -1;
    bool isDoneAll = false;
    bool syncLoad = false;

    /// Throws for an id that stands there twice; those before it count.
    void ParseJson(const std::string& jsonStr) override;

protected:
    /// `nameKey` is under what a row names its table.
    explicit DescriptionHandler(const char* nameKey) : m_nameKey(nameKey) {}

    std::shared_ptr<T> Find(int32_t id) const;
    /// From the authoring tree, at once.
    void ReadAuthoringFiles();

    Descriptions m_all;

private:
    struct Row {
        int32_t id;
        std::shared_ptr<LoadSingleConfigOperation> load;
    };
    using Rows = std::vector<Row>;

    Rows ReadRows(const std::string& text);
    static engine::Task<> LoadConfigs(std::shared_ptr<DescriptionHandler> self, Rows rows);
    void Register(const Rows& rows);
    void Add(int32_t id, std::shared_ptr<T> description);

    const char* const m_nameKey;
};

/// What the models look like from the beginning.
class AvatarModelHandlerData final : public DescriptionHandler<CustomizationAvatarModelData> {
public:
    AvatarModelHandlerData() : DescriptionHandler("modelname") {}

    const Descriptions& allModelData() const { return m_all; }
    std::shared_ptr<CustomizationAvatarModelData> GetModelData(int32_t id) const { return Find(id); }

    /// Reads nothing while the editor's tools are at work: then the authoring tree counts.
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

/// The models' editors.
class CustomizationAvatarHandlerData final : public DescriptionHandler<CustomizationAvatarEditorData> {
public:
    CustomizationAvatarHandlerData() : DescriptionHandler("name") {}

    const Descriptions& allEditorData() const { return m_all; }
    std::shared_ptr<CustomizationAvatarEditorData> GetEditorData(int32_t id) const { return Find(id); }

    static std::shared_ptr<CustomizationAvatarHandlerData> GetConfig(Protocol::IConfigManager& configManager);
    static void ReloadData();

    inline static std::shared_ptr<CustomizationAvatarHandlerData> editorHandlerData;

    BOOST_DESCRIBE_CLASS(CustomizationAvatarHandlerData, (), (syncLoad), (), ())

protected:
    std::span<const Protocol::Property> Properties() const override;
};

/// A ready-made face or body to begin with.
struct AvatarTemplateData {
    /// Its place in the text.
    int32_t id = 0;
    /// The catalog key of its model.
    std::string configName;
    std::string icon;
    AvatarGender gender = AvatarGender::None;
    int32_t type = -1;
    ControlItem::ControlType controlType = ControlItem::CONTROL_DEFAULT;
    /// None until it's loaded, and when it can't be.
    std::shared_ptr<CustomizationAvatarModelData> model;
    bool isSelected = false;
};

/// All templates. Those with one model share it.
class TemplateAvatarHandlerData final : public Protocol::ZData,
                                        public std::enable_shared_from_this<TemplateAvatarHandlerData> {
public:
    using Templates = std::vector<std::shared_ptr<AvatarTemplateData>>;

    int32_t count = -1;
    /// By gender and type.
    engine::OrderedMap<int32_t, engine::OrderedMap<int32_t, Templates>> AllTemplateData;

    void ParseJson(const std::string& jsonStr) override;

private:
    using Loads = std::map<std::string, std::shared_ptr<LoadSingleConfigOperation>>;

    static engine::Task<> LoadConfigs(std::shared_ptr<TemplateAvatarHandlerData> self, Loads loads);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
