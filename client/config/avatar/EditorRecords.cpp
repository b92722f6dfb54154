#include "client/config/avatar/EditorRecords.h"

#include <algorithm>
#include <stdexcept>

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

bool CommonData::HasCameraBonesData() const {
    return camera && !camera->bones.empty() && camera->bones != "null";
}

std::shared_ptr<CommonData> CommonData::MakeClone() const { return std::make_shared<CommonData>(*this); }

std::shared_ptr<CommonData> TabData::MakeClone() const {
    const auto clone = std::make_shared<TabData>(*this);
    clone->isSelected = false;
    return clone;
}

std::shared_ptr<CommonData> SectionData::MakeClone() const {
    const auto clone = std::make_shared<SectionData>(*this);
    clone->isSelected = false;
    clone->materialPath.clear();
    return clone;
}

bool ItemData::Equals(const ItemData& other) const {
    // The value can be a colour such as "#FF8800". A "#" is ignored in this item, but not in `other`.
    std::string ownValue = current;
    std::erase(ownValue, '#');
    const bool hasSameValue = engine::ToUpper(other.current) == engine::ToUpper(ownValue);
    if (!hasSameValue) return false;

    // An item without a list of materials matches any materials.
    if (!materials || !other.materials) return true;
    return std::ranges::is_permutation(*materials, *other.materials);
}

void ItemData::AddSections() {
    // Clones share the list, so change a copy of it.
    const auto longer = sections ? std::make_shared<std::vector<std::string>>(*sections)
                                 : std::make_shared<std::vector<std::string>>();
    longer->push_back(current);
    sections = longer;
}

void ItemData::RemoveSections(size_t index) {
    if (!sections || index >= sections->size())
        throw std::out_of_range("There is no section " + std::to_string(index));

    // Clones share the list, so change a copy of it.
    const auto shorter = std::make_shared<std::vector<std::string>>(*sections);
    shorter->erase(shorter->begin() + static_cast<std::ptrdiff_t>(index));
    sections = shorter;
}

std::shared_ptr<ItemData> ItemData::Clone() const {
    const auto clone = std::make_shared<ItemData>(*this);
    clone->infoMin.clear();
    clone->infoMax.clear();
    clone->materials = nullptr;
    clone->paletteon = 0;
    return clone;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
