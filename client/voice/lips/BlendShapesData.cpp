#include "client/voice/lips/BlendShapesData.h"

#include <algorithm>

#include "client/voice/record/AudioClipConvert.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonData.h"

namespace LOM::Moxel {

namespace {

/// Sizes in bytes: the header of a WAV file, and the sound of one frame.
constexpr size_t WavHead = 44, PcmOfFrame = 1280;

}  // namespace

BlendShapesData::BlendShapesData(std::string content, int64_t length) : Content(std::move(content)) {
    const auto expectedFrames = static_cast<size_t>(std::clamp<int64_t>(length, 0, MaxFrames));
    BsValues.reserve(expectedFrames);
    m_pcm.reserve(expectedFrames * PcmOfFrame);
}

void BlendShapesData::AddFrame(const engine::JsonData& frame) {
    const bool isFull = BsValues.size() >= MaxFrames || m_pcm.size() >= MaxFrames * PcmOfFrame;
    if (isFull) return;

    // Append the frame's sound without its WAV header.
    const std::string wav = engine::FromBase64(frame.At("audio").AsText());
    if (wav.size() > WavHead) m_pcm.append(wav, WavHead);

    const engine::JsonData& weights = frame.At("values");
    Face face;
    face.reserve(weights.Count());
    for (const auto& [name, weight] : weights.Members()) {
        // Skip blend shapes that our faces don't have. The service also supports other kinds of faces.
        const auto shape = Ivra::BlendShapeModel::ShapeOf(name);
        if (shape) face.emplace_back(*shape, static_cast<float>(std::clamp(weight.AsDouble(), 0.0, 1.0)));
    }
    BsValues.push_back(std::move(face));
}

/// Creates `AudioClipMV` from the sound of all frames. Called after the last frame.
void BlendShapesData::MergeVoiceByPCM() {
    constexpr int Channels = 1, Frequency = 16000;
    const std::string pcm = std::exchange(m_pcm, {});
    AudioClipMV = AudioClipConvert::ToAudioClipPCM(pcm, Content, Channels, Frequency);
}

}  // namespace LOM::Moxel
