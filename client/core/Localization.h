#pragma once

#include <string>
#include <unordered_map>

#include "client/core/ByteReader.h"
#include "client/core/Singleton.h"
#include "engine/base/Text.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The client's texts by key, in the user's language.
///
/// The texts come from a table in the asset catalog, in ByteReader's format and with a header row. In a text,
/// "@@" stands for "=", which would otherwise end the cell. Until the table is loaded, and for unknown keys,
/// Get() returns the key itself.
class Localization : public Singleton<Localization> {
public:
    static constexpr const char* Non_breaking_space = "\u00A0";
    static constexpr const char* OwnTable = "Assets/Arts/Configs/common/Language_zh.json";

    /// Starts to load the client's own table, OwnTable, if no texts are loaded yet.
    Localization();

    /// Returns the text with non-breaking spaces, so that labels keep it on one line.
    static std::string Get(const std::string& key);
    template <typename First, typename... Args>
    static std::string Get(const std::string& key, const First& first, const Args&... args) {
        return engine::Format(Get(key), first, args...);
    }
    /// Does the same as Get(), but returns the text as the table has it: with normal spaces, and with "@@" in
    /// place of "=".
    static std::string Get1(const std::string& key);
    static bool Exists(const std::string& key);

    /// Removes all texts and loads another table, whose key in the asset catalog is `name`. Cancels the
    /// loading of an earlier table.
    static void SwitchLan(const std::string& name);
    /// Adds the texts of a table in ByteReader's format. Returns false if the table's header has fewer than
    /// two cells: key and text.
    static bool LoadCSV(std::string bytes);
    static void AddCSV(const ByteReader::Row& row);

private:
    static engine::Task<> Load(std::string name);

    inline static std::unordered_map<std::string, std::string> mDictionary;
    inline static engine::TaskHandle loading;
};

/// Translates the label on the same object. If `_key` is empty, the label's text is used as the key.
class LocalizationHelper : public engine::Component {
public:
    std::string _key;

    void OnStarted() override;
    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(LocalizationHelper, (engine::Component), (_key), (), ())

private:
    void Localize();

    bool started = false;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
