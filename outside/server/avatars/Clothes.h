#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace outside::avatars {

/// A thing to wear, or a hairstyle.
struct Garment {
    int id = 0, type = 0;
    /// The models for women and for men; empty where there is none.
    std::string female, male;

    const std::string& Model(const std::string& gender) const { return gender == "male" ? male : female; }
};

/// All that people can wear, from the table that clients are shipped with.
std::vector<Garment> ReadClothes(const std::filesystem::path& contentFolder);

}  // namespace outside::avatars
