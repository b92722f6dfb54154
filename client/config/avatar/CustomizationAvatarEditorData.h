#pragma once

#include <array>

#include "client/config/ZData.h"
#include "client/config/avatar/EditorRecords.h"
#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The avatar editor of one model: a tree of tabs, and what each of them offers.
///
/// The editor's windows change the records in place. ResetData() takes all changes back, SerializeToJson()
/// saves them in the form that ParseJson() reads.
class CustomizationAvatarEditorData final : public Protocol::ZData {
public:
    template <typename T>
    using List = std::vector<std::shared_ptr<T>>;
    template <typename T>
    using Groups = engine::OrderedMap<std::string, List<T>>;

    /// Stands for no value.
    static constexpr const char* DEFAULT_STRING_VALUE = "null";
    static constexpr int32_t DEFAULT_INT_VALUE = 0;
    // Keys, by EditorType.
    static constexpr std::array<const char*, 5> ITEM_GROUPS = {
        "bodyItems", "hairItems", "facialFeaturesItems", "makeupItems", "CAItems"};
    static constexpr std::array<const char*, 5> SECTION_GROUPS = {
        "bodySections", "hairSections", "facialFeaturesSections", "makeupSections", "CASections"};

    std::string backupJsonData;
    engine::OrderedMap<EditorType, List<TabData>> secondLevelTabs;
    /// By the key of the tab above them, and by its group.
    Groups<TabData> thirdLevelTabs, fourthLevelTabs;
    /// By the group of the tab that shows them.
    Groups<ItemData> items;
    Groups<SectionData> sections;
    List<PoseData> poses;
    /// Every bone that a camera frames, once.
    std::vector<std::string> bones;

    void ParseJson(const std::string& jsonStr) override;
    void ResetData();
    /// To "CustomizationAvatarEditor.json" among the persistent data, or to a path. With `saveCurrent` the
    /// values as they are, else as they were loaded. Throws a FileError when nothing can be written.
    void SerializeToJson(bool saveCurrent) const;
    void SerializeToJson(const std::string& path, bool saveCurrent) const;

private:
    using JsonData = engine::JsonData;

    void InitGroup(EditorType type, const JsonData& tabs);
    void InitSubtypes(const std::string& key, const JsonData& tab);
    void InitFourthTabs(const std::string& group, const JsonData& subtype);
    void InitItems(const std::string& group, const JsonData& tab, const char* key);
    void InitSections(const std::string& group, TabLevel level, const JsonData& tab, const char* key);
    void InitPoses(const JsonData& last);
    void InitCameras(CommonData& data, const JsonData& json);

    JsonData WriteSubtypes(const TabData& parent, bool saveCurrent) const;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
