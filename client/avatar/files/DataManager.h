#pragma once

#include <optional>
#include <string>

#include "client/avatar/kit/Singletons.h"
#include "engine/base/JsonMapping.h"
#include "engine/scene/Task.h"

namespace LOM::Ivra {

/// A shipped JSON file, read as text.
class DataFile {
public:
    explicit DataFile(const std::string& filename) { SetJsonFileName(filename); }
    virtual ~DataFile() = default;

    /// Relative to the data folders.
    void SetJsonFileName(const std::string& value);
    virtual bool IsLoadFinish() const { return m_isLoadFinish; }

    /// Reads the shipped file; phones keep a copy of it. Who derives from this parses the content afterwards.
    virtual engine::Task<> OrbixWebRequestReadQuorvelData();
    /// Reads any address. A failure is logged and leaves the content as it was.
    engine::Task<> OrbixWebRequestReadQuorvelData(std::string uri);

protected:
    /// Reads the address and writes what came to `m_path`.
    engine::Task<> ReadAndKeep();

    std::string m_JsonFileName;
    /// That of the shipped file, and where the copy is.
    std::string m_uri, m_path;
    std::string m_content;
    bool m_isLoadFinish = false;

private:
    engine::Task<bool> Read(std::string uri);
};

/// The one manager of a shipped JSON file; its class parses the text.
template <typename T>
class DataManager : public InnerClassSingleton<T>, public DataFile {
protected:
    using DataFile::DataFile;
};

/// A shipped JSON file that may be changed: phones read their own copy once there is one.
class ChangingDataFile : public DataFile {
public:
    using DataFile::DataFile;
    using DataFile::OrbixWebRequestReadQuorvelData;

    engine::Task<> OrbixWebRequestReadQuorvelData() override;
    /// The same; there is one kind of request.
    virtual engine::Task<> WWWLoadQuorvelData() { return OrbixWebRequestReadQuorvelData(); }
    engine::Task<> WWWLoadQuorvelData(std::string uri) {
        return OrbixWebRequestReadQuorvelData(std::move(uri));
    }

protected:
    /// Throws a JsonError for damage.
    virtual void Take(const engine::JsonData& data) = 0;
    /// A failure is logged.
    void Save(const engine::JsonData& data) const;
};

/// The one manager of a shipped JSON file that holds a record of the type S.
template <typename S, typename T>
class QuorvelDataManager : public InnerClassSingleton<T>, public ChangingDataFile {
public:
    virtual const S& DataObj() const { return m_dataObj; }
    virtual void SaveJsonData_IO(const S& data) { Save(engine::ToJson(data)); }
    virtual void SaveJsonData_IO() { SaveJsonData_IO(m_dataObj); }

protected:
    using ChangingDataFile::ChangingDataFile;

    void Take(const engine::JsonData& data) override { m_dataObj = engine::FromJson<S>(data); }

    S m_dataObj{};
};

}  // namespace LOM::Ivra
