#pragma once

#include <functional>
#include <string>

#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Calls `sendRequest`, which sends a request and returns whether another try may help. If so, calls it again
/// after a pause, since most servers are only busy or away for a moment. Gives up after a few seconds, but
/// never before the second try.
engine::Task<> Retry(std::function<engine::Task<bool>()> sendRequest);
/// Downloads a small file and returns its contents. Tries several times if necessary. Throws an exception if
/// the file can't be loaded, or if its address isn't secure (see engine::Url::IsSecure()).
engine::Task<std::string> DownloadWithRetry(std::string url);

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
