#include "client/scene/description/SCSceneModel.h"

#include "client/scene/description/Reading.h"
#include "engine/base/Crypto.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::JsonData;
using AssetType = SCAssetModel::AssetType;

namespace {

/// Returns a new random id, such as "0123abcd-4567-89ab-cdef-0123456789ab".
std::string NewId() {
    std::string id = engine::ToHex(engine::RandomBytes(16));
    for (const size_t hyphenPosition : {8, 13, 18, 23}) id.insert(hyphenPosition, 1, '-');
    return id;
}

/// Reads the member "assets" into a new `model`. If there is no such member, `model` stays as it is. Returns
/// false if the asset is invalid.
bool ParseAsset(const JsonData& json, std::shared_ptr<SCAssetModel>& model) {
    const JsonData* assets = json.GetValue("assets");
    if (!assets) return true;
    model = std::make_shared<SCAssetModel>();
    return model->Parse(*assets);
}

}  // namespace

// ---- Assets

bool SCAssetModel::Parse(const JsonData& json) {
    // Any other type counts as AssetBundle, the default.
    if (ReadLowerCase(json, "type") == "addressables") Type = AssetType::Addressable;
    Key = json.At("key").AsText();
    Path = json.At("path").AsText();
    return true;
}

JsonData SCAssetModel::Serialize() const {
    JsonData json;
    json["type"] = Type == AssetType::Addressable ? "addressables" : "asset_bundle";
    json["key"] = Key;
    json["path"] = Path;
    return json;
}

// ---- Components

bool SCComponentModel::Parse(const JsonData& json) {
    ID = json.At("id").AsText();
    Version = json.At("version").AsText();
    const JsonData* objectId = json.GetValue("objectID");
    ObjectID = objectId ? objectId->AsText() : NewId();
    // Only check that the member "type" exists: there is just one type.
    json.At("type").AsText();
    if (const JsonData* extra = json.GetValue("extra")) {
        constexpr int32_t NoItem = -1;
        *ExtraInfo = {.ItemType = extra->GetValue("itemType", NoItem),
                      .SubType = extra->GetValue("subType", NoItem)};
    }
    return ParseProperties(json, Properties);
}

void SCComponentModel::CopyTo(SCComponentModel& copy) const {
    copy.Type = Type;
    copy.ID = ID;
    copy.Version = Version;
    copy.IsOffline = IsOffline;
    copy.IsDisable = IsDisable;
    copy.Properties = CopyOf(Properties);
}

std::shared_ptr<SCModel> SCComponentModel::Clone() const {
    const auto copy = std::make_shared<SCComponentModel>();
    CopyTo(*copy);
    copy->ObjectID = NewId();
    // Both components share this object, so changing it changes both.
    copy->ExtraInfo = ExtraInfo;
    return copy;
}

JsonData SCComponentModel::Serialize() const {
    JsonData json;
    json["id"] = ID;
    json["version"] = Version;
    json["objectID"] = ObjectID;
    json["type"] = "general";
    JsonData& extra = json["extra"];
    extra["itemType"] = ExtraInfo->ItemType;
    extra["subType"] = ExtraInfo->SubType;
    SerializeProperties(Properties, json);
    return json;
}

bool SCGeneralComponentModel::Parse(const JsonData& json) {
    return ParseAsset(json, AssetModel) && SCComponentModel::Parse(json);
}

std::shared_ptr<SCModel> SCGeneralComponentModel::Clone() const {
    const auto copy = std::make_shared<SCGeneralComponentModel>();
    CopyTo(*copy);
    copy->AssetModel = CopyOf(AssetModel);
    return copy;
}

JsonData SCGeneralComponentModel::Serialize() const {
    JsonData json = SCComponentModel::Serialize();
    if (AssetModel) json["assets"] = AssetModel->Serialize();
    return json;
}

// ---- The space and the complete description

bool SCSpaceModel::Parse(const JsonData& json) {
    if (const JsonData* id = json.GetValue("id")) ID = id->AsText();
    return ParseAsset(json, AssetModel) && ParseProperties(json, Properties);
}

std::shared_ptr<SCModel> SCSpaceModel::Clone() const {
    const auto copy = std::make_shared<SCSpaceModel>();
    copy->ID = ID;
    copy->AssetModel = CopyOf(AssetModel);
    copy->Properties = CopyOf(Properties);
    return copy;
}

JsonData SCSpaceModel::Serialize() const {
    JsonData json;
    json["id"] = ID;
    if (AssetModel) json["assets"] = AssetModel->Serialize();
    SerializeProperties(Properties, json);
    return json;
}

/// Reads a complete scene description. Rejects it if any part is invalid, either by returning false or with a
/// JsonError.
bool SCSceneModel::Parse(const JsonData& json) {
    if (!json.IsObject()) throw engine::JsonError("A scene description must be an object");

    const JsonData* version = json.GetValue("version");
    const bool hasVersion = version && !version->AsText().empty();
    if (hasVersion) Version = version->AsText();

    const JsonData* space = json.GetValue("space");
    if (space) {
        const bool isValid = SpaceModel->Parse(*space);
        if (!isValid) return false;
    }

    for (const JsonData& element : ReadArray(json, "components")) {
        const bool isKnownType = ReadLowerCase(element, "type") == "general";
        if (!isKnownType) continue;

        const auto component = std::make_shared<SCGeneralComponentModel>();
        const bool isValid = component->Parse(element);
        if (!isValid) return false;
        ComponentModels.push_back(component);
    }
    return true;
}

std::shared_ptr<SCModel> SCSceneModel::Clone() const {
    const auto copy = std::make_shared<SCSceneModel>();
    copy->Version = Version;
    copy->SpaceModel = CopyOf(SpaceModel);
    for (const auto& component : ComponentModels) copy->ComponentModels.push_back(CopyOf(component));
    return copy;
}

JsonData SCSceneModel::Serialize() const {
    JsonData json;
    json["version"] = Version;
    json["space"] = SpaceModel->Serialize();
    // A description always has this list, even if it's empty.
    JsonData& components = json["components"];
    components = JsonData::Array();
    for (const auto& component : ComponentModels) {
        // Leave out components that the registry has disabled, so that saving the scene removes them.
        if (!component->IsDisable) components.Add(component->Serialize());
    }
    return json;
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
