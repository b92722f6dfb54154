#pragma once

#include <optional>

#include "client/voice/cloud/OruServiceBase.h"

// Clients of a cloud provider's speech services, for downloaded scripts that have their own keys. In all
// functions, `options` is a JSON object whose members are added to the request. It may be null.

namespace LOM::Moxel {

/// Speech recognition for recordings:
///
///     ASR asr({tokenServer, server, apiKey, secretKey});
///     co_await asr.Recognize(pcm, "pcm", 16000, {});
///     ... asr.Result ...
class ASR : public Base {
public:
    using Base::Base;

    engine::Task<> Recognize(std::string data, std::string format, int32_t rate, engine::JsonData options);
    /// Recognises a recording that the service downloads from `url`. The service sends the text to the
    /// address `callback`.
    engine::Task<> Recognize(std::string url, std::string callback, std::string format, int32_t rate,
                             engine::JsonData options);
    /// Recognises the recording `data`, like the first Recognize(), but with a better model.
    engine::Task<> RecognizePro(std::string data, std::string format, int32_t rate, int32_t devPid,
                                engine::JsonData options);

private:
    struct Recording {
        std::string data, format;
        int32_t rate;
    };

    engine::Task<> RecognizeAt(const char* path, Recording recording, std::optional<int32_t> devPid,
                               engine::JsonData options);
    OruHttpRequest DefaultRequest(const char* path) const;
};

/// Speech synthesis. When Synthesis() has ended, the sound is in `Data`.
class TTS : public Base {
public:
    using Base::Base;

    // The result of the last request. If a request fails, `Data` keeps the sound of the previous one.

    int32_t ErrorCode = 0;
    std::string ErrorMsg, Sn;
    int32_t Idx = 0;
    std::string Data;
    bool Success() const { return ErrorCode == 0; }

    engine::Task<> Synthesis(std::string text, engine::JsonData options);

protected:
    engine::Task<> PostAction(OruHttpRequest request) override;

private:
    void StoreRefusal(const std::string& response);
};

}  // namespace LOM::Moxel
