#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::RestApi {

/// Passes a response body to a callback as text, piece by piece while it arrives. If a piece ends in the
/// middle of a character, keeps that character until the rest of it arrives.
class StreamingDownloadHandlerScript {
public:
    explicit StreamingDownloadHandlerScript(std::function<void(const std::string&)> onRecv)
        : m_onRecv(std::move(onRecv)) {}

    void ReceiveData(std::string_view bytes) {
        m_rest.append(bytes);
        const std::string text = engine::RepairUtf8(std::string_view(m_rest).substr(0, CompleteLength()));
        m_rest.erase(0, CompleteLength());
        if (!text.empty() && m_onRecv) m_onRecv(text);
    }

private:
    /// Returns the number of bytes in `m_rest` without an incomplete character at the end.
    size_t CompleteLength() const {
        for (size_t length = 1; length <= 3 && length <= m_rest.size(); ++length) {
            const auto byte = static_cast<unsigned char>(m_rest[m_rest.size() - length]);
            if ((byte & 0xC0) == 0x80) continue;
            const size_t needed = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
            return needed > length ? m_rest.size() - length : m_rest.size();
        }
        return m_rest.size();
    }

    std::function<void(const std::string&)> m_onRecv;
    std::string m_rest;
};

}  // namespace Telvo::Zuzi::QEL::RestApi
