#pragma once

#include <map>

#include "outside/looks/Controls.h"
#include "outside/looks/Person.h"

namespace outside::looks {

class Chance;

/// Generates people's looks, using the client's assets: an outfit from the table of items, a face and a body
/// within the limits of the avatar editor, and matching colours. Most people are of average height.
class LookGenerator {
public:
    /// `assets`: the folders with the client's assets. If the client's tables are missing, people differ from
    /// the model of a man or a woman only in their colours.
    explicit LookGenerator(std::vector<std::filesystem::path> assets);

    /// Generates a person. The same number always gives the same person. People with consecutive numbers
    /// differ as much as possible.
    Person MakePerson(uint64_t number, bool isWoman);
    /// Replaces a person's clothes with those of the person `number`. Hair, face and body stay the same.
    void ChangeClothes(Person& person, uint64_t number);
    /// Numbers of two special people. `Guide`: the woman who answers visitors' questions. `TownGuide`: the
    /// man who shows visitors around.
    static constexpr uint64_t Guide = 1004, TownGuide = 1007;
    /// Returns the name for a person's picture files, such as "woman_3".
    static std::string PictureName(uint64_t number, bool isWoman);

private:
    struct Item {
        uint64_t id;
        int part;
        /// Ids of the models for men and for women; empty if there is none.
        std::string models[2];
    };
    std::filesystem::path FindAsset(const std::string& name) const;
    void Dress(Person& person, Chance& chance) const;
    void ChooseColours(Person& person, Chance& chance);
    void ShapeBody(Person& person, Chance& chance);
    const ModelFile& LoadModel(const std::string& path);

    std::vector<std::filesystem::path> m_assets;
    std::vector<Control> m_controls;
    std::map<int, std::vector<Item>> m_items;
    /// Paths of the model files, by model id.
    std::map<std::string, std::string> m_paths;
    std::map<std::string, ModelFile> m_models;
};

}  // namespace outside::looks
