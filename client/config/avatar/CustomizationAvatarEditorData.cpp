#include "client/config/avatar/CustomizationAvatarEditorData.h"

#include <algorithm>

#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;
using engine::JsonError;
using engine::Vector3;

namespace {

constexpr const char* None = CustomizationAvatarEditorData::DEFAULT_STRING_VALUE;

std::string TextOf(const JsonData& json, const char* key) { return json.GetValue(key, None); }

/// Reads a vector like "1|2|3", or "1,2,3" as SerializeToJson() writes it. Returns a zero vector unless the
/// text has three parts.
Vector3 VectorOf(const JsonData& json, const char* key) {
    const std::string text = json.GetValue(key, "0");
    const char* separator = text.find('|') == text.npos ? "," : "|";
    const std::vector<std::string> parts = engine::Split(text, separator);
    if (parts.size() != 3) return {};
    return {ParseNumber<float>(parts[0]), ParseNumber<float>(parts[1]), ParseNumber<float>(parts[2])};
}

template <typename E>
E ReadType(const JsonData& json) {
    const std::string name = json.GetValue("type", "");
    const auto value = engine::EnumByName<E>(name);
    if (!value) throw JsonError("no type is named \"" + name + "\"");
    return *value;
}

template <typename Map, typename Key, typename Value>
void AddOrThrow(Map& map, const Key& key, Value value) {
    if (map.Has(key)) throw JsonError("a group has two lists");
    map.Set(key, std::move(value));
}

}  // namespace

void CustomizationAvatarEditorData::ParseJson(const std::string& jsonStr) {
    backupJsonData = jsonStr;
    const JsonData tree = JsonData::Parse(jsonStr);
    const std::vector<JsonData>& groups = tree.Elements();
    if (groups.empty()) throw JsonError("the poses are missing");
    for (size_t i = 0; i + 1 < groups.size(); ++i) {
        if (i < ITEM_GROUPS.size())
            InitGroup(static_cast<EditorType>(i), groups[i]);
        else if (groups[i].Count() > 0)
            throw JsonError("there are more groups than the client knows");
    }
    InitPoses(groups.back());
}

void CustomizationAvatarEditorData::ResetData() {
    secondLevelTabs = {};
    thirdLevelTabs = fourthLevelTabs = {};
    items = {};
    sections = {};
    poses.clear();
    ParseJson(std::string(backupJsonData));
}

void CustomizationAvatarEditorData::InitGroup(EditorType type, const JsonData& tabs) {
    List<TabData> list;
    for (const auto& [key, json] : tabs.Members()) {
        const auto tab = std::make_shared<TabData>();
        tab->level = TabLevel::SecondLevel;
        tab->group = TextOf(json, "group");
        tab->name = TextOf(json, "name");
        tab->icon = TextOf(json, "icon");
        InitCameras(*tab, json);
        list.push_back(tab);
        InitItems(tab->group, json, ITEM_GROUPS[static_cast<size_t>(type)]);
        InitSections(tab->group, TabLevel::SecondLevel, json, SECTION_GROUPS[static_cast<size_t>(type)]);
    }
    secondLevelTabs.Set(type, std::move(list));
    if (type != EditorType::Hair && type != EditorType::FacialFeatures) return;
    for (const auto& [key, json] : tabs.Members()) InitSubtypes(key, json);
}

void CustomizationAvatarEditorData::InitSubtypes(const std::string& key, const JsonData& tab) {
    const JsonData* subtypes = tab.GetValue("facialFeaturesSubtypes");
    if (!subtypes) return;
    List<TabData> list;
    for (const JsonData& json : subtypes->Elements()) {
        const auto third = std::make_shared<TabData>();
        third->level = TabLevel::ThirdLevel;
        third->group = TextOf(json, "subtype");
        third->name = TextOf(json, "name");
        InitCameras(*third, json);
        list.push_back(third);
        InitSections(third->group, TabLevel::ThirdLevel, json, "facialFeaturesSections");
        InitFourthTabs(third->group, json);
    }
    AddOrThrow(thirdLevelTabs, key, std::move(list));
}

