#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include "client/config/avatar/CustomizationAvatarEditorData.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

// Writes the editor's content as text. Default values are left out, since ParseJson() uses them when a key is
// absent.

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;
using engine::Vector3;

namespace {

/// Returns the text in the composed Unicode form (NFC). In another form, which some keyboards produce, the
/// same text wouldn't compare equal.
std::string NormaliseUnicode(const std::string& text) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* form = icu::Normalizer2::getNFCInstance(status);
    std::string composed;
    icu::StringByteSink<std::string> sink(&composed);
    if (U_SUCCESS(status)) form->normalizeUTF8(0, text, sink, nullptr, status);
    return U_SUCCESS(status) ? composed : text;
}

void WriteText(JsonData& json, const char* key, const std::string& value) {
    if (value != CustomizationAvatarEditorData::DEFAULT_STRING_VALUE) json[key] = value;
}
void WriteVector(JsonData& json, const char* key, Vector3 value) {
    if (value != Vector3()) json[key] = engine::Format("{0},{1},{2}", value.x, value.y, value.z);
}

using CameraKeys = CustomizationAvatarEditorData::CameraKeys;

/// Writes the camera for screens or for headsets, whose JSON keys differ.
void WriteCamera(JsonData& json, const CommonData::Camera& camera, const CameraKeys& keys) {
    if (!camera) return;
    if (camera->scale != 0) json[keys.scale] = engine::ToText(camera->scale);
    WriteVector(json, keys.position, camera->position);
    if (!camera->bones.empty()) WriteText(json, keys.bones, camera->bones);
    constexpr float NoView = -1;
    if (camera->view != NoView) json[keys.view] = static_cast<int32_t>(camera->view);
    WriteVector(json, keys.rotation, camera->rotation);
}

void WriteCameras(JsonData& json, const CommonData& data) {
    WriteCamera(json, data.camera, CustomizationAvatarEditorData::SCREEN_CAMERA);
    WriteCamera(json, data.vrCamera, CustomizationAvatarEditorData::VR_CAMERA);
}

/// Returns the sections of a tab as JSON. `groupKey`: the JSON key for the tab's `group`. It depends on the
/// tab's level: "group" or "subtype".
JsonData WriteSections(const CustomizationAvatarEditorData::List<SectionData>& sections,
                       const char* groupKey) {
    JsonData list = JsonData::Array();
    for (const auto& section : sections) {
        // Skip the first section, which stands for the whole part: ParseJson() adds it again.
        if (section->index == 0) continue;
        JsonData& json = list.Add(JsonData::Object());
        json[groupKey] = section->group;
        json["type"] = engine::EnumName(section->type);
        // ParseJson() adds 1, since the first section has index 0.
        json["index"] = section->index - 1;
        json["icon"] = section->icon;
        WriteText(json, "modelPath", section->modelPath);
        WriteText(json, "masterName", section->masterName);
        WriteText(json, "materialPath", section->materialPath);
        WriteCameras(json, *section);
    }
    return list;
}

/// Returns the items of a tab as JSON, with their current values or with the values that were loaded.
/// `groupKey`: the JSON key for the tab's `group`. It depends on the tab's level: "group" or "tabType".
JsonData WriteItems(const CustomizationAvatarEditorData::List<ItemData>& items, const char* groupKey,
                    bool saveCurrent) {
    JsonData list = JsonData::Array();
    for (const auto& item : items) {
        JsonData& json = list.Add(JsonData::Object());
        json[groupKey] = item->group;
        json["type"] = engine::EnumName(item->type);
        json["name"] = item->name;
        json["current"] = saveCurrent ? item->current : item->dataCurrent;
        const bool hasRange = item->rangeMin != 0 || item->rangeMax != 0;
        if (hasRange) {
            json["rangeMin"] = item->rangeMin;
            json["rangeMax"] = item->rangeMax;
            json["infoMin"] = item->infoMin;
            json["infoMax"] = item->infoMax;
        }
        // The values to choose from. Skip the first, which is the item's own: ParseJson() adds it again.
        if (item->sections && !item->sections->empty())
            json["sections"] = engine::Join({item->sections->begin() + 1, item->sections->end()}, ",");
        if (item->modelDataID != 0) json["modelDataID"] = item->modelDataID;
        if (item->materials && !item->materials->empty())
            json["materials"] = engine::Join(*item->materials, ",");
        if (item->paletteon != 0) json["paletteon"] = item->paletteon;
    }
    return list;
}

