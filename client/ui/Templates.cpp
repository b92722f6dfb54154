#include "client/ui/Templates.h"

#include "engine/base/Log.h"

namespace Telvo::Zuzi::QEL::UI {

using engine::Asset;
using engine::Catalog;
using engine::Template;

void LoadTemplate(const std::string& key, const engine::Delegate<void(const Asset<Template>&)>& callback) {
    using Load = engine::LoadRequestOf<Asset<Template>>;
    const auto onLoadedFromClient = [key, callback](Load& load) {
        if (!load.Result()) engine::LogError("Can't load the template {0}: {1}", key, load.Error());
        callback(load.Result());
    };
    const auto onLoadedFromSpace = [key, callback, onLoadedFromClient](Load& load) {
        if (load.Result())
            callback(load.Result());
        else
            Catalog::OfClient().LoadAsset<Template>(key)->Then(onLoadedFromClient);
    };
    Catalog::OfSpace().LoadAsset<Template>(key)->Then(onLoadedFromSpace);
}

}  // namespace Telvo::Zuzi::QEL::UI
