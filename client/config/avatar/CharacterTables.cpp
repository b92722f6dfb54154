#include "client/config/avatar/CharacterTables.h"

#include "client/config/Rows.h"
#include "client/config/StrictReaders.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::JsonData;

void CharacterRandomAvatarData::ParseJson(const std::string& jsonStr) {
    parts.clear();
    ForEachRow<CharacterRandomAvatarData>(JsonData::Parse(jsonStr), [this](const JsonData& row) {
        std::vector<Parts> sets;
        for (const JsonData& equips : ListAt(row, "equips")) {
            Parts& set = sets.emplace_back();
            for (const auto& [name, choice] : equips.Members()) {
                const auto part = FindPart(name);
                if (!part) throw engine::JsonError("no part of an avatar is named " + name);
                set[*part] = choice.ToInt();
            }
        }
        const int32_t model = row.GetValue("staticId", 0);
        if (!parts.try_emplace(model, std::move(sets)).second)
            throw engine::JsonError("two entries for the model " + engine::ToText(model));
    });
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
