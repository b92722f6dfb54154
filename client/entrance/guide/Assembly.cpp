#include "client/entrance/guide/Assembly.h"

#include "client/entrance/guide/BeginnerGuideMobile.h"
#include "client/entrance/guide/BeginnerGuideNollo.h"
#include "client/entrance/guide/BeginnerGuidePC.h"
#include "client/entrance/guide/BeginnerGuideVR.h"
#include "client/entrance/guide/BeginnerGuideWindow.h"
#include "client/entrance/guide/GuideManager.h"
#include "client/entrance/guide/GuidePanel.h"
#include "client/entrance/guide/SelfDelete.h"
#include "engine/scene/FieldValues.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

void RegisterGuideTypes() {
    using engine::ComponentType;
    ComponentType::Register<MetaCore::AudioTTS>();
    ComponentType::Register<BeginnerGuideMobile>();
    ComponentType::Register<BeginnerGuidePC>();
    ComponentType::Register<BeginnerGuideVR>();
    ComponentType::Register<BeginnerGuideWindow>();
    ComponentType::Register<BeginnerGuideNollo>();
    ComponentType::Register<GuidePanel>();
    ComponentType::Register<GuideManager>();
    ComponentType::Register<SelfDelete>();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
