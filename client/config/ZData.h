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

/// A member of a table or row that can be read and written by name.
struct Property {
    std::string_view name;
    engine::Payload (*get)(const ZData& data);
    /// Throws an engine::InvalidArgumentError if the value is of another type than the member.
    void (*set)(ZData& data, const engine::Payload& value);
};

/// Base class of all configuration tables and of many rows. It has named values and a list of rows.
///
/// To make its public members accessible by name, a class describes them and overrides Properties():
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

    /// Sets a property. Returns false if the class has no property with that name.
    virtual bool RefSetValue(const std::string& key, const engine::Payload& value);
    /// Returns the value of a property. Empty if the class has no property with that name.
    virtual engine::Payload RefGetValue(const std::string& key) const;
    /// Reads the table's text. Throws if the text is invalid. The table then keeps what it has read before
    /// the error.
    virtual void ParseJson(const std::string& /*jsonStr*/) {}

    /// Sets the property `key`. If the class has no such property, stores the value as an extra value under
    /// that key. GetValue() returns both kinds of values.
    void SetValue(const std::string& key, engine::Payload value);
    engine::Payload GetValue(const std::string& key) const;
    /// Returns the keys of the extra values, without the properties.
    std::vector<std::string> Keys() const;

    // --- The list of rows. An invalid index throws a std::out_of_range

    size_t Count() const { return ZDataList.size(); }
    const std::vector<Row>& GetList() const { return ZDataList; }
    const Row& operator[](size_t index) const { return ZDataList.at(index); }
    Row& operator[](size_t index) { return ZDataList.at(index); }
    void Add(Row row) { ZDataList.push_back(std::move(row)); }
    void AddRange(const std::vector<Row>& rows);
    /// Inserts the row before the one that is at `index` now.
    void Insert(size_t index, Row row);
    void AddToIndex(Row row, size_t index) { Insert(index, std::move(row)); }
    void RemoveAtIndex(size_t index);
    /// Returns the row's index, or -1 if the row isn't in the list.
    int32_t IndexOf(const Row& row) const;

protected:
    virtual std::span<const Property> Properties() const { return {}; }

    engine::OrderedMap<std::string, engine::Payload> dataDic;
    std::vector<Row> ZDataList;
};

namespace detail {

/// Makes the functions that get and set one member of T. `Descriptor`: the member's name and a pointer to it,
/// from Boost.Describe.
template <typename T, typename Descriptor>
constexpr Property MakeProperty() {
    using Value = std::remove_cvref_t<decltype(std::declval<T&>().*Descriptor::pointer)>;
    // The casts are safe: ZData calls these functions only for objects of the class T.
    const auto get = [](const ZData& data) -> engine::Payload {
        return static_cast<const T&>(data).*Descriptor::pointer;
    };
    const auto set = [](ZData& data, const engine::Payload& value) {
        const auto newValue = value.Get<Value>();
        if (!newValue)
            throw engine::InvalidArgumentError(std::string(Descriptor::name) +
                                               " can't hold a value of the kind " + value.KindName());
        static_cast<T&>(data).*Descriptor::pointer = *newValue;
    };
    return {Descriptor::name, get, set};
}
template <typename T, template <typename...> typename List, typename... Descriptors>
constexpr std::array<Property, sizeof...(Descriptors)> MakeProperties(List<Descriptors...>) {
    return {MakeProperty<T, Descriptors>()...};
}

}  // namespace detail

/// Returns a Property for each public member that T describes. Members of described base classes come first.
template <typename T>
std::span<const Property> PropertiesOf() {
    using namespace boost::describe;
    static constexpr auto properties =
        detail::MakeProperties<T>(describe_members<T, mod_public | mod_inherited>());
    return properties;
}

}  // namespace Telvo::Zuzi::QEL::Config::Protocol
