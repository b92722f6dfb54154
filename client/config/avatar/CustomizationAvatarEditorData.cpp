#include "client/config/avatar/CustomizationAvatarEditorData.h"

#include <algorithm>

#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;
using engine::JsonError;
using engine::Vector3;

namespace {

constexpr const char* MissingText = CustomizationAvatarEditorData::DEFAULT_STRING_VALUE;

std::string TextOf(const JsonData& json, const char* key) { return json.GetValue(key, MissingText); }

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

std::shared_ptr<std::vector<std::string>> SplitList(const std::string& text) {
    return std::make_shared<std::vector<std::string>>(engine::Split(text, ","));
}

/// Creates a section that has only its tab and its type, without an icon, model or camera.
std::shared_ptr<SectionData> MakeSection(const std::string& group, TabLevel level, const JsonData& json) {
    const auto section = std::make_shared<SectionData>();
    section->tabLevel = level;
    section->group = group;
    section->type = ReadType<SectionType>(json);
    return section;
}

template <typename Map, typename Key, typename Value>
void AddOrThrow(Map& map, const Key& key, Value value) {
    if (map.Has(key)) throw JsonError("a group has two lists");
    map.Set(key, std::move(value));
}

}  // namespace

/// Reads the avatar editor's tabs, with what they contain, and its poses.
void CustomizationAvatarEditorData::ParseJson(const std::string& jsonStr) {
    backupJsonData = jsonStr;
    const JsonData tree = JsonData::Parse(jsonStr);
    const std::vector<JsonData>& groups = tree.Elements();
    if (groups.empty()) throw JsonError("the poses are missing");

    // The last group has the poses. Each of the others has the tabs of one EditorType, in that order.
    for (size_t i = 0; i + 1 < groups.size(); ++i) {
        if (i < ITEM_GROUPS.size())
            InitGroup(static_cast<EditorType>(i), groups[i]);
        else if (groups[i].Count() > 0)
            throw JsonError("there are more groups than the client knows");
    }
    InitPoses(groups.back());
}

void CustomizationAvatarEditorData::ResetData() {
    // `bones` doesn't have to be cleared, since ParseJson() adds only names that it lacks.
    secondLevelTabs = {};
    thirdLevelTabs = fourthLevelTabs = {};
    items = {};
    sections = {};
    poses.clear();
    // Pass a copy, since ParseJson() assigns its argument to `backupJsonData`.
    ParseJson(std::string(backupJsonData));
}

/// Reads the second-level tabs of one EditorType, and everything below them.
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

    const bool hasThirdTabs = type == EditorType::Hair || type == EditorType::FacialFeatures;
    if (!hasThirdTabs) return;
    for (const auto& [key, json] : tabs.Members()) InitThirdTabs(key, json);
}

/// Reads the third-level tabs below a second-level tab, and everything below them. `parentKey`: JSON key of
/// the second-level tab.
void CustomizationAvatarEditorData::InitThirdTabs(const std::string& parentKey, const JsonData& parent) {
    const JsonData* tabs = parent.GetValue("facialFeaturesSubtypes");
    if (!tabs) return;
    List<TabData> list;
    for (const JsonData& json : tabs->Elements()) {
        const auto tab = std::make_shared<TabData>();
        tab->level = TabLevel::ThirdLevel;
        tab->group = TextOf(json, "subtype");
        tab->name = TextOf(json, "name");
        InitCameras(*tab, json);
        list.push_back(tab);
        InitSections(tab->group, TabLevel::ThirdLevel, json, "facialFeaturesSections");
        InitFourthTabs(tab->group, json);
    }
    AddOrThrow(thirdLevelTabs, parentKey, std::move(list));
}

/// Reads the fourth-level tabs below a third-level tab, with their items. `parentGroup`: `group` of the
/// third-level tab.
void CustomizationAvatarEditorData::InitFourthTabs(const std::string& parentGroup, const JsonData& parent) {
    const JsonData* tabs = parent.GetValue("facialFeaturesTabs");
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
    // If two third-level tabs have the same `group`, the later one's list counts.
    fourthLevelTabs.Set(parentGroup, std::move(list));
}

