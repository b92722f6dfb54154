#pragma once

#include <string>

#include "client/core/GlobalData.h"

namespace Hotfix {

/// Returns the key of a preference that belongs to the current user, not to the device. All anonymous
/// visitors share one key, because they all use the device's own account.
inline std::string UserPreferenceKey(const std::string& name) {
    const auto& data = Telvo::Zuzi::QEL::MetaCore::GlobalData::Instance();
    return name + "_" + (data.isAnonymousLogin ? "visitor" : data.vr_account_id.value_or(""));
}

}  // namespace Hotfix
