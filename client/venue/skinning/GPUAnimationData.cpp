#include "client/venue/skinning/GPUAnimationData.h"

#include <algorithm>

#include "engine/base/Errors.h"
#include "engine/base/JsonMapping.h"
#include "engine/base/Text.h"

engine::Asset<ECS_GPUAnimation_Data> ECS_GPUAnimation_Data::Load(std::string bytes) {
    const size_t end = std::min(bytes.find('\n'), bytes.size());
    auto data = engine::Asset<ECS_GPUAnimation_Data>::Make(engine::FromJson<ECS_GPUAnimation_Data>(
        engine::JsonData::Parse(std::string_view(bytes).substr(0, end))));
    data->textureAsset = bytes.substr(std::min(end + 1, bytes.size()));
    const bool sorted = std::ranges::is_sorted(data->clips, {}, &ECS_GPUAniamtionClip_Data::clipNameHash);
    if (!sorted) throw engine::InvalidArgumentError("the clips aren't sorted by the hash of their name");
    return data;
}

std::string ECS_GPUAnimation_Data::ToFile() const {
    return engine::ToJson(*this).Write() + "\n" + textureAsset;
}

int32_t GPUAnimationHash(std::string_view name) {
    uint32_t sums[2] = {5381, 5381};
    const std::u16string units = engine::ToUtf16(name);
    for (size_t i = 0; i < units.size(); ++i) sums[i % 2] = (sums[i % 2] * 33) ^ units[i];
    return static_cast<int32_t>(sums[0] + sums[1] * 1566083941u);
}
