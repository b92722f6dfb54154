#include <optional>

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
using Config::Define::Avatar::NAvatarEquipItem;
using engine::JsonData;

namespace {

constexpr std::string_view Prefix = "newstandard:";

/// Maximum size of an unpacked outfit in bytes. Real outfits take a few kilobytes.
constexpr size_t MaxBytes = 64 << 10;

/// The fields of a part's entry, in the order in which they're written.
enum OutfitField : size_t { WornIdField, OwnCopyField, BaseIdField, MaterialsField };

}  // namespace

// --- Packing

std::string AvatarClothingPropsManager::Compress(const std::string& value) {
    try {
        return engine::ToBase64(engine::GZip(value));
    } catch (const std::exception& error) {
        LoggerUtils::LogError("Can't compress a text: " + std::string(error.what()));
        // Decompress() rejects an empty text, so its readers notice the failure.
        return "";
    }
}

std::string AvatarClothingPropsManager::Decompress(const std::string& value) {
    return engine::RepairUtf8(engine::GUnzip(engine::FromBase64(value), MaxBytes));
}

// Packs the colours of an avatar's materials into a text.
std::string AvatarClothingPropsManager::ColorDict2CompressString(const Texts& coloursByMaterial) {
    JsonData colors = JsonData::Object();
    for (const auto& [material, color] : coloursByMaterial) colors[material] = color;
    JsonData json;
    json["colorDic"] = std::move(colors);
    const std::string text = json.Write();
    LoggerUtils::Log(text);
    return Compress(text);
}

// --- Writing an outfit

// Packs an outfit into a text. `baseItems` are worn underneath `wornItems`.
std::string AvatarClothingPropsManager::ItemDict2CompressString(const Worn& wornItems,
                                                                const Worn& baseItems) const {
    // The fields of each part's entry, in the order of OutfitField.
    engine::OrderedMap<int32_t, std::vector<std::string>> entries;
    for (const auto& [part, item] : wornItems) {
        const std::string wornId = engine::ToText(item.StaticID);
        const std::string ownCopy = engine::ToText(item.nID);
        entries.Set(part, {wornId, ownCopy, /*base item*/ "", engine::Join(item.modelMaterial, "|")});
    }

    // A part with a worn item has an entry already, which only gets the base item's id.
    for (const auto& [part, item] : baseItems) {
        const std::string baseId = engine::ToText(item.StaticID);
        if (std::vector<std::string>* entry = entries.Find(part))
            (*entry)[BaseIdField] = baseId;
        else
            entries.Set(part,
                        {/*worn item*/ "", /*own copy*/ "", baseId, engine::Join(item.modelMaterial, "|")});
    }

    JsonData outfit = JsonData::Object();
    for (const auto& [part, fields] : entries) outfit[engine::ToText(part)] = engine::Join(fields, ",");
    const std::string text = std::string(Prefix) + Compress(outfit.Write());
    LoggerUtils::Log("换装压缩字符:" + text);
    return text;
}

// --- Reading an outfit

namespace {

/// A part's entry in an outfit.
struct Slot {
    int32_t part = 0;
    /// `staticId`: the worn item. `ownId`: the player's own copy of this item. `baseId`: static id of the
    /// base item that is worn underneath. An id is 0 if it's missing in the text.
    uint64_t staticId = 0, ownId = 0, baseId = 0;
    std::vector<std::string> materials;
};

/// Reads a part's entry. Returns std::nullopt if the entry is invalid.
std::optional<Slot> ReadSlot(const std::string& partNumber, const std::string& entry) {
    const auto part = engine::ParseInteger<int32_t>(partNumber);
    const std::vector<std::string> fields = engine::Split(entry, ",");
    // The materials may be missing, the ids may not.
    const bool hasIds = fields.size() > BaseIdField;
    if (!part || !hasIds) return std::nullopt;

    const auto readId = [&fields](OutfitField field) {
        return engine::ParseInteger<uint64_t>(fields[field]).value_or(0);
    };
    Slot slot;
    slot.part = *part;
    slot.staticId = readId(WornIdField);
    slot.ownId = readId(OwnCopyField);
    slot.baseId = readId(BaseIdField);
    const bool hasMaterials = fields.size() > MaterialsField && !fields[MaterialsField].empty();
    if (hasMaterials) slot.materials = engine::Split(fields[MaterialsField], "|");
    return slot;
}

/// The valid entries of an outfit.
struct Slots {
    std::vector<Slot> list;
    /// Whether the text also has invalid entries.
    bool hasInvalid = false;
};

/// Unpacks the text of an outfit and reads its entries. Throws an exception if the whole text is invalid.
Slots ReadSlots(std::string text) {
    if (text.starts_with(Prefix)) text.erase(0, Prefix.size());
    const JsonData outfit = JsonData::Parse(AvatarClothingPropsManager::Decompress(text));
    if (!outfit.IsObject()) throw engine::JsonError("expected an object");

    Slots slots;
    for (const auto& [partNumber, entry] : outfit.Members()) {
        if (auto slot = ReadSlot(partNumber, entry.AsText()))
            slots.list.push_back(std::move(*slot));
        else
            slots.hasInvalid = true;
    }
    return slots;
}

/// Creates an item that an avatar wears. `ownId`: id of the player's own copy of this item, or 0.
/// `materials`: names of the item's materials.
AvatarEquipItem CreateWornItem(const AvatarClothingPropsManager& items, uint64_t staticId, uint64_t ownId,
                               const std::vector<std::string>& materials) {
    AvatarEquipItem item = items.CreateAvatarItemByStaticID(staticId);
    item.nID = ownId;
    item.modelMaterial = materials;
    return item;
}

/// Creates an item that an avatar wears, with its model for `gender`.
NAvatarEquipItem CreateWornItem(const QuickClothingPropsModelsConfig& models, uint64_t staticId,
                                AvatarGender gender) {
    NAvatarEquipItem item;
    item.StaticID = staticId;
    item.info = gender == AvatarGender::Female ? models.info1 : models.info2;
    return item;
}

}  // namespace

