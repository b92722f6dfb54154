#include "client/entrance/checks/HotfixViews.h"

#include <cstdio>

namespace Telvo::Zuzi::QEL::MetaEntrance {

void HotfixTips::Init(float updateSize, float totalSize) {
    char text[256];
    const double update = updateSize, total = totalSize;
    if (updateSize == totalSize)
        std::snprintf(text, sizeof text, "检测到新资源，是否立即更新\n资源大小 %.2fMB", total);
    else
        std::snprintf(text, sizeof text,
                      "检测到新资源未下载完成，是否继续下载\n资源大小 共%.2fMB, 需继续下载约 %.2fMB ", total,
                      update);
    content->SetText(text);
}

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
