#pragma once

#include "client/protocol/ConnectService.pb.h"

namespace Com::Telvo::Vask::Proto::Lib {

using namespace com::telvo::vask::proto::lib;

/// Gives access to the descriptor of ConnectService.proto.
struct ConnectServiceReflection {
    static const google::protobuf::FileDescriptor* Descriptor() { return TaskInfo::descriptor()->file(); }
};

}  // namespace Com::Telvo::Vask::Proto::Lib
