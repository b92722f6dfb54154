#include "client/config/avatar/CharacterTables.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;

/// Reads the outfits for random avatars. `parts` stores them by the id of the avatar model.
void CharacterRandomAvatarData::ParseJson(const std::string& jsonStr) {
    parts.clear();
    ForEachRow<CharacterRandomAvatarData>(JsonData::Parse(jsonStr), [this](const JsonData& row) {
        std::vector<Parts> outfits;
        for (const JsonData& equips : ListAt(row, "equips")) {
            // An outfit is an object with the names of parts as keys, and the ids of items as values.
            Parts& outfit = outfits.emplace_back();
            for (const auto& [partName, itemId] : equips.Members()) {
                const auto part = FindPart(partName);
                if (!part) throw engine::JsonError("no part of an avatar is named " + partName);
                outfit[*part] = itemId.ToInt();
            }
        }
        const int32_t modelId = row.GetValue("staticId", 0);
        const bool isNew = parts.try_emplace(modelId, std::move(outfits)).second;
        if (!isNew) throw engine::JsonError("two entries for the model " + engine::ToText(modelId));
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