/// Returns the poses as JSON, in the form that InitPoses() reads.
JsonData WritePoses(const CustomizationAvatarEditorData::List<PoseData>& poses) {
    JsonData group;
    group["group"] = "poses";
    JsonData& list = group["PoseItems"] = JsonData::Array();
    for (const auto& pose : poses) {
        JsonData& json = list.Add(JsonData::Object());
        json["group"] = "poses";
        json["name"] = pose->name;
        json["icon"] = pose->icon;
        json["animation"] = pose->animation;
    }
    return group;
}

}  // namespace

/// Returns the third-level tabs below the second-level tab `parent`, and everything below them.
/// `saveCurrent`: whether items get their current values or those that were loaded.
JsonData CustomizationAvatarEditorData::WriteThirdTabs(const TabData& parent, bool saveCurrent) const {
    JsonData list = JsonData::Array();
    const List<TabData>* tabs = thirdLevelTabs.Find(parent.group);
    if (!tabs) return list;
    for (const auto& tab : *tabs) {
        JsonData& json = list.Add(JsonData::Object());
        // In the JSON, "group" is the key of the second-level tab, and "subtype" that of the third-level tab.
        json["group"] = parent.group;
        json["subtype"] = tab->group;
        json["name"] = tab->name;
        WriteCameras(json, *tab);
        if (const auto* tabSections = sections.Find(tab->group); tabSections && !tabSections->empty())
            json["facialFeaturesSections"] = WriteSections(*tabSections, "subtype");
        if (fourthLevelTabs.Has(tab->group)) json["facialFeaturesTabs"] = WriteFourthTabs(*tab, saveCurrent);
    }
    return list;
}

/// Returns the fourth-level tabs below the third-level tab `parent`, with their items. `saveCurrent`: whether
/// items get their current values or those that were loaded.
JsonData CustomizationAvatarEditorData::WriteFourthTabs(const TabData& parent, bool saveCurrent) const {
    JsonData list = JsonData::Array();
    for (const auto& tab : fourthLevelTabs.At(parent.group)) {
        JsonData& json = list.Add(JsonData::Object());
        json["subtype"] = parent.group;
        json["tabType"] = tab->group;
        json["name"] = tab->name;
        if (const auto* tabItems = items.Find(tab->group); tabItems && !tabItems->empty())
            json["facialFeaturesItems"] = WriteItems(*tabItems, "tabType", saveCurrent);
    }
    return list;
}

void CustomizationAvatarEditorData::SerializeToJson(bool saveCurrent) const {
    SerializeToJson(engine::folders::Persistent() + "/CustomizationAvatarEditor.json", saveCurrent);
}

/// Writes the editor's content to a file. `saveCurrent`: whether items get their current values or those that
/// were loaded.
void CustomizationAvatarEditorData::SerializeToJson(const std::string& path, bool saveCurrent) const {
    JsonData tree = JsonData::Array();
    for (const auto& [type, tabs] : secondLevelTabs) {
        JsonData& group = tree.Add(JsonData::Object());
        for (const auto& tab : tabs) {
            JsonData& json = group[tab->group];
            json["group"] = tab->group;
            json["name"] = NormaliseUnicode(tab->name);
            json["icon"] = tab->icon;
            WriteCameras(json, *tab);
            if (thirdLevelTabs.Has(tab->group))
                json["facialFeaturesSubtypes"] = WriteThirdTabs(*tab, saveCurrent);
            if (const auto* tabSections = sections.Find(tab->group))
                json[SECTION_GROUPS[static_cast<size_t>(type)]] = WriteSections(*tabSections, "group");
            if (const auto* tabItems = items.Find(tab->group))
                json[ITEM_GROUPS[static_cast<size_t>(type)]] = WriteItems(*tabItems, "group", saveCurrent);
        }
    }
    tree.Add(JsonData::Object())["poses"] = WritePoses(poses);
    engine::files::Write(path, tree.Write());
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
