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

    /// Passes on all characters that are complete with these bytes, and keeps the rest for the next call.
    void ReceiveData(std::string_view bytes) {
        m_pendingBytes.append(bytes);
        const size_t completeLength = CompleteLength();
        const std::string text =
            engine::RepairUtf8(std::string_view(m_pendingBytes).substr(0, completeLength));
        m_pendingBytes.erase(0, completeLength);
        if (!text.empty() && m_onRecv) m_onRecv(text);
    }

private:
    /// Returns the number of bytes in `m_pendingBytes` without an incomplete character at the end.
    size_t CompleteLength() const {
        // Search backwards for the first byte of the last character, of which `arrived` bytes are there. If
        // it isn't among the last three bytes, the character has four bytes, and all of them are there.
        const size_t size = m_pendingBytes.size();
        for (size_t arrived = 1; arrived <= 3 && arrived <= size; ++arrived) {
            const auto byte = static_cast<unsigned char>(m_pendingBytes[size - arrived]);
            // In UTF-8, all bytes of a character except the first have the form 10xxxxxx.
            const bool isFirstByte = (byte & 0xC0) != 0x80;
            if (!isFirstByte) continue;
            const bool isComplete = arrived >= CharacterLength(byte);
            return isComplete ? size : size - arrived;
        }
        return size;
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
    std::string m_pendingBytes;
};

}  // namespace Telvo::Zuzi::QEL::RestApi
