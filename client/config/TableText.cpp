#include "client/config/TableText.h"

#include "engine/assets/AssetKinds.h"
#include "engine/assets/Catalog.h"

namespace Telvo::Zuzi::QEL::Config {

namespace {

using Load = std::shared_ptr<engine::AssetLoad<engine::TextFile>>;

Load Begin(engine::Catalog& catalog, const std::string& key) {
    return catalog.LoadAsset<engine::TextFile>(key);
}

std::string TextOf(const Load& load) {
    if (!load->Result()) throw std::runtime_error(load->Error());
    return std::string(load->Result()->Text());
}

}  // namespace

engine::Task<std::string> LoadText(std::string key) {
    Load load = Begin(engine::Catalog::Shared(), key);
    co_await load;
    if (!load->Result()) {
        load = Begin(engine::Catalog::Internal(), key);
        co_await load;
    }
    co_return TextOf(load);
}

std::string LoadTextNow(const std::string& key) {
    Load load = Begin(engine::Catalog::Shared(), key);
    load->Wait();
    if (!load->Result()) {
        load = Begin(engine::Catalog::Internal(), key);
        load->Wait();
    }
    return TextOf(load);
}

}  // namespace Telvo::Zuzi::QEL::Config
