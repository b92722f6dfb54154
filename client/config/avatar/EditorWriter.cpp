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

/// Returns the text in the composed Unicode form (NFC), which code that compares names expects. Some
/// keyboards produce other forms.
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

void WriteCamera(JsonData& json, const CommonData::Camera& camera, const CameraKeys& keys) {
    if (!camera) return;
    if (camera->scale != 0) json[keys.scale] = engine::ToText(camera->scale);
    WriteVector(json, keys.position, camera->position);
    if (!camera->bones.empty()) WriteText(json, keys.bones, camera->bones);
    if (camera->view != -1) json[keys.view] = static_cast<int32_t>(camera->view);
    WriteVector(json, keys.rotation, camera->rotation);
}

void WriteCameras(JsonData& json, const CommonData& data) {
    WriteCamera(json, data.camera, CustomizationAvatarEditorData::SCREEN_CAMERA);
    WriteCamera(json, data.vrCamera, CustomizationAvatarEditorData::VR_CAMERA);
}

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
        // Skip the first text, which is the item's own value: ParseJson() adds it again.
        if (item->sections && !item->sections->empty())
            json["sections"] = engine::Join({item->sections->begin() + 1, item->sections->end()}, ",");
        if (item->modelDataID != 0) json["modelDataID"] = item->modelDataID;
        if (item->materials && !item->materials->empty())
            json["materials"] = engine::Join(*item->materials, ",");
        if (item->paletteon != 0) json["paletteon"] = item->paletteon;
    }
    return list;
}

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

JsonData CustomizationAvatarEditorData::WriteSubtypes(const TabData& parent, bool saveCurrent) const {
    JsonData list = JsonData::Array();
    const List<TabData>* subtypes = thirdLevelTabs.Find(parent.group);
    if (!subtypes) return list;
    for (const auto& subtype : *subtypes) {
        JsonData& json = list.Add(JsonData::Object());
        json["group"] = parent.group;
        json["subtype"] = subtype->group;
        json["name"] = subtype->name;
        WriteCameras(json, *subtype);
        if (const auto* variants = sections.Find(subtype->group); variants && !variants->empty())
            json["facialFeaturesSections"] = WriteSections(*variants, "subtype");
        if (fourthLevelTabs.Has(subtype->group))
            json["facialFeaturesTabs"] = WriteFourthTabs(*subtype, saveCurrent);
    }
    return list;
}

JsonData CustomizationAvatarEditorData::WriteFourthTabs(const TabData& subtype, bool saveCurrent) const {
    JsonData list = JsonData::Array();
    for (const auto& tab : fourthLevelTabs.At(subtype.group)) {
        JsonData& json = list.Add(JsonData::Object());
        json["subtype"] = subtype.group;
        json["tabType"] = tab->group;
        json["name"] = tab->name;
        if (const auto* offered = items.Find(tab->group); offered && !offered->empty())
            json["facialFeaturesItems"] = WriteItems(*offered, "tabType", saveCurrent);
    }
    return list;
}

void CustomizationAvatarEditorData::SerializeToJson(bool saveCurrent) const {
    SerializeToJson(engine::folders::Persistent() + "/CustomizationAvatarEditor.json", saveCurrent);
}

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
                json["facialFeaturesSubtypes"] = WriteSubtypes(*tab, saveCurrent);
            if (const auto* variants = sections.Find(tab->group))
                json[SECTION_GROUPS[static_cast<size_t>(type)]] = WriteSections(*variants, "group");
            if (const auto* offered = items.Find(tab->group))
                json[ITEM_GROUPS[static_cast<size_t>(type)]] = WriteItems(*offered, "group", saveCurrent);
        }
    }
    tree.Add(JsonData::Object())["poses"] = WritePoses(poses);
    engine::files::Write(path, tree.Write());
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
