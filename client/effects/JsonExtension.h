#pragma once

#include "client/framework/JsonExtension.h"

namespace Telvo::RenderPipeline {
using JsonExtension = ::JsonExtension;
}
