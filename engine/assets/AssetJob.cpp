#include "engine/assets/AssetJob.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>
#include <utility>

#include "engine/assets/AssetLoader.h"

namespace engine {

namespace {

struct Known {
    std::weak_ptr<AssetJob> job;
    /// Gives the asset for as long as somebody holds it.
    std::function<std::any()> asset;
};

/// What is known under one type, name and checksum.
Known& KnownFor(const AssetKinds::Entry& kind, const AssetFile& file) {
    static auto& all = *new std::unordered_map<std::string, Known>;
    static size_t limit = 256;
    if (all.size() > limit) {
        std::erase_if(all, [](const auto& entry) {
            const Known& known = entry.second;
            return known.job.expired() && !(known.asset && known.asset().has_value());
        });
        limit = std::max<size_t>(256, all.size() * 2);
    }
    return all[kind.type.name() + ('\n' + file.Name()) + '\n' + file.Sha256() + '\n' +
               std::to_string(file.Size())];
}

}  // namespace

std::shared_ptr<AssetJob> AssetJob::For(const std::string& key, const AssetKinds::Entry* kind,
                                        std::unique_ptr<AssetFile> file) {
    const auto make = [&](std::shared_ptr<AssetJob> source) {
        auto fetch = source ? source->m_fetch : std::make_shared<AssetFetch>(key, kind, std::move(file));
        return std::shared_ptr<AssetJob>(new AssetJob(kind, std::move(source), std::move(fetch)));
    };
    if (!kind) return make(nullptr);
    if (auto job = KnownFor(*kind, *file).job.lock()) return job;
    const std::shared_ptr<AssetJob> job =
        make(kind->source ? For(key, kind->source, std::move(file)) : nullptr);
    Known& known = KnownFor(*kind, *job->m_fetch->file);
    if (known.asset) job->m_asset = known.asset();
    known.job = job;
    return job;
}

std::any AssetJob::Take() {
    if (m_asset.has_value()) return m_asset;
    if (m_error) std::rethrow_exception(m_error);
    if (m_making) throw std::runtime_error("it needs itself");
    // Each is made inside the one that needs it, unless the catalog has told before.
    constexpr int Deepest = 64;
    static int depth = 0;
    if (depth == Deepest) throw std::runtime_error("too many things need each other");
    ++depth;
    m_making = true;
    try {
        m_asset = Make();
    } catch (...) {
        m_error = std::current_exception();
    }
    m_making = false;
    --depth;
    if (m_error) std::rethrow_exception(m_error);
    if (m_kind) KnownFor(*m_kind, *m_fetch->file).asset = m_kind->weaken(m_asset);
    return m_asset;
}

std::any AssetJob::Make() {
    std::any parts;
    if (m_source) {
        parts = m_source->Take();
    } else {
        m_fetch->Wait();
        if (m_fetch->error) {
            if (AssetLoader::Exists()) Catalog::Unreadable().Raise(m_fetch->file->FirstPlace());
            std::rethrow_exception(m_fetch->error);
        }
        parts = std::exchange(m_fetch->parts, {});
    }
    return m_kind ? m_kind->build(parts, Key()) : std::any();
}

float AssetJob::Progress() const {
    if (Ready()) return 1;
    const uint64_t size = m_fetch->file->Size();
    return size == 0
               ? 0
               : std::min(1.0f, static_cast<float>(m_fetch->file->Received()) / static_cast<float>(size));
}

}  // namespace engine
