#include "engine/assets/AssetJob.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_map>
#include <utility>

#include "engine/assets/AssetLoader.h"

namespace engine {

namespace {

/// What is left of earlier requests for an asset: its job and the asset itself, if they still exist.
struct KnownAsset {
    std::weak_ptr<AssetJob> job;
    /// Returns the asset while it's still in use, and an empty `std::any` after that. The function itself is
    /// null until the asset has been made.
    std::function<std::any()> getIfInUse;
};

/// Returns the entry in `all` for this asset type and file, and adds it if there is none. If there are many
/// entries, first removes those of assets that are no longer used.
KnownAsset& FindOrAddKnown(const AssetKinds::Entry& kind, const AssetFile& file) {
    // Never destroyed, so that assets can be loaded until the process ends.
    static auto& all = *new std::unordered_map<std::string, KnownAsset>;

    constexpr size_t SmallestLimit = 256;
    static size_t limit = SmallestLimit;
    if (all.size() > limit) {
        std::erase_if(all, [](const auto& entry) {
            const KnownAsset& known = entry.second;
            if (!known.job.expired()) return false;
            const bool isInUse = known.getIfInUse && known.getIfInUse().has_value();
            return !isInUse;
        });
        // Only look for unused entries again when the number of entries has doubled.
        limit = std::max(SmallestLimit, all.size() * 2);
    }

    std::string id =
        kind.type.name() + ('\n' + file.Name()) + '\n' + file.Sha256() + '\n' + std::to_string(file.Size());
    return all[std::move(id)];
}

}  // namespace

std::shared_ptr<AssetJob> AssetJob::FindOrCreate(const std::string& key, const AssetKinds::Entry* kind,
                                                 std::unique_ptr<AssetFile> file) {
    // Share the job of an earlier request for the same asset.
    if (kind) {
        if (auto job = FindOrAddKnown(*kind, *file).job.lock()) return job;
    }

    // An asset that is made from another one, as a Sprite from a Texture, shares the fetch of their file.
    std::shared_ptr<AssetJob> source;
    std::shared_ptr<AssetFetch> fetch;
    if (kind && kind->source) {
        source = FindOrCreate(key, kind->source, std::move(file));
        fetch = source->m_fetch;
    } else {
        fetch = std::make_shared<AssetFetch>(key, kind, std::move(file));
    }
    const std::shared_ptr<AssetJob> job(new AssetJob(kind, std::move(source), std::move(fetch)));

    // Jobs that only download a file aren't shared.
    if (!kind) return job;

    // Let later requests find this job. If an earlier job's asset is still in use, don't load it again.
    KnownAsset& known = FindOrAddKnown(*kind, *job->m_fetch->file);
    if (known.getIfInUse) job->m_asset = known.getIfInUse();
    known.job = job;
    return job;
}

std::any AssetJob::GetAsset() {
    if (m_asset.has_value()) return m_asset;
    if (m_error) std::rethrow_exception(m_error);
    if (m_isBeingMade) throw std::runtime_error("it depends on itself");

    // An asset whose dependencies aren't listed in the catalog loads them while it's being made. That calls
    // GetAsset() again, so limit the depth of this recursion.
    constexpr int Deepest = 64;
    static int depth = 0;
    if (depth == Deepest)
        throw std::runtime_error("its dependencies are nested more than " + std::to_string(Deepest) +
                                 " levels deep");

    ++depth;
    m_isBeingMade = true;
    try {
        m_asset = MakeAsset();
    } catch (...) {
        m_error = std::current_exception();
    }
    m_isBeingMade = false;
    --depth;
    if (m_error) std::rethrow_exception(m_error);

    // Let later jobs find the asset for as long as it's in use.
    if (m_kind) FindOrAddKnown(*m_kind, *m_fetch->file).getIfInUse = m_kind->makeWeakReference(m_asset);
    return m_asset;
}

/// Makes the asset from its file, or from another asset of the same file. Blocks until that is loaded.
std::any AssetJob::MakeAsset() {
    if (m_source) {
        std::any sourceAsset = m_source->GetAsset();
        return m_kind->build(sourceAsset, Key());
    }

    m_fetch->Wait();
    if (m_fetch->error) {
        if (AssetLoader::Exists()) Catalog::OnUnreadableFile().Raise(m_fetch->file->FirstLocation());
        std::rethrow_exception(m_fetch->error);
    }

    // Move the decoded parts out of the fetch, which may be destroyed on a background thread. Assets among
    // the parts must be destroyed on this thread. A job without a kind has only downloaded the file.
    std::any parts = std::exchange(m_fetch->parts, {});
    return m_kind ? m_kind->build(parts, Key()) : std::any();
}

float AssetJob::Progress() const {
    if (Ready()) return 1;

    // Without the file's size, the progress is unknown.
    const uint64_t size = m_fetch->file->Size();
    if (size == 0) return 0;

    const auto downloaded = static_cast<float>(m_fetch->file->DownloadedSize());
    return std::min(1.0f, downloaded / static_cast<float>(size));
}

}  // namespace engine
