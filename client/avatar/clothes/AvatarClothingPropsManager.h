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

/// Everything that avatars can wear: the back end's list of items, and the shipped table of their models.
/// Also reads and writes outfits, which name items by static id; see OutfitText.cpp.
///
/// Whatever takes a gender counts all but women as men. Main thread only.
class AvatarClothingPropsManager : public VR::Singleton<AvatarClothingPropsManager> {
public:
    template <typename T>
    using ById = engine::OrderedMap<std::string, T>;
    template <typename T>
    using ByStaticId = engine::OrderedMap<uint64_t, T>;
    using Texts = ById<std::string>;
    using Worn = engine::OrderedMap<int32_t, AvatarEquipItem>;

    ByStaticId<ClothingPropsModelsConfig> staticIDInfoDict;
    /// Items with their models; a model that there isn't has no id.
    ByStaticId<QuickClothingPropsModelsConfig> quickstaticIDInfoDict;
    ById<QuickModelInfo> quicModelDict;
    ById<std::shared_ptr<const ModelInfoSave>> saveModelDict;

    /// Asks for both tables, again and again until they are there. Returns before that.
    void Init();
    /// Only the models, which may have changed with the content.
    void LoadSaveInfos();
    static std::string GetEquipmentConfig(const std::string& dateTime, const std::string& testStatus,
                                          const std::string& dataStatus = "online");

    // --- Models

    /// None for an unknown id.
    std::shared_ptr<const ModelInfoSave> FindSaveInfo(const std::string& identifier) const;
    /// Those that there are.
    std::vector<std::shared_ptr<const ModelInfoSave>> FindSaveInfos(
        const std::vector<std::string>& identifier) const;
    /// The first of the item's models that can take the part, whether it does or not.
    std::shared_ptr<const ModelInfoSave> FindModelInfoSaveByPartID(const AvatarEquipItem& item,
                                                                   const std::string& id,
                                                                   AvatarGender gender) const;

    /// The parts that the item takes.
    std::vector<ModelEquipmentPartsSave> GetMoXingZhanWei(const AvatarEquipItem& item,
                                                          AvatarGender gender) const;
    /// Their ids: those that the item holds against others, and those that it gives way in.
    std::vector<std::string> GetMoXingZhanWeiHeightIDs(const AvatarEquipItem& item,
                                                       AvatarGender gender) const;
    std::vector<std::string> GetMoXingZhanWeiLowIDs(const AvatarEquipItem& item, AvatarGender gender) const;

    // --- Items

    /// Ids of models, with ";" between them.
    static const std::string& GetEquipModelResId(const AvatarEquipItem& item, AvatarGender gender);
    static AvatarEquipItem& SetEquipModelResId(AvatarEquipItem& item, const std::string& resIds,
                                               AvatarGender gender);
    /// Without models when the item is unknown.
    AvatarEquipItem CreateAvatarItemByStaticID(uint64_t staticID) const;
    static AvatarEquipItem Config2AvatarEquipItem(uint64_t nID, uint64_t staticID, int32_t equipType,
                                                  const std::string& model1, const std::string& model2,
                                                  const std::string& model3, const std::string& model4,
                                                  const std::string& model5, const std::string& model6);
    /// What a ready-made avatar wears; `allEquipData` may be none.
    static std::vector<std::string> GetInitPartId(
        int32_t id, const std::map<int32_t, std::vector<EquipInitItem>>* allEquipData);

    // --- Outfits. They come from other players: what can't be read, or unpacks to more than an outfit ever
    // has, throws a runtime_error.

    std::string ItemDict2CompressString(const Worn& equipdict, const Worn& baseItemDict) const;
    /// Leaves out what can't be had: `isIdNotFound` says whether there was any. Whoever writes the outfit
    /// back keeps unknown items, which have no models.
    EquipNetData CompressString2ItemDict(const std::string& compressStr, bool& isIdNotFound,
                                         bool keepsUnknown = false) const;
    /// The same with the models for one gender.
    NewEquipNetData NewCompressString2ItemDict(const std::string& compressStr, bool& isIdNotFound,
                                               AvatarGender avatarGender) const;
    /// Colours by material.
    static std::string ColorDict2CompressString(const Texts& colorDict);
    /// Empty when it fails.
    static std::string Compress(const std::string& value);
    static std::string Decompress(const std::string& value);

    // States by part number: without the parts where nothing is worn, and with them again.
    static Texts ZipPartDict(const Texts& dict);
    static Texts ReZipPartDict(const Texts& dict);

private:
    engine::Task<> Polling();
    void TakeItems(const std::string& reply);
    engine::Task<> LoadModels();
    void TakeModels(const std::string& table);
    void TakeModel(const engine::JsonData& json);
    /// Brings items and models together.
    void JoinTables();
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Protocol
