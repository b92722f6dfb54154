#pragma once

#include <optional>
#include <string>

#include "client/avatar/kit/Singletons.h"
#include "engine/base/JsonMapping.h"
#include "engine/scene/Task.h"

namespace LOM::Ivra {

/// A JSON file that is shipped with the client, read as text.
class DataFile {
public:
    explicit DataFile(const std::string& filename) { SetJsonFileName(filename); }
    virtual ~DataFile() = default;

    /// Sets the path of the file, relative to the folder of shipped files.
    void SetJsonFileName(const std::string& value);
    virtual bool IsLoadFinish() const { return m_isLoadFinish; }

    /// Reads the shipped file into m_content. On phones, also saves a copy. Derived classes override this to
    /// parse the content afterwards.
    virtual engine::Task<> OrbixWebRequestReadQuorvelData();
    /// Reads the content of any address into m_content. If no response comes, logs a warning and keeps the
    /// old content.
    engine::Task<> OrbixWebRequestReadQuorvelData(std::string uri);

protected:
    /// Reads `m_uri` into m_content and, if that succeeds, saves a copy as `m_path`.
    engine::Task<> ReadAndSaveCopy();

    std::string m_JsonFileName;
    /// `m_uri`: address of the shipped file. `m_path`: path of the copy that the client saves.
    std::string m_uri, m_path;
    std::string m_content;
    bool m_isLoadFinish = false;

private:
    engine::Task<bool> Read(std::string uri);
};

/// Base class for a singleton that reads one shipped JSON file. The derived class parses the text.
template <typename T>
class DataManager : public InnerClassSingleton<T>, public DataFile {
protected:
    using DataFile::DataFile;
};

/// A shipped JSON file that the client may change. Changes are saved to a copy of the file. Only phones read
/// this copy later; other devices always read the shipped file, without the changes.
class ChangingDataFile : public DataFile {
public:
    using DataFile::DataFile;
    using DataFile::OrbixWebRequestReadQuorvelData;

    engine::Task<> OrbixWebRequestReadQuorvelData() override;
    virtual engine::Task<> WWWLoadQuorvelData() { return OrbixWebRequestReadQuorvelData(); }
    engine::Task<> WWWLoadQuorvelData(std::string uri) {
        return OrbixWebRequestReadQuorvelData(std::move(uri));
    }

protected:
    /// Stores the content of the file. Throws an engine::JsonError if it's invalid.
    virtual void ParseData(const engine::JsonData& data) = 0;
    /// Writes `data` to `m_path`. Logs a warning if that fails.
    void Save(const engine::JsonData& data) const;
};

/// Base class for a singleton that reads and saves one JSON file, which holds a record of type `S`.
template <typename S, typename T>
class QuorvelDataManager : public InnerClassSingleton<T>, public ChangingDataFile {
public:
    virtual const S& DataObj() const { return m_dataObj; }
    virtual void SaveJsonData_IO(const S& data) { Save(engine::ToJson(data)); }
    virtual void SaveJsonData_IO() { SaveJsonData_IO(m_dataObj); }

protected:
    using ChangingDataFile::ChangingDataFile;

    void ParseData(const engine::JsonData& data) override { m_dataObj = engine::FromJson<S>(data); }

    S m_dataObj{};
};

}  // namespace LOM::Ivra