/// Reads the sliders and palettes of a tab. `group`: the tab's key. `key`: JSON key of the list.
void CustomizationAvatarEditorData::InitItems(const std::string& group, const JsonData& tab,
                                              const char* key) {
    const JsonData* rows = tab.GetValue(key);
    if (!rows) return;

    List<ItemData> list;
    for (const JsonData& json : rows->Elements()) {
        const auto item = std::make_shared<ItemData>();
        item->group = group;
        item->type = ReadType<ItemType>(json);
        item->name = TextOf(json, "name");
        // `dataCurrent` keeps the loaded value when the user changes `current`.
        item->current = item->dataCurrent = TextOf(json, "current");
        item->infoMin = TextOf(json, "infoMin");
        item->infoMax = TextOf(json, "infoMax");
        item->rangeMin = json.GetValue("rangeMin", DEFAULT_INT_VALUE);
        item->rangeMax = json.GetValue("rangeMax", DEFAULT_INT_VALUE);
        item->modelDataID = json.GetValue("modelDataID", DEFAULT_INT_VALUE);
        item->paletteon = json.GetValue("paletteon", DEFAULT_INT_VALUE);

        // The values to choose from begin with the loaded one.
        const std::string variants = TextOf(json, "sections");
        if (variants != MissingText) item->sections = SplitList(item->current + "," + variants);
        const std::string materials = TextOf(json, "materials");
        if (materials != MissingText)
            item->materials = SplitList(materials);
        else  // Not null, which Equals() treats as equal to any materials.
            item->materials = std::make_shared<std::vector<std::string>>();
        list.push_back(item);
    }
    AddOrThrow(items, group, std::move(list));
}

/// Reads the variants and models from which the user chooses in a tab. `group`: the tab's key. `key`: JSON
/// key of the list.
void CustomizationAvatarEditorData::InitSections(const std::string& group, TabLevel level,
                                                 const JsonData& tab, const char* key) {
    const JsonData* rows = tab.GetValue(key);
    if (!rows) return;

    List<SectionData> list;
    // The list begins with a section that no row describes: it stands for the whole part, instead of one
    // variant. It has the first row's type and index 0, so the indices of the rows are raised by 1.
    if (rows->Count() > 0) list.push_back(MakeSection(group, level, rows->Elements().front()));
    for (const JsonData& json : rows->Elements()) {
        const auto section = MakeSection(group, level, json);
        section->index = json.GetValue("index", DEFAULT_INT_VALUE) + 1;
        section->icon = TextOf(json, "icon");
        section->modelPath = TextOf(json, "modelPath");
        section->materialPath = TextOf(json, "materialPath");
        section->masterName = TextOf(json, "masterName");
        InitCameras(*section, json);
        list.push_back(section);
    }
    AddOrThrow(sections, group, std::move(list));
}

/// Reads the poses that the editor offers. `lastGroup`: the last element of the table, which has the poses
/// instead of tabs.
void CustomizationAvatarEditorData::InitPoses(const JsonData& lastGroup) {
    const JsonData* list = lastGroup.At("poses").GetValue("PoseItems");
    if (!list) return;
    for (const JsonData& json : list->Elements()) {
        poses.push_back(std::make_shared<PoseData>(
            PoseData{TextOf(json, "name"), TextOf(json, "icon"), TextOf(json, "animation")}));
    }
}

void CustomizationAvatarEditorData::InitCameras(CommonData& data, const JsonData& json) {
    const CommonData::Camera forScreen = ReadCamera(json, SCREEN_CAMERA);
    const CommonData::Camera forHeadset = ReadCamera(json, VR_CAMERA);
    data.SetCamera(forScreen, forHeadset);
}

/// Reads the camera for screens or for headsets, whose JSON keys differ. Also adds the camera's bone to
/// `bones`.
CommonData::Camera CustomizationAvatarEditorData::ReadCamera(const JsonData& json, const CameraKeys& keys) {
    const auto camera = std::make_shared<CameraData>();
    camera->scale = ParseNumber<float>(json.GetValue(keys.scale, "0"));
    camera->position = VectorOf(json, keys.position);
    camera->bones = TextOf(json, keys.bones);
    AddCameraBone(camera->bones);
    constexpr int32_t NoView = -1;
    camera->view = static_cast<float>(json.GetValue(keys.view, NoView));
    camera->rotation = VectorOf(json, keys.rotation);
    return camera;
}

/// Adds a bone to `bones`, unless it's missing in the text or already listed.
void CustomizationAvatarEditorData::AddCameraBone(const std::string& bone) {
    const bool isListed = std::ranges::find(bones, bone) != bones.end();
    if (bone != MissingText && !isListed) bones.push_back(bone);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
