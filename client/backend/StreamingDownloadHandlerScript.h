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
        const size_t completeLength = CompleteLength();
        const std::string text = engine::RepairUtf8(std::string_view(m_rest).substr(0, completeLength));
        m_rest.erase(0, completeLength);
        if (!text.empty() && m_onRecv) m_onRecv(text);
    }

private:
    /// Returns the number of bytes in `m_rest` without an incomplete character at the end.
    size_t CompleteLength() const {
        // Search backwards for the first byte of the last character. `length`: how many of its bytes are
        // there. A character has at most four bytes, so it's complete if none of the last three begins it.
        for (size_t length = 1; length <= 3 && length <= m_rest.size(); ++length) {
            const auto byte = static_cast<unsigned char>(m_rest[m_rest.size() - length]);
            const bool isFirstByte = (byte & 0xC0) != 0x80;
            if (!isFirstByte) continue;
            const bool isComplete = length >= CharacterLength(byte);
            return isComplete ? m_rest.size() : m_rest.size() - length;
        }
        return m_rest.size();
    }
    /// Returns the number of bytes in a UTF-8 character that begins with `firstByte`.
    static size_t CharacterLength(unsigned char firstByte) {
        if (firstByte >= 0xF0) return 4;
        if (firstByte >= 0xE0) return 3;
        if (firstByte >= 0xC0) return 2;
        return 1;
    }

    std::function<void(const std::string&)> m_onRecv;
    /// Bytes that haven't been passed on yet.
    std::string m_rest;
};

}  // namespace Telvo::Zuzi::QEL::RestApi
