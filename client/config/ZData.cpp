#include "client/config/ZData.h"

#include <algorithm>

namespace Telvo::Zuzi::QEL::Config::Protocol {

namespace {

const Property* Find(std::span<const Property> properties, std::string_view name) {
    const auto found = std::ranges::find(properties, name, &Property::name);
    return found == properties.end() ? nullptr : &*found;
}

}  // namespace

bool ZData::RefSetValue(const std::string& key, const engine::Payload& value) {
    const Property* property = Find(Properties(), key);
    if (property) property->set(*this, value);
    return property != nullptr;
}

engine::Payload ZData::RefGetValue(const std::string& key) const {
    const Property* property = Find(Properties(), key);
    return property ? property->get(*this) : engine::Payload();
}

void ZData::SetValue(const std::string& key, engine::Payload value) {
    const bool isProperty = RefSetValue(key, value);
    if (!isProperty) dataDic.Set(key, std::move(value));
}

engine::Payload ZData::GetValue(const std::string& key) const {
    const engine::Payload* value = dataDic.Find(key);
    return value ? *value : RefGetValue(key);
}

std::vector<std::string> ZData::Keys() const {
    std::vector<std::string> keys;
    for (const auto& [key, value] : dataDic) keys.push_back(key);
    return keys;
}

void ZData::AddRange(const std::vector<Row>& rows) {
    // `rows` may be this list itself (see GetList()), which grows in the loop. So use indices.
    ZDataList.reserve(ZDataList.size() + rows.size());
    const size_t count = rows.size();
    for (size_t i = 0; i < count; ++i) ZDataList.push_back(rows[i]);
}

void ZData::Insert(size_t index, Row row) {
    if (index > Count()) throw std::out_of_range("The list has no position " + std::to_string(index));
    ZDataList.insert(ZDataList.begin() + static_cast<ptrdiff_t>(index), std::move(row));
}

void ZData::RemoveAtIndex(size_t index) {
    if (index >= Count()) throw std::out_of_range("The list has no position " + std::to_string(index));
    ZDataList.erase(ZDataList.begin() + static_cast<ptrdiff_t>(index));
}

int32_t ZData::IndexOf(const Row& row) const {
    const auto found = std::ranges::find(ZDataList, row);
    return found == ZDataList.end() ? -1 : static_cast<int32_t>(found - ZDataList.begin());
}

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
