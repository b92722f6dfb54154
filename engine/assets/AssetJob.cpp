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
    /// Returns the asset while it's still in use, and an empty `std::any` after that. The function itself is
    /// null until the asset has been made.
    std::function<std::any()> asset;
};

/// Returns the entry in `all` for this asset type and file, and adds it if there is none. If there are many
/// entries, first removes those of assets that are no longer used.
Known& FindOrAddKnown(const AssetKinds::Entry& kind, const AssetFile& file) {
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

std::shared_ptr<AssetJob> AssetJob::FindOrCreate(const std::string& key, const AssetKinds::Entry* kind,
                                                 std::unique_ptr<AssetFile> file) {
    const auto make = [&](std::shared_ptr<AssetJob> source) {
        auto fetch = source ? source->m_fetch : std::make_shared<AssetFetch>(key, kind, std::move(file));
        return std::shared_ptr<AssetJob>(new AssetJob(kind, std::move(source), std::move(fetch)));
    };
    if (!kind) return make(nullptr);
    if (auto job = FindOrAddKnown(*kind, *file).job.lock()) return job;
    const std::shared_ptr<AssetJob> job =
        make(kind->source ? FindOrCreate(key, kind->source, std::move(file)) : nullptr);
    Known& known = FindOrAddKnown(*kind, *job->m_fetch->file);
    if (known.asset) job->m_asset = known.asset();
    known.job = job;
    return job;
}

std::any AssetJob::GetAsset() {
    if (m_asset.has_value()) return m_asset;
    if (m_error) std::rethrow_exception(m_error);
    if (m_making) throw std::runtime_error("it depends on itself");
    // An asset whose dependencies aren't listed in the catalog loads them while it's being made. That calls
    // GetAsset() again, so limit the depth of this recursion.
    constexpr int Deepest = 64;
    static int depth = 0;
    if (depth == Deepest)
        throw std::runtime_error("its dependencies are nested more than " + std::to_string(Deepest) +
                                 " levels deep");
    ++depth;
    m_making = true;
    try {
        m_asset = MakeAsset();
    } catch (...) {
        m_error = std::current_exception();
    }
    m_making = false;
    --depth;
    if (m_error) std::rethrow_exception(m_error);
    if (m_kind) FindOrAddKnown(*m_kind, *m_fetch->file).asset = m_kind->weaken(m_asset);
    return m_asset;
}

std::any AssetJob::MakeAsset() {
    std::any parts;
    if (m_source) {
        parts = m_source->GetAsset();
    } else {
        m_fetch->Wait();
        if (m_fetch->error) {
            if (AssetLoader::Exists()) Catalog::OnUnreadableFile().Raise(m_fetch->file->FirstLocation());
            std::rethrow_exception(m_fetch->error);
        }
        parts = std::exchange(m_fetch->parts, {});
    }
    return m_kind ? m_kind->build(parts, Key()) : std::any();
}

float AssetJob::Progress() const {
    if (Ready()) return 1;
    const uint64_t size = m_fetch->file->Size();
    return size == 0 ? 0
                     : std::min(1.0f, static_cast<float>(m_fetch->file->DownloadedSize()) /
                                          static_cast<float>(size));
}

}  // namespace engine
