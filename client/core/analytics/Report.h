#pragma once

#include <string>
#include <vector>

#include "client/core/analytics/DataSource.h"
#include "client/framework/Singleton.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The usage reports that the client itself sends. The analytics server defines the numeric keys in them and
/// what their values mean.
///
/// Most reports are sent one frame after the call. Before the client quits, wait for WaitUntilSent(), or the
/// last reports may be lost.
class Report : public VR::SingletonDontDestroy<Report> {
public:
    // The next two are in milliseconds since 1970.
    /// Time at which the client's start or the latest update began. The code that starts or updates the
    /// client sets this value.
    inline static int64_t beginTimeStamp = 0;
    inline static int64_t beginLoginTimeStamp = 0;

    /// Reports a step of the client's start. `args` contains keys and values: key, value, key, value and so
    /// on. Nothing is reported if a value is missing or a key occurs twice.
    static void ReportEnterWorld(const std::vector<std::string>& args);

    // Only downloaded modules call the next three functions. `value1001` is the value for the key "001001",
    // and so on: the analytics server defines what these values mean.

    /// Reports on the login queue.
    static void ReportQueueLogin(const std::string& value1001, const std::string& value1002,
                                 const std::string& value1003);
    /// Reports the entry into a developer's scene, five seconds after the call: the current space isn't known
    /// earlier.
    static void ReportEnterDevelopScene(const std::string& value1001, const std::string& value1002,
                                        const std::string& value1003);
    /// Reports on voice. Leaves out empty arguments, except for `value1001`.
    static void ReportRTC(const std::string& value1001, const std::string& value1002,
                          const std::string& value1003, const std::string& value1004);

    /// Records the response to a task for the next upload. Only downloaded modules call this. `response`: a
    /// JSON object, from which only the text "l" is reported.
    static void RecordTaskRisk(const std::string& cmd, const std::string& response);
    /// Sends the report now, not in the next frame: a paused client may have no next frame.
    static void ReportApplicationPause(bool pause);

    /// Waits until all reports have been sent and the analytics server has answered, but at most `limit`
    /// seconds.
    static engine::Task<> WaitUntilSent(float limit = 1);

    BOOST_DESCRIBE_CLASS(Report, (VR::SingletonDontDestroy<Report>), (), (), ())

private:
    static void SendReport(engine::JsonData table, DataSource source, float delay, bool withCurrentSpace);
    static engine::Task<> _DataAnalysisUpload(engine::JsonData table, DataSource source, float delay,
                                              bool withCurrentSpace);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
