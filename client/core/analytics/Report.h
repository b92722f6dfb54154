#pragma once

#include <string>
#include <vector>

#include "client/core/analytics/DataSource.h"
#include "client/framework/Singleton.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// The usage reports that the client makes at fixed points. Codes and their values are the collector's.
///
/// Each leaves a frame after the call; who is about to quit gives them time by Sent().
class Report : public VR::SingletonDontDestroy<Report> {
public:
    // Milliseconds since 1970.
    /// Set by whoever begins a start of the client, or an update.
    inline static int64_t beginTimeStamp = 0;
    inline static int64_t beginLoginTimeStamp = 0;

    /// A step of the start: keys and values in turns. Anything else isn't reported.
    static void ReportEnterWorld(const std::vector<std::string>& args);
    static void ReportQueueLogin(const std::string& p1001, const std::string& p1002,
                                 const std::string& p1003);
    /// Five seconds later, when the space is known.
    static void ReportEnterDevelopScene(const std::string& p1001, const std::string& p1002,
                                        const std::string& p1003);
    /// Empty ones but for the first are left out.
    static void ReportRTC(const std::string& p1001, const std::string& p1002, const std::string& p1003,
                          const std::string& p1004);
    static void RecordTaskRisk(const std::string& cmd, const std::string& response);
    /// Leaves at once, since no frame may follow.
    static void ReportApplicationPause(bool pause);

    /// Ends once all that was reported has been answered, and after `limit` seconds in any case.
    static engine::Task<> Sent(float limit = 1);

    BOOST_DESCRIBE_CLASS(Report, (VR::SingletonDontDestroy<Report>), (), (), ())

private:
    static void Start(engine::JsonData table, DataSource source, float delay, bool withSpace);
    static engine::Task<> _DataAnalysisUpload(engine::JsonData table, DataSource source, float delay,
                                              bool withSpace);
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
