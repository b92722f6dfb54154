#pragma once

namespace LOM::Ivra {

void RegisterKitTypes();

}  // namespace LOM::Ivra
