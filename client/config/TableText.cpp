#include "client/config/TableText.h"

#include "engine/assets/AssetKinds.h"
#include "engine/assets/Catalog.h"

namespace Telvo::Zuzi::QEL::Config {

namespace {

using Load = std::shared_ptr<engine::AssetLoad<engine::TextFile>>;

Load StartLoad(engine::Catalog& catalog, const std::string& key) {
    return catalog.LoadAsset<engine::TextFile>(key);
}

std::string TextOrThrow(const Load& load) {
    if (!load->Result()) throw std::runtime_error(load->Error());
    return std::string(load->Result()->Text());
}

}  // namespace

engine::Task<std::string> LoadText(std::string key) {
    // A table in the package of the current space replaces the client's own.
    Load load = StartLoad(engine::Catalog::OfSpace(), key);
    co_await load;
    if (!load->Result()) {
        load = StartLoad(engine::Catalog::OfClient(), key);
        co_await load;
    }
    co_return TextOrThrow(load);
}

std::string LoadTextNow(const std::string& key) {
    // A table in the package of the current space replaces the client's own.
    Load load = StartLoad(engine::Catalog::OfSpace(), key);
    load->Wait();
    if (!load->Result()) {
        load = StartLoad(engine::Catalog::OfClient(), key);
        load->Wait();
    }
    return TextOrThrow(load);
}

}  // namespace Telvo::Zuzi::QEL::Config
