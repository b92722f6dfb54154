#pragma once

#include "client/framework/update/Assets.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Knows where content packages come from. The client's own isn't loaded here: the update before the first
/// world sees to it.
class TelvoAssetsCreator : public APPFramework::Protocol::IAssetsCreator {
public:
    std::shared_ptr<APPFramework::Protocol::IAssets> CreateAssets(const std::string& path,
                                                                  bool isInternal) override;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
