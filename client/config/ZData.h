#pragma once

#include <array>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Describe.h"
#include "engine/base/Errors.h"
#include "engine/base/OrderedMap.h"
#include "engine/scene/Payload.h"

namespace Telvo::Zuzi::QEL::Config::Protocol {

class ZData;

/// A member of a table or row that others may ask for by its name.
struct Property {
    std::string_view name;
    engine::Payload (*get)(const ZData& data);
    /// Throws for a value of another kind.
    void (*set)(ZData& data, const engine::Payload& value);
};

/// The base of every configuration table and of many rows: values by name, and a list of further rows.
///
/// A class whose public members can be reached by name describes them and overrides Properties():
///
///     class Path : public ZData {
///     public:
///         std::string id;
///         float speed = 0;
///         std::span<const Property> Properties() const override { return PropertiesOf<Path>(); }
///     };
///     BOOST_DESCRIBE_STRUCT(Path, (), (id, speed))
class ZData {
public:
    using Row = std::shared_ptr<ZData>;

    ZData() = default;
    explicit ZData(std::vector<Row> list) : ZDataList(std::move(list)) {}
    virtual ~ZData() = default;

    /// False when the class has no such property.
    virtual bool RefSetValue(const std::string& key, const engine::Payload& value);
    /// Empty when the class has no such property.
    virtual engine::Payload RefGetValue(const std::string& key) const;
    /// Takes the table's text. Throws for what it can't read; then the table holds what came before that.
    virtual void ParseJson(const std::string& /*jsonStr*/) {}

    /// Into the property of that name, or beside the properties when there is none.
    void SetValue(const std::string& key, engine::Payload value);
    engine::Payload GetValue(const std::string& key) const;
    /// Of the values beside the properties.
    std::vector<std::string> Keys() const;

    // --- The list. A position outside it throws.

    size_t Count() const { return ZDataList.size(); }
    const std::vector<Row>& GetList() const { return ZDataList; }
    const Row& operator[](size_t index) const { return ZDataList.at(index); }
    Row& operator[](size_t index) { return ZDataList.at(index); }
    void Add(Row row) { ZDataList.push_back(std::move(row)); }
    void AddRange(const std::vector<Row>& rows);
    /// The row stands at that position afterwards.
    void Insert(size_t index, Row row);
    void AddToIndex(Row row, size_t index) { Insert(index, std::move(row)); }
    void RemoveAtIndex(size_t index);
    /// -1 when it isn't there.
    int32_t IndexOf(const Row& row) const;

protected:
    virtual std::span<const Property> Properties() const { return {}; }

    engine::OrderedMap<std::string, engine::Payload> dataDic;
    std::vector<Row> ZDataList;
};

namespace detail {

template <typename T, typename Descriptor>
constexpr Property MakeProperty() {
    using Value = std::remove_cvref_t<decltype(std::declval<T&>().*Descriptor::pointer)>;
    return {
        Descriptor::name,
        [](const ZData& data) -> engine::Payload { return static_cast<const T&>(data).*Descriptor::pointer; },
        [](ZData& data, const engine::Payload& value) {
            const auto given = value.Get<Value>();
            if (!given)
                throw engine::InvalidArgumentError(std::string(Descriptor::name) +
                                                   " can't hold a value of the kind " + value.KindName());
            static_cast<T&>(data).*Descriptor::pointer = *given;
        }};
}
template <typename T, template <typename...> typename List, typename... Descriptors>
constexpr std::array<Property, sizeof...(Descriptors)> MakeProperties(List<Descriptors...>) {
    return {MakeProperty<T, Descriptors>()...};
}

}  // namespace detail

/// The described public members, those of described bases first.
template <typename T>
std::span<const Property> PropertiesOf() {
    using namespace boost::describe;
    static constexpr auto properties =
        detail::MakeProperties<T>(describe_members<T, mod_public | mod_inherited>());
    return properties;
}

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
