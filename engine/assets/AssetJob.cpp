#include "engine/assets/AssetJob.h"

#include <stdexcept>
#include <unordered_map>
#include <utility>

namespace engine {

namespace {

struct Known {
    std::weak_ptr<AssetJob> job;
    /// Gives the asset for as long as somebody holds it.
    std::function<std::any()> asset;
};

/// What is known under one type, place and checksum.
Known& KnownFor(const AssetFetch& fetch) {
    static auto& all = *new std::unordered_map<std::string, Known>;
    static size_t limit = 256;
    if (all.size() > limit) {
        std::erase_if(all, [](const auto& entry) {
            const Known& known = entry.second;
            return known.job.expired() && !(known.asset && known.asset().has_value());
        });
        limit = std::max<size_t>(256, all.size() * 2);
    }
    const AssetFile& file = *fetch.file;
    return all[fetch.kind->type.name() + ('\n' + file.FirstPlace()) + '\n' + file.Sha256() + '\n' +
               std::to_string(file.Size())];
}

}  // namespace

void AssetFetch::Run() {
    if (m_begun.exchange(true)) return;
    try {
        if (kind)
            bytes = file->Read();
        else
            file->Download();
        if (kind && kind->thread == AssetKinds::Thread::Any)
            asset = kind->load(std::exchange(bytes, {}), key);
    } catch (...) {
        error = std::current_exception();
    }
    std::lock_guard lock(m_mutex);
    m_ready = true;
    m_changed.notify_all();
}

void AssetFetch::Wait() {
    Run();
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_ready.load(); });
}

std::shared_ptr<AssetJob> AssetJob::For(const std::string& key, const AssetKinds::Entry* kind,
                                        std::unique_ptr<AssetFile> file) {
    auto fetch = std::make_shared<AssetFetch>(key, kind, std::move(file));
    if (!kind) return std::shared_ptr<AssetJob>(new AssetJob(std::move(fetch)));
    Known& known = KnownFor(*fetch);
    if (auto job = known.job.lock()) return job;
    const std::shared_ptr<AssetJob> job(new AssetJob(std::move(fetch)));
    if (known.asset) job->m_asset = known.asset();
    known.job = job;
    return job;
}

std::any AssetJob::Take() {
    if (m_asset.has_value()) return m_asset;
    if (m_making) throw std::runtime_error("it needs itself");
    m_fetch->Wait();
    if (m_fetch->error) std::rethrow_exception(m_fetch->error);
    if (!m_fetch->kind) return {};
    m_making = true;
    try {
        m_asset = m_fetch->asset.has_value() ? std::exchange(m_fetch->asset, {})
                                             : m_fetch->kind->load(std::exchange(m_fetch->bytes, {}), Key());
    } catch (...) {
        m_fetch->error = std::current_exception();
    }
    m_making = false;
    if (m_fetch->error) std::rethrow_exception(m_fetch->error);
    KnownFor(*m_fetch).asset = m_fetch->kind->weaken(m_asset);
    return m_asset;
}

float AssetJob::Progress() const {
    if (Ready()) return 1;
    const uint64_t size = m_fetch->file->Size();
    return size == 0
               ? 0
               : std::min(1.0f, static_cast<float>(m_fetch->file->Received()) / static_cast<float>(size));
}

}  // namespace engine
