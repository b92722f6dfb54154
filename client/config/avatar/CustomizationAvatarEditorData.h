#pragma once

#include <array>

#include "client/config/ZData.h"
#include "client/config/avatar/EditorRecords.h"
#include "engine/base/JsonData.h"
#include "engine/base/OrderedMap.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The content of the avatar editor for one model: a tree of tabs, and the controls of each tab.
///
/// The editor's windows change the tabs and controls directly. ResetData() undoes all changes.
/// SerializeToJson() saves them in the form that ParseJson() reads.
class CustomizationAvatarEditorData final : public Protocol::ZData {
public:
    template <typename T>
    using List = std::vector<std::shared_ptr<T>>;
    template <typename T>
    using Groups = engine::OrderedMap<std::string, List<T>>;

    /// The next two constants stand for a missing text and a missing number.
    static constexpr const char* DEFAULT_STRING_VALUE = "null";
    static constexpr int32_t DEFAULT_INT_VALUE = 0;
    // JSON keys for a tab's items and sections, by EditorType.
    static constexpr std::array<const char*, 5> ITEM_GROUPS = {
        "bodyItems", "hairItems", "facialFeaturesItems", "makeupItems", "CAItems"};
    static constexpr std::array<const char*, 5> SECTION_GROUPS = {
        "bodySections", "hairSections", "facialFeaturesSections", "makeupSections", "CASections"};

    /// JSON keys of a camera.
    struct CameraKeys {
        const char *scale, *position, *bones, *view, *rotation;
    };
    static constexpr CameraKeys SCREEN_CAMERA = {"camScale", "camPos", "camBones", "camView", "camRotation"};
    static constexpr CameraKeys VR_CAMERA = {"vrCamScale", "vrCamPos", "vrCamBones", "vrCamView",
                                             "vrcamRotation"};

    /// The text that ParseJson() has read last. ResetData() reads it again.
    std::string backupJsonData;
    engine::OrderedMap<EditorType, List<TabData>> secondLevelTabs;
    /// `thirdLevelTabs`: the tabs below each second-level tab, by that tab's JSON key, which is the same text
    /// as its `group` in all shipped tables. `fourthLevelTabs`: the tabs below each third-level tab, by that
    /// tab's `group`.
    Groups<TabData> thirdLevelTabs, fourthLevelTabs;
    /// Items and sections by the `group` of the tab that shows them.
    Groups<ItemData> items;
    Groups<SectionData> sections;
    List<PoseData> poses;
    /// Names of the bones at which the editor's cameras look, each listed once.
    std::vector<std::string> bones;

    void ParseJson(const std::string& jsonStr) override;
    void ResetData();
    /// The next two functions save the content to `path`, or to "CustomizationAvatarEditor.json" in the
    /// persistent folder. With `saveCurrent`, they save the current values, otherwise the values that were
    /// loaded. They throw a FileError if the file can't be written.
    void SerializeToJson(bool saveCurrent) const;
    void SerializeToJson(const std::string& path, bool saveCurrent) const;

private:
    using JsonData = engine::JsonData;

    void InitGroup(EditorType type, const JsonData& tabs);
    void InitThirdTabs(const std::string& parentKey, const JsonData& parent);
    void InitFourthTabs(const std::string& parentGroup, const JsonData& parent);
    void InitItems(const std::string& group, const JsonData& tab, const char* key);
    void InitSections(const std::string& group, TabLevel level, const JsonData& tab, const char* key);
    void InitPoses(const JsonData& lastGroup);
    void InitCameras(CommonData& data, const JsonData& json);
    CommonData::Camera ReadCamera(const JsonData& json, const CameraKeys& keys);
    void AddCameraBone(const std::string& bone);

    JsonData WriteThirdTabs(const TabData& parent, bool saveCurrent) const;
    JsonData WriteFourthTabs(const TabData& parent, bool saveCurrent) const;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
