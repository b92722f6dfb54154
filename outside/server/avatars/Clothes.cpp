#include "outside/server/avatars/Clothes.h"

#include "outside/server/File.h"

#include <nlohmann/json.hpp>

namespace outside::avatars {

std::vector<Garment> ReadClothes(const std::filesystem::path& contentFolder) {
    const std::string text = ReadFile(contentFolder / "assets/cfg/ClothingPropsModelsZData.json");
    // If the server has no content folder, the table is missing: return an empty list.
    const auto table = nlohmann::json::parse(text.empty() ? "[]" : text);
    std::vector<Garment> clothes;
    // The client requires that this table is an array of arrays of rows.
    for (const auto& rows : table) {
        for (const auto& row : rows)
            clothes.push_back({.id = row.at("staticID"),
                               .type = row.at("equipType"),
                               .female = row.at("resModel1"),
                               .male = row.at("resModel2")});
    }
    return clothes;
}

}  // namespace outside::avatars