void CustomizationAvatarEditorData::InitFourthTabs(const std::string& group, const JsonData& subtype) {
    const JsonData* tabs = subtype.GetValue("facialFeaturesTabs");
    if (!tabs) return;
    List<TabData> list;
    for (const JsonData& json : tabs->Elements()) {
        const auto tab = std::make_shared<TabData>();
        tab->level = TabLevel::FourchLevel;
        // In texts from SerializeToJson(), "tabType" is this tab's key, and "subtype" the key of its parent
        // tab. In other texts, "subtype" is this tab's key.
        tab->group = json.GetValue("tabType") ? TextOf(json, "tabType") : TextOf(json, "subtype");
        tab->name = TextOf(json, "name");
        list.push_back(tab);
        InitItems(tab->group, json, "facialFeaturesItems");
    }
    fourthLevelTabs.Set(group, std::move(list));
}

void CustomizationAvatarEditorData::InitItems(const std::string& group, const JsonData& tab,
                                              const char* key) {
    const JsonData* rows = tab.GetValue(key);
    if (!rows) return;
    const auto split = [](const std::string& text) {
        return std::make_shared<std::vector<std::string>>(engine::Split(text, ","));
    };
    List<ItemData> list;
    for (const JsonData& json : rows->Elements()) {
        const auto item = std::make_shared<ItemData>();
        item->group = group;
        item->type = ReadType<ItemType>(json);
        item->name = TextOf(json, "name");
        item->current = item->dataCurrent = TextOf(json, "current");
        item->infoMin = TextOf(json, "infoMin");
        item->infoMax = TextOf(json, "infoMax");
        item->rangeMin = json.GetValue("rangeMin", DEFAULT_INT_VALUE);
        item->rangeMax = json.GetValue("rangeMax", DEFAULT_INT_VALUE);
        item->modelDataID = json.GetValue("modelDataID", DEFAULT_INT_VALUE);
        item->paletteon = json.GetValue("paletteon", DEFAULT_INT_VALUE);
        const std::string variants = TextOf(json, "sections"), materials = TextOf(json, "materials");
        if (variants != None) item->sections = split(item->current + "," + variants);
        item->materials = materials == None ? std::make_shared<std::vector<std::string>>() : split(materials);
        list.push_back(item);
    }
    AddOrThrow(items, group, std::move(list));
}

void CustomizationAvatarEditorData::InitSections(const std::string& group, TabLevel level,
                                                 const JsonData& tab, const char* key) {
    const JsonData* rows = tab.GetValue(key);
    if (!rows) return;
    List<SectionData> list;
    const auto add = [&](const JsonData& json) -> SectionData& {
        const auto section = std::make_shared<SectionData>();
        section->tabLevel = level;
        section->group = group;
        section->type = ReadType<SectionType>(json);
        list.push_back(section);
        return *section;
    };
    if (rows->Count() > 0) add(rows->Elements().front());
    for (const JsonData& json : rows->Elements()) {
        SectionData& section = add(json);
        section.index = json.GetValue("index", DEFAULT_INT_VALUE) + 1;
        section.icon = TextOf(json, "icon");
        section.modelPath = TextOf(json, "modelPath");
        section.materialPath = TextOf(json, "materialPath");
        section.masterName = TextOf(json, "masterName");
        InitCameras(section, json);
    }
    AddOrThrow(sections, group, std::move(list));
}

void CustomizationAvatarEditorData::InitPoses(const JsonData& last) {
    const JsonData* list = last.At("poses").GetValue("PoseItems");
    if (!list) return;
    for (const JsonData& json : list->Elements()) {
        poses.push_back(std::make_shared<PoseData>(
            PoseData{TextOf(json, "name"), TextOf(json, "icon"), TextOf(json, "animation")}));
    }
}

void CustomizationAvatarEditorData::InitCameras(CommonData& data, const JsonData& json) {
    const auto read = [&](const char* scale, const char* position, const char* frame, const char* view,
                          const char* rotation) {
        const auto camera = std::make_shared<CameraData>();
        camera->scale = ParseNumber<float>(json.GetValue(scale, "0"));
        camera->position = VectorOf(json, position);
        camera->bones = TextOf(json, frame);
        if (camera->bones != None && std::ranges::count(bones, camera->bones) == 0)
            bones.push_back(camera->bones);
        camera->view = static_cast<float>(json.GetValue(view, -1));
        camera->rotation = VectorOf(json, rotation);
        return camera;
    };
    const auto screen = read("camScale", "camPos", "camBones", "camView", "camRotation");
    data.SetCamera(screen, read("vrCamScale", "vrCamPos", "vrCamBones", "vrCamView", "vrcamRotation"));
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
