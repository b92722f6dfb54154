#pragma once

#include <string>
#include <vector>

#include "client/framework/Singleton.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Usage reports that the client sends at fixed points. Nobody collects any here, so they are log lines.
class Report : public VR::Singleton2<Report> {
public:
    /// A step of the start: keys and values in turns. Anything else isn't reported.
    static void ReportEnterWorld(const std::vector<std::string>& args);

    BOOST_DESCRIBE_CLASS(Report, (VR::Singleton2<Report>), (), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
