#pragma once

#include <map>

#include "outside/looks/Controls.h"
#include "outside/looks/Person.h"

namespace outside::looks {

class Chance;

/// Makes up what people look like, from what the client ships: any outfit of the item table, a face and a
/// body within the editor's limits, and colours that go together. Most are of middling build.
class Composer {
public:
    /// Where the client's assets lie, in one folder or in several. Without its tables everybody looks as
    /// their body's model does.
    explicit Composer(std::vector<std::filesystem::path> assets);

    /// The same number always gives the same person; those with neighbouring numbers differ most.
    Person Make(uint64_t number, bool isWoman);
    /// Gives somebody the clothes of another number. Hair, face and body stay.
    void Redress(Person& person, uint64_t number);
    /// The woman who answers visitors' questions, and the man who shows them around.
    static constexpr uint64_t Guide = 1004, TownGuide = 1007;
    /// Pictures of people are named like this: "woman_3".
    static std::string NameOf(uint64_t number, bool isWoman);

private:
    struct Item {
        uint64_t id;
        int part;
        /// By gender, women last; empty where there is none.
        std::string models[2];
    };
    std::filesystem::path Find(const std::string& key) const;
    void Dress(Person& person, Chance& chance) const;
    void Dye(Person& person, Chance& chance);
    void Shape(Person& person, Chance& chance);
    const ModelFile& Model(const std::string& path);

    std::vector<std::filesystem::path> m_assets;
    std::vector<Control> m_controls;
    std::map<int, std::vector<Item>> m_items;
    /// Of a model's file, by its id.
    std::map<std::string, std::string> m_paths;
    std::map<std::string, ModelFile> m_models;
};

}  // namespace outside::looks
