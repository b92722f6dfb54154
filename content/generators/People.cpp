#include "content/generators/People.h"

#include <algorithm>
#include <iterator>

#include "content/generators/Icons.h"
#include "content/generators/figure/Figure.h"
#include "content/generators/figure/Portrait.h"
#include "content/generators/plaza/Pictures.h"
#include "content/generators/shape/Parallel.h"
#include "engine/device/Files.h"

namespace content {

namespace {

const Person Everybody[] = {
    {"Female1", false, "Light", "bob", "Brown", "hoodie", "Mustard", "jeans", "Denim", "Red"},
    {"Female2", false, "Light", "long", "Black", "sweater", "Cream", "short_skirt", "Berry", "White"},
    {"Female3", false, "Tan", "ponytail", "Chestnut", "tee", "Coral", "skirt", "Navy", "White"},
    {"Female4", false, "Dark", "curls", "Brown", "jacket", "Olive", "jeans", "Grey", "Brown"},
    {"Male1", true, "Light", "quiff", "Brown", "jacket", "Teal", "trousers", "Navy", "Brown"},
    {"Male2", true, "Light", "crop", "Black", "hoodie", "Coral", "jeans", "Denim", "White"},
    {"Male3", true, "Tan", "quiff", "Chestnut", "sweater", "Olive", "trousers", "Khaki", "Navy"},
    {"Male4", true, "Dark", "curls", "Black", "tee", "Sky", "jeans", "Grey", "Red"},
    {"Guest1", false, "Tan", "long", "Chestnut", "jacket", "Coral", "trousers", "Navy", "White", true},
    {"Guest2", true, "Light", "crop", "Blond", "tee", "Teal", "trousers", "Khaki", "Brown", true},
    {"Guest3", false, "Light", "ponytail", "Blond", "hoodie", "Sky", "jeans", "Denim", "Red", true},
};

/// What stands behind the portraits, in the order of `Faces`.
constexpr Colour Grounds[] = {{0.98f, 0.80f, 0.55f, 1}, {0.62f, 0.80f, 0.93f, 1}, {0.70f, 0.84f, 0.72f, 1},
                              {0.97f, 0.76f, 0.74f, 1}, {0.68f, 0.78f, 0.95f, 1}, {0.66f, 0.86f, 0.84f, 1},
                              {0.97f, 0.84f, 0.58f, 1}, {0.83f, 0.76f, 0.93f, 1}};
/// As avatars are numbered: "head_1" shows the first of them.
constexpr const char* Faces[] = {"Male1", "Female1", "Male2", "Female2",
                                 "Male3", "Female3", "Male4", "Female4"};

/// Square, as people upload them.
std::string PhotoOf(const Icon& head) {
    return PaintPng(Icon::Side, Icon::Side, [&](float u, float v) {
        const int x = static_cast<int>(u * Icon::Side), y = static_cast<int>(v * Icon::Side);
        Colour colour = head.pixels[static_cast<size_t>(y * Icon::Side + x)];
        colour.a = 1;
        return colour;
    });
}

}  // namespace

void WritePeople(const std::string& assets, const std::string& portraits) {
    std::vector<Icon> heads(std::size(Faces));
    for (const bool male : {false, true}) {
        const FigureMaker maker(male);
        Parallel(static_cast<int>(std::size(Everybody)), [&](int i) {
            const Person& person = Everybody[i];
            if (person.male != male) return;
            maker.Make(person).Save(assets + "/Models/People/" + person.name + ".glb");
            const size_t face = std::find(std::begin(Faces), std::end(Faces), person.name) - Faces;
            if (face < heads.size()) {
                heads[face] = {"head_" + std::to_string(face + 1),
                               DrawPortrait(maker.Bust(person), Grounds[face], Icon::Side)};
            }
        });
    }
    WriteAtlas(assets, "HeadIcons", heads);
    for (const Icon& head : heads) engine::files::Write(portraits + "/" + head.name + ".png", PhotoOf(head));
}

}  // namespace content
