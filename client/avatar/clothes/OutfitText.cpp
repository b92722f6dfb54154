#include "client/avatar/clothes/AvatarClothingPropsManager.h"
#include "client/avatar/clothes/EquipmentData.h"
#include "client/framework/LoggerUtils.h"
#include "engine/base/Crypto.h"

// An outfit is written as a compressed JSON object such as {"102":"501,77,901,a|b"}. Each key is the number
// of an avatar part. Each value has four fields: static id of the worn item, id of the player's own copy of
// it, static id of the base item that is worn underneath, and the materials.

namespace Telvo::Zuzi::QEL::Avatar::Protocol {

using Abstract::BaseAvatarEquipmentData;
using APPFramework::Utility::LoggerUtils;
using engine::JsonData;

namespace {

constexpr std::string_view Prefix = "newstandard:";

/// Maximum size of an unpacked outfit in bytes. Real outfits take a few kilobytes.
constexpr size_t MaxBytes = 64 << 10;

}  // namespace

// --- Packing

std::string AvatarClothingPropsManager::Compress(const std::string& value) {
    try {
        return engine::ToBase64(engine::GZip(value));
    } catch (const std::exception& error) {
        LoggerUtils::LogError("Can't compress a text: " + std::string(error.what()));
        return "";
    }
}

std::string AvatarClothingPropsManager::Decompress(const std::string& value) {
    return engine::RepairUtf8(engine::GUnzip(engine::FromBase64(value), MaxBytes));
}

std::string AvatarClothingPropsManager::ColorDict2CompressString(const Texts& colorDict) {
    JsonData colors = JsonData::Object();
    for (const auto& [material, color] : colorDict) colors[material] = color;
    JsonData json;
    json["colorDic"] = std::move(colors);
    const std::string text = json.Write();
    LoggerUtils::Log(text);
    return Compress(text);
}

// --- Writing an outfit

std::string AvatarClothingPropsManager::ItemDict2CompressString(const Worn& equipdict,
                                                                const Worn& baseItemDict) const {
    // The fields of each part's entry: static id of the item, id of the player's own copy, static id of the
    // base item, and the materials.
    engine::OrderedMap<int32_t, std::vector<std::string>> slots;
    for (const auto& [part, item] : equipdict) {
        slots.Set(part, {engine::ToText(item.StaticID), engine::ToText(item.nID), "",
                         engine::Join(item.modelMaterial, "|")});
    }
    for (const auto& [part, item] : baseItemDict) {
        const std::string id = engine::ToText(item.StaticID);
        if (auto* worn = slots.Find(part))
            (*worn)[2] = id;
        else
            slots.Set(part, {"", "", id, engine::Join(item.modelMaterial, "|")});
    }
    JsonData outfit = JsonData::Object();
    for (const auto& [part, fields] : slots) outfit[engine::ToText(part)] = engine::Join(fields, ",");
    const std::string text = std::string(Prefix) + Compress(outfit.Write());
    LoggerUtils::Log("换装压缩字符:" + text);
    return text;
}

// --- Reading an outfit

namespace {

struct Slot {
    int32_t part = 0;
    /// `staticId`: the worn item. `ownId`: the player's own copy of this item. `baseId`: static id of the
    /// base item that is worn underneath. An id is 0 if it's missing in the text.
    uint64_t staticId = 0, ownId = 0, baseId = 0;
    std::vector<std::string> materials;
};

/// Reads the entries of an outfit. Skips invalid entries, and sets `isIdNotFound` to whether there were any.
std::vector<Slot> ReadSlots(std::string text, bool& isIdNotFound) {
    isIdNotFound = false;
    if (text.starts_with(Prefix)) text.erase(0, Prefix.size());
    const JsonData outfit = JsonData::Parse(AvatarClothingPropsManager::Decompress(text));
    if (!outfit.IsObject()) throw engine::JsonError("expected an object");
    std::vector<Slot> slots;
    for (const auto& [name, value] : outfit.Members()) {
        const auto part = engine::ParseInteger<int32_t>(name);
        const std::vector<std::string> fields = engine::Split(value.AsText(), ",");
        if (!part || fields.size() < 3) {
            isIdNotFound = true;
            continue;
        }
        const auto id = [&fields](size_t i) { return engine::ParseInteger<uint64_t>(fields[i]).value_or(0); };
        Slot& slot = slots.emplace_back(Slot{*part, id(0), id(1), id(2), {}});
        if (fields.size() > 3 && !fields[3].empty()) slot.materials = engine::Split(fields[3], "|");
    }
    return slots;
}

}  // namespace

EquipNetData AvatarClothingPropsManager::CompressString2ItemDict(const std::string& compressStr,
                                                                 bool& isIdNotFound,
                                                                 bool keepsUnknown) const {
    EquipNetData outfit;
    for (const Slot& slot : ReadSlots(compressStr, isIdNotFound)) {
        const auto put = [&](Worn& dict, uint64_t staticId, uint64_t ownId) {
            if (!staticId) return;
            if (!staticIDInfoDict.Has(staticId)) {
                isIdNotFound = true;
                if (!keepsUnknown) return;
            }
            AvatarEquipItem item = CreateAvatarItemByStaticID(staticId);
            item.nID = ownId;
            item.modelMaterial = slot.materials;
            dict.Set(slot.part, std::move(item));
        };
        put(outfit.itemDict, slot.staticId, slot.ownId);
        put(outfit.baseDict, slot.baseId, 0);
    }
    return outfit;
}

NewEquipNetData AvatarClothingPropsManager::NewCompressString2ItemDict(const std::string& compressStr,
                                                                       bool& isIdNotFound,
                                                                       AvatarGender avatarGender) const {
    NewEquipNetData outfit;
    for (const Slot& slot : ReadSlots(compressStr, isIdNotFound)) {
        const auto put = [&](auto& dict, uint64_t staticId) {
            if (!staticId) return;
            const QuickClothingPropsModelsConfig* models = quickstaticIDInfoDict.Find(staticId);
            if (!models) {
                isIdNotFound = true;
                return;
            }
            dict.Set(slot.part,
                     {0, staticId, avatarGender == AvatarGender::Female ? models->info1 : models->info2});
        };
        put(outfit.itemDict, slot.staticId);
        put(outfit.baseDict, slot.baseId);
    }
    return outfit;
}

// --- Parts

AvatarClothingPropsManager::Texts AvatarClothingPropsManager::ZipPartDict(const Texts& dict) {
    Texts worn;
    for (const auto& [part, state] : dict) {
        if (state != BaseAvatarEquipmentData::Nothing) worn.Set(part, state);
    }
    return worn;
}

AvatarClothingPropsManager::Texts AvatarClothingPropsManager::ReZipPartDict(const Texts& dict) {
    Texts all = dict;
    for (const auto& [part, state] : BaseAvatarEquipmentData::NullPartDict()) {
        if (!all.Has(part)) all.Set(part, BaseAvatarEquipmentData::Nothing);
    }
    return all;
}

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
