#pragma once

#include <optional>

#include "client/voice/cloud/OruServiceBase.h"

// The cloud's own speech services, for downloaded scripts that have keys of their own. `options` are an
// object whose members go into the request, or none.

namespace LOM::Moxel {

/// Understands recordings:
///
///     ASR asr({tokenServer, server, apiKey, secretKey});
///     co_await asr.Recognize(pcm, "pcm", 16000, {});
///     ... asr.Result ...
class ASR : public Base {
public:
    using Base::Base;

    engine::Task<> Recognize(std::string data, std::string format, int32_t rate, engine::JsonData options);
    /// A recording that is to be had at an address; `callback` is the address that gets the text.
    engine::Task<> Recognize(std::string url, std::string callback, std::string format, int32_t rate,
                             engine::JsonData options);
    /// With a better model.
    engine::Task<> RecognizePro(std::string data, std::string format, int32_t rate, int32_t devPid,
                                engine::JsonData options);

private:
    engine::Task<> RecognizeAt(const char* path, std::string data, std::string format, int32_t rate,
                               std::optional<int32_t> devPid, engine::JsonData options);
    OruHttpRequest DefaultRequest(const char* path) const;
};

/// Speaks a text.
class TTS : public Base {
public:
    using Base::Base;

    // Of the last request; a failure leaves the sound of the one before.

    int32_t ErrorCode = 0;
    std::string ErrorMsg, Sn;
    int32_t Idx = 0;
    std::string Data;
    bool Success() const { return ErrorCode == 0; }

    engine::Task<> Synthesis(std::string text, engine::JsonData options);

protected:
    engine::Task<> PostAction(OruHttpRequest request) override;
};

}  // namespace LOM::Moxel
