#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace outside::avatars {

/// A piece of clothing, an accessory or a hairstyle.
struct Garment {
    int id = 0, type = 0;
    /// Names of the item's models for women and for men; empty if there is none.
    std::string female, male;

    const std::string& Model(const std::string& gender) const { return gender == "male" ? male : female; }
};

/// Reads everything that avatars can wear, from the table that is shipped with the client.
std::vector<Garment> ReadClothes(const std::filesystem::path& contentFolder);

}  // namespace outside::avatars
