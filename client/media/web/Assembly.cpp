#include "client/media/web/Assembly.h"

#include "client/media/web/CommonWebView.h"
#include "client/media/web/PanowebHandler.h"
#include "client/media/web/WebTextureCache.h"
#include "client/media/web/WebView.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Spheral {

void RegisterWebViews() {
    using engine::ComponentType;
    ComponentType::Register<PanowebHandler>();
    ComponentType::Register<PanowebTopBar>();
    ComponentType::Register<CommonWebView>();
    ComponentType::Register<::WebView>();
    ComponentType::Register<WebTextureCache>();
}

}  // namespace Telvo::Spheral
