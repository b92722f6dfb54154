#include "client/entrance/checks/HotfixViews.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

void HotfixTips::Init(float updateSize, float totalSize) {
    const bool isNewUpdate = updateSize == totalSize;
    const char* text = isNewUpdate
                           ? "检测到新资源，是否立即更新\n资源大小 {0}MB"
                           : "检测到新资源未下载完成，是否继续下载\n资源大小 共{0}MB, 需继续下载约 {1}MB ";
    content->SetText(engine::Format(text, engine::ToText(totalSize, 2), engine::ToText(updateSize, 2)));
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
