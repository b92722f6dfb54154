#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "client/avatar/kit/BlendShapeModel.h"
#include "engine/audio/AudioClip.h"

namespace engine {
class JsonData;
}

namespace LOM::Moxel {

/// One spoken sentence: its sound, and the face for each moment of it.
class BlendShapesData {
public:
    /// Weights from 0 to 1.
    using Face = std::vector<std::pair<Ivra::BlendShapeName, float>>;
    /// Ten minutes; what comes after them is dropped.
    static constexpr size_t MostFrames = 15000;

    /// `length` is the number of frames that are announced.
    explicit BlendShapesData(std::string content = {}, int64_t length = 0);

    const std::string Content;
    /// Seconds that each frame is shown.
    const float BsGap = 0.04f;
    std::vector<Face> BsValues;
    /// None until the last frame has come.
    engine::Asset<engine::AudioClip> AudioClipMV;

    /// How many frames have come.
    size_t Length() const { return BsValues.size(); }
    /// {"audio": a WAV file in Base64, "values": {"jawOpen": 0.5}}. Throws a JsonError or a CryptoError.
    void AddFrame(const engine::JsonData& frame);
    void MergeVoiceByPCM();

private:
    /// 16 kHz, one channel, 16 bits.
    std::string m_pcm;
};

}  // namespace LOM::Moxel
