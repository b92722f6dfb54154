#include "client/venue/skinning/GPUAnimationData.h"

#include <algorithm>

#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"
#include "engine/base/Text.h"

engine::Asset<ECS_GPUAnimation_Data> ECS_GPUAnimation_Data::Load(std::string bytes) {
    // The first line is JSON, the rest are the texels.
    const size_t lineEnd = std::min(bytes.find('\n'), bytes.size());
    const auto json = engine::JsonData::Parse(std::string_view(bytes).substr(0, lineEnd));
    auto data = engine::Asset<ECS_GPUAnimation_Data>::Make(engine::FromJson<ECS_GPUAnimation_Data>(json));
    data->textureAsset = bytes.substr(std::min(lineEnd + 1, bytes.size()));

    // ECS_GPUAnimator finds clips with a binary search.
    const bool sorted = std::ranges::is_sorted(data->clips, {}, &ECS_GPUAniamtionClip_Data::clipNameHash);
    if (!sorted) throw engine::InvalidArgumentError("the clips aren't sorted by the hash of their name");
    return data;
}

std::string ECS_GPUAnimation_Data::ToFile() const {
    return engine::ToJson(*this).Write() + "\n" + textureAsset;
}

int32_t GPUAnimationHash(std::string_view name) {
    // One hash for the characters at even positions, one for those at odd positions. Animation sets contain
    // hashes that were calculated in this way, so don't change it.
    uint32_t hashes[2] = {5381, 5381};
    const std::u16string characters = engine::ToUtf16(name);
    for (size_t i = 0; i < characters.size(); ++i) {
        uint32_t& hash = hashes[i % 2];
        hash = (hash * 33) ^ characters[i];
    }
    return static_cast<int32_t>(hashes[0] + hashes[1] * 1566083941u);
}
