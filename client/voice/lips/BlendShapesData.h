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

/// A spoken sentence: its sound, and the face for each frame of its animation.
class BlendShapesData {
public:
    /// Blend shapes with their weights, from 0 to 1.
    using Face = std::vector<std::pair<Ivra::BlendShapeName, float>>;
    /// Maximum number of frames in a sentence: ten minutes. Later frames are dropped.
    static constexpr size_t MaxFrames = 15000;

    /// `content` is the text of the sentence. `length` is the expected number of frames.
    explicit BlendShapesData(std::string content = {}, int64_t length = 0);

    const std::string Content;
    /// Duration of a frame in seconds.
    const float BsGap = 0.04f;
    std::vector<Face> BsValues;
    /// The sound of the whole sentence. Null until MergeVoiceByPCM() is called after the last frame.
    engine::Asset<engine::AudioClip> AudioClipMV;

    /// Returns how many frames have been added.
    size_t Length() const { return BsValues.size(); }
    /// Adds a frame: {"audio": a WAV file in Base64, "values": {"jawOpen": 0.5}}. Throws a JsonError or a
    /// CryptoError if the frame is invalid. Ignores frames beyond `MaxFrames`.
    void AddFrame(const engine::JsonData& frame);
    void MergeVoiceByPCM();

private:
    /// The sound of all frames so far: 16 kHz, one channel, 16 bits.
    std::string m_pcm;
};

}  // namespace LOM::Moxel
