#pragma once

namespace LOM::Ivra {

void RegisterFaceTypes();

}  // namespace LOM::Ivra
