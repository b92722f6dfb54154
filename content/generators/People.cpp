#include "content/generators/People.h"

#include <iterator>

#include "content/generators/figure/Figure.h"
#include "content/generators/shape/Parallel.h"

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

}  // namespace

void WritePeople(const std::string& assets) {
    for (const bool male : {false, true}) {
        const FigureMaker maker(male);
        Parallel(static_cast<int>(std::size(Everybody)), [&](int i) {
            const Person& person = Everybody[i];
            if (person.male == male)
                maker.Make(person).Save(assets + "/Models/People/" + person.name + ".glb");
        });
    }
}

}  // namespace content
