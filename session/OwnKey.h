#pragma once

#include <string>

#include "client/core/GlobalData.h"

namespace Hotfix {

/// The key of a preference that belongs to the present user and not to the device. Visitors share one: their
/// account is the device's.
inline std::string OwnKey(const std::string& name) {
    const auto& data = Telvo::Zuzi::QEL::MetaCore::GlobalData::Instance();
    return name + "_" + (data.isAnonymousLogin ? "visitor" : data.vr_account_id.value_or(""));
}

}  // namespace Hotfix
