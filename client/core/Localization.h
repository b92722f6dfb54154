#pragma once

#include <string>
#include <unordered_map>

#include "client/core/ByteReader.h"
#include "client/core/Singleton.h"
#include "engine/base/Text.h"
#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The texts of the client's language by key. They come from a table in the asset catalog, in the form that
/// ByteReader describes, with a header row and "@@" for "=" in plain cells; until it is there, and for what
/// it lacks, a key is its own text.
class Localization : public Singleton<Localization> {
public:
    static constexpr const char* Non_breaking_space = "\u00A0";
    static constexpr const char* OwnTable = "Assets/Arts/Configs/common/Language_zh.json";

    /// Loads the client's own table when there is none yet.
    Localization();

    /// With blanks that don't break, so that labels keep a phrase on one line.
    static std::string Get(const std::string& key);
    template <typename First, typename... Args>
    static std::string Get(const std::string& key, const First& first, const Args&... args) {
        return engine::Format(Get(key), first, args...);
    }
    /// As the table has it.
    static std::string Get1(const std::string& key);
    static bool Exists(const std::string& key);

    /// Replaces the table by the one at this key of the asset catalog. The last call counts.
    static void SwitchLan(const std::string& name);
    /// Adds a table's rows. False for one without a header of two cells.
    static bool LoadCSV(std::string bytes);
    static void AddCSV(const ByteReader::Row& row);

private:
    static engine::Task<> Load(std::string name);

    inline static std::unordered_map<std::string, std::string> mDictionary;
    inline static engine::TaskHandle loading;
};

/// Puts the label beside it into the client's language. Without a key, the label's own text is the key.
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
