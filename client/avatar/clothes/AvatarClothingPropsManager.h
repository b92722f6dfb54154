#pragma once

#include <string>
#include <vector>

#include "client/config/avatar/AvatarDefine.h"
#include "client/config/avatar/CustomizationAvatarModelData.h"
#include "client/config/avatar/EquipmentRecords.h"
#include "client/framework/Singleton.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Avatar::Protocol {

using Config::Define::Avatar::AvatarEquipItem;
using Config::Define::Avatar::AvatarGender;
using Config::Define::Avatar::ClothingPropsModelsConfig;
using Config::Define::Avatar::EquipInitItem;
using Config::Define::Avatar::EquipNetData;
using Config::Define::Avatar::ModelEquipmentPartsSave;
using Config::Define::Avatar::ModelInfoSave;
using Config::Define::Avatar::NewEquipNetData;
using Config::Define::Avatar::QuickClothingPropsModelsConfig;
using Config::Define::Avatar::QuickModelInfo;

/// All items that avatars can wear: the server's list of items, and the shipped table of their models. Also
/// converts outfits to and from text; see OutfitText.cpp. Outfits refer to items by static id, which is the
/// same for every player's copy of an item.
///
/// Functions that take a gender treat everything but AvatarGender::Female as male. Main thread only.
class AvatarClothingPropsManager : public VR::Singleton<AvatarClothingPropsManager> {
public:
    template <typename T>
    using ById = engine::OrderedMap<std::string, T>;
    template <typename T>
    using ByStaticId = engine::OrderedMap<uint64_t, T>;
    using Texts = ById<std::string>;
    using Worn = engine::OrderedMap<int32_t, AvatarEquipItem>;

    ByStaticId<ClothingPropsModelsConfig> staticIDInfoDict;
    /// Each item with its two models, one for women and one for men. If there is no model for a gender, the
    /// `id` of that model is empty.
    ByStaticId<QuickClothingPropsModelsConfig> quickstaticIDInfoDict;
    ById<QuickModelInfo> quicModelDict;
    ById<std::shared_ptr<const ModelInfoSave>> saveModelDict;

    /// Starts loading the list of items and the table of models, and returns at once. Retries until both have
    /// been loaded.
    void Init();
    /// Starts reloading the table of models. Call this after a content update, which may have changed it.
    void LoadSaveInfos();
    /// Returns the address of the list of items. With the date "0", the server lists all items, not only
    /// those that changed recently.
    static std::string GetEquipmentConfig(const std::string& dateTime, const std::string& testStatus,
                                          const std::string& dataStatus = "online");

    // --- Models

    /// Returns the model with that id, or null.
    std::shared_ptr<const ModelInfoSave> FindSaveInfo(const std::string& modelId) const;
    /// Returns the models with these ids. Skips unknown ids.
    std::vector<std::shared_ptr<const ModelInfoSave>> FindSaveInfos(
        const std::vector<std::string>& modelIds) const;
    /// Returns the first of the item's models whose `partsList` contains the part `partId`, or null if there
    /// is none. A `partsList` also contains parts that the model doesn't cover.
    std::shared_ptr<const ModelInfoSave> FindModelInfoSaveByPartID(const AvatarEquipItem& item,
                                                                   const std::string& partId,
                                                                   AvatarGender gender) const;

    /// Returns the avatar parts that the item's models for `gender` cover.
    std::vector<ModelEquipmentPartsSave> GetMoXingZhanWei(const AvatarEquipItem& item,
                                                          AvatarGender gender) const;
    /// Returns the ids of the avatar parts that the item covers and where it takes precedence over other
    /// items.
    std::vector<std::string> GetMoXingZhanWeiHeightIDs(const AvatarEquipItem& item,
                                                       AvatarGender gender) const;
    /// Returns the ids of the avatar parts that the item covers, but where other items take precedence.
    std::vector<std::string> GetMoXingZhanWeiLowIDs(const AvatarEquipItem& item, AvatarGender gender) const;

    // --- Items

    /// The next two functions get or set the ids of the item's models for `gender`, separated by ";".
    static const std::string& GetEquipModelResId(const AvatarEquipItem& item, AvatarGender gender);
    static AvatarEquipItem& SetEquipModelResId(AvatarEquipItem& item, const std::string& resIds,
                                               AvatarGender gender);
    /// Creates the item with that static id. If the id is unknown, the item has no models.
    AvatarEquipItem CreateAvatarItemByStaticID(uint64_t staticID) const;
    /// Creates an item from its values. `nID`: id of the player's own copy. `model1` and `model2`: ids of the
    /// models for women and for men. The client doesn't use the other models.
    static AvatarEquipItem Config2AvatarEquipItem(uint64_t nID, uint64_t staticID, int32_t equipType,
                                                  const std::string& model1, const std::string& model2,
                                                  const std::string& model3, const std::string& model4,
                                                  const std::string& model5, const std::string& model6);
    /// Returns the ids of the items that the ready-made avatar `avatarId` wears. Returns an empty list if
    /// `itemsByAvatar` is null or doesn't contain this avatar.
    static std::vector<std::string> GetInitPartId(
        int32_t avatarId, const std::map<int32_t, std::vector<EquipInitItem>>* itemsByAvatar);

    // --- Outfits as texts. A text may come from another player. So the functions that read it throw a
    // std::runtime_error if it's invalid, or if it unpacks to more than any real outfit needs.

    std::string ItemDict2CompressString(const Worn& wornItems, const Worn& baseItems) const;
    /// Reads an outfit from a text. Skips invalid entries and unknown items, and sets `isIdNotFound` to
    /// whether there were any. With `keepsUnknown`, unknown items stay in the outfit, but without models. Use
    /// this if the outfit will be written back later.
    EquipNetData CompressString2ItemDict(const std::string& packedText, bool& isIdNotFound,
                                         bool keepsUnknown = false) const;
    /// Reads an outfit from a text, as CompressString2ItemDict() does, but returns each item with its model
    /// for `avatarGender`. Always skips unknown items.
    NewEquipNetData NewCompressString2ItemDict(const std::string& packedText, bool& isIdNotFound,
                                               AvatarGender avatarGender) const;
    /// Returns the colours of materials as a compressed text.
    static std::string ColorDict2CompressString(const Texts& coloursByMaterial);
    /// Compresses a text and encodes it as Base64. Returns an empty string if that fails.
    static std::string Compress(const std::string& value);
    static std::string Decompress(const std::string& value);

    // `dict`: the state of each avatar part, by part number. ZipPartDict() returns the map without the parts
    // where nothing is worn. ReZipPartDict() adds these parts again.
    static Texts ZipPartDict(const Texts& dict);
    static Texts ReZipPartDict(const Texts& dict);

private:
    engine::Task<> Polling();
    void ParseItems(const std::string& reply);
    engine::Task<> LoadModels();
    void ParseModels(const std::string& table);
    void AddModel(const engine::JsonData& json);
    void JoinItemsWithModels();
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
