#pragma once

#include <memory>
#include <string>

#include "client/framework/CheckProcedure.h"
#include "engine/net/HttpRequest.h"

namespace Telvo::APPFramework::Core {

/// Downloads a text. The address may come from outside the client, so only secure connections are allowed;
/// see HttpCall::secureOnly. `check` is called for the address and for every redirect target.
///
///     const auto file = std::make_shared<LoadFile>(url);
///     co_await file;
///     Use(file->Content());
class LoadFile : public Utility::CheckProcedure {
public:
    explicit LoadFile(const std::string& url, engine::AddressCheck check = {})
        : m_Url(url),
          m_request(engine::HttpRequest::Send({.url = url, .secureOnly = true}, nullptr, std::move(check))) {}

    bool KeepWaiting() override;

    /// Returns the downloaded text. After an error, this may be an error page.
    const std::string& Content() const { return m_Content; }
    const std::string& ErrorMessage() const { return m_ErrorMessage; }

private:
    const std::string m_Url;
    std::string m_Content, m_ErrorMessage;
    std::shared_ptr<engine::HttpRequest> m_request;
};

}  // namespace Telvo::APPFramework::Core
