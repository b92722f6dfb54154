#include "client/voice/lips/BlendShapesData.h"

#include <algorithm>

#include "client/voice/record/AudioClipConvert.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonData.h"

namespace LOM::Moxel {

namespace {

constexpr size_t WavHead = 44, PcmOfFrame = 1280;

}  // namespace

BlendShapesData::BlendShapesData(std::string content, int64_t length) : Content(std::move(content)) {
    const auto frames = static_cast<size_t>(std::clamp<int64_t>(length, 0, MaxFrames));
    BsValues.reserve(frames);
    m_pcm.reserve(frames * PcmOfFrame);
}

void BlendShapesData::AddFrame(const engine::JsonData& frame) {
    if (BsValues.size() >= MaxFrames || m_pcm.size() >= MaxFrames * PcmOfFrame) return;
    const std::string wav = engine::FromBase64(frame.At("audio").AsText());
    if (wav.size() > WavHead) m_pcm.append(wav, WavHead);
    const engine::JsonData& values = frame.At("values");
    Face face;
    face.reserve(values.Count());
    for (const auto& [name, weight] : values.Members()) {
        // Skip blend shapes that our faces don't have. The service also supports other kinds of faces.
        if (const auto shape = Ivra::BlendShapeModel::ShapeOf(name))
            face.emplace_back(*shape, static_cast<float>(std::clamp(weight.AsDouble(), 0.0, 1.0)));
    }
    BsValues.push_back(std::move(face));
}

void BlendShapesData::MergeVoiceByPCM() {
    AudioClipMV = AudioClipConvert::ToAudioClipPCM(std::exchange(m_pcm, {}), Content, 1, 16000);
}

}  // namespace LOM::Moxel
