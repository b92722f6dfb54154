#include "engine/scene/FieldValues.h"

#include <algorithm>

namespace engine {

namespace {
FieldReader::AssetLoader g_assetLoader = nullptr;
}

void FieldReader::SetAssetLoader(AssetLoader loader) { g_assetLoader = loader; }

std::any FieldReader::LoadAsset(std::type_index type, const std::string& key) {
    return g_assetLoader ? g_assetLoader(type, key) : std::any();
}

Object* FieldReader::Find(const std::string& id) const {
    const auto found = m_objectsById.find(id);
    if (found == m_objectsById.end()) throw JsonError("there is no object or component with the id " + id);
    return found->second;
}

std::vector<std::string> FieldReader::ReadFields(void* object, std::span<const DescribedMember> members,
                                                 const JsonData& fields) const {
    std::vector<std::string> errors;
    for (const auto& [name, value] : fields.Members()) {
        const auto member = std::ranges::find(members, name, &DescribedMember::name);
        try {
            if (member == members.end()) throw JsonError(name + ": there is no such field");
            detail::ReadPart(value, name, *member->type, member->addressIn(object), *this);
        } catch (const JsonError& error) {
            errors.push_back(error.what());
        }
    }
    return errors;
}

}  // namespace engine