// Unpacks an outfit. Its items have the ids of their models, for both genders. Sets `isIdNotFound` to whether
// the text contains unknown items or invalid entries. Callers that write the outfit back later set
// `keepsUnknown`, so that it doesn't lose its unknown items.
EquipNetData AvatarClothingPropsManager::CompressString2ItemDict(const std::string& packedText,
                                                                 bool& isIdNotFound,
                                                                 bool keepsUnknown) const {
    isIdNotFound = false;
    const Slots slots = ReadSlots(packedText);
    if (slots.hasInvalid) isIdNotFound = true;

    const auto addItem = [&](Worn& items, const Slot& slot, uint64_t staticId, uint64_t ownId) {
        if (staticId == 0) return;
        const bool isUnknown = !staticIDInfoDict.Has(staticId);
        if (isUnknown) isIdNotFound = true;
        if (!isUnknown || keepsUnknown)
            items.Set(slot.part, CreateWornItem(*this, staticId, ownId, slot.materials));
    };
    // `baseDict` has the items that are worn underneath those in `itemDict`.
    EquipNetData outfit;
    for (const Slot& slot : slots.list) {
        addItem(outfit.itemDict, slot, slot.staticId, slot.ownId);
        addItem(outfit.baseDict, slot, slot.baseId, /*ownId=*/0);
    }
    return outfit;
}

// Unpacks an outfit for an avatar of that gender. Its items have the models themselves, where
// CompressString2ItemDict() has only their ids. Sets `isIdNotFound` to whether the text contains unknown
// items or invalid entries.
NewEquipNetData AvatarClothingPropsManager::NewCompressString2ItemDict(const std::string& packedText,
                                                                       bool& isIdNotFound,
                                                                       AvatarGender avatarGender) const {
    isIdNotFound = false;
    const Slots slots = ReadSlots(packedText);
    if (slots.hasInvalid) isIdNotFound = true;

    const auto addItem = [&](auto& items, int32_t part, uint64_t staticId) {
        if (staticId == 0) return;
        if (const auto* models = quickstaticIDInfoDict.Find(staticId))
            items.Set(part, CreateWornItem(*models, staticId, avatarGender));
        else
            isIdNotFound = true;
    };
    // `baseDict` has the items that are worn underneath those in `itemDict`.
    NewEquipNetData outfit;
    for (const Slot& slot : slots.list) {
        addItem(outfit.itemDict, slot.part, slot.staticId);
        addItem(outfit.baseDict, slot.part, slot.baseId);
    }
    return outfit;
}

// --- Parts

// Returns `dict` without the parts where nothing is worn. In spite of the name, compresses nothing.
AvatarClothingPropsManager::Texts AvatarClothingPropsManager::ZipPartDict(const Texts& dict) {
    Texts worn;
    for (const auto& [part, state] : dict) {
        if (state != BaseAvatarEquipmentData::Nothing) worn.Set(part, state);
    }
    return worn;
}

// Undoes ZipPartDict(): returns `dict` with the missing parts, where nothing is worn.
AvatarClothingPropsManager::Texts AvatarClothingPropsManager::ReZipPartDict(const Texts& dict) {
    Texts all = dict;
    // NullPartDict() lists the parts of the latest avatars. Their initial states don't matter here.
    for (const auto& [part, initialState] : BaseAvatarEquipmentData::NullPartDict()) {
        if (!all.Has(part)) all.Set(part, BaseAvatarEquipmentData::Nothing);
    }
    return all;
}

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
