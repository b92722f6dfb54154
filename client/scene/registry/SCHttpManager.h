#pragma once

#include <functional>
#include <string>

#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Sends the HTTP requests of scenes to the back end. The function from SetHttpDelegate() does the actual
/// work: the code that loads the scene provides it, since requests need the user's login.
class SCHttpManager : public Singleton<SCHttpManager> {
public:
    using OnComplete = std::function<void(bool success, const std::string& text)>;
    using HttpDelegate = std::function<void(const std::string& url, const std::string& method,
                                            const std::string& param, const OnComplete& onComplete)>;

    void SetHttpDelegate(HttpDelegate value) { httpDelegate = std::move(value); }
    /// Sends a request through the function from SetHttpDelegate(). Fails immediately if there is none.
    void Http(const std::string& url, const std::string& method, const std::string& param,
              const OnComplete& onComplete) const {
        if (httpDelegate)
            httpDelegate(url, method, param, onComplete);
        else
            onComplete(false, "");
    }

private:
    HttpDelegate httpDelegate;
};

}  // namespace Telvo::VR::Vask
