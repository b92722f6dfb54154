#include "client/core/assets/LocalCacheTools.h"

#include <unordered_map>

#include "client/core/Message.h"
#include "client/framework/LoggerUtils.h"
#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/base/WorkPool.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/net/HttpRequest.h"
#include "engine/render/Pixels.h"
#include "engine/scene/Background.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

using APPFramework::Utility::LoggerUtils;
using Tools = LocalCacheTools;

/// A picture in memory.
template <typename T>
struct CachedPicture {
    T thing;
    /// Whether the picture may have been scaled down to fit its PictureLimits.
    bool shrunk = false;
};
template <typename T>
using Memory = std::unordered_map<std::string, CachedPicture<T>>;
// Pictures in memory, by the names of their cache files. The maps outlive the singleton's scene object.
Memory<Tools::Sprite> _localSprites;
Memory<Tools::Picture> _localTextures;

// --- Names of cache files. Don't change them, or files that earlier versions have cached aren't found.

int32_t HashOf(const std::string& url) {
    uint32_t even = 5381, odd = 5381;
    bool isOdd = false;
    for (const char16_t unit : engine::ToUtf16(url)) {
        if (unit == 0) break;
        uint32_t& hash = isOdd ? odd : even;
        hash = (hash * 33) ^ unit;
        isOdd = !isOdd;
    }
    return static_cast<int32_t>(even + odd * 1566083941u);
}

std::string AfterLast(const std::string& text, char mark) { return text.substr(text.rfind(mark) + 1); }

std::string CacheFileName(const std::string& url) {
    const std::string hash = std::to_string(HashOf(url));
    const std::string extension = AfterLast(AfterLast(url, '/'), '.');
    if (!extension.empty() && extension.find_first_of("\\/:,*?\"<>|") == extension.npos)
        return hash + "." + extension;
    engine::LogWarning("非法后缀名");
    return hash;
}

std::string CacheFilePath(const std::string& folder, const std::string& name) {
    return engine::folders::Cache() + "/ostrel/cache/" + folder + "/" + name;
}

/// Returns the name of a picture's cache file. Pictures that users choose have long hashes: it's easy to find
/// an address with the same short hash as another one, such as that of an announcement's picture, and so to
/// replace that picture.
std::string PictureName(const std::string& url, const PictureLimits& limits) {
    return limits.isOfUser ? engine::ToHex(engine::Sha256(url)) : CacheFileName(url);
}

/// Returns the path of a picture's cache file. Now and then, empties the folder for pictures of users if it
/// has become too large, or one user could fill the disks of all others.
std::string PicturePath(const std::string& name, const PictureLimits& limits) {
    if (!limits.isOfUser) return CacheFilePath("Images", name);
    constexpr uint64_t Largest = 200 << 20;
    constexpr int Interval = 50;
    static int calls = 0;
    if (calls++ % Interval == 0) {
        // Use another thread, because removing thousands of files takes a second.
        engine::WorkPool::Shared().Run([folder = CacheFilePath("Portraits", "")] {
            uint64_t size = 0;
            for (const std::string& file : engine::files::List(folder))
                size += engine::files::Size(folder + file);
            if (size > Largest) engine::files::Remove(folder);
        });
    }
    return CacheFilePath("Portraits", name);
}

// --- Downloads and the cache folder

struct DownloadResult {
    int32_t code = Tools::Unfinished;
    Tools::Bytes bytes;
};

bool IsHttpUrl(const std::string& location) {
    return location.starts_with("http://") || location.starts_with("https://");
}

engine::Task<DownloadResult> Fetch(std::string location, uint64_t largest,
                                   std::chrono::milliseconds timeout = {}) {
    if (!IsHttpUrl(location)) location.insert(0, "file://");
    const auto request =
        engine::HttpRequest::Send({.url = location, .timeout = timeout, .maxBytes = largest});
    co_await request;
    const engine::HttpAnswer& answer = request->Answer();
    if (answer.Succeeded()) co_return DownloadResult{Tools::Success, {request, &answer.body}};
    if (answer.outcome == engine::HttpOutcome::None) co_return DownloadResult{};
    LoggerUtils::LogError(
        engine::Format("Data Fail,request.isHttpError:{0}, request.isNetworkError:{1}, URL:{2}",
                       answer.outcome == engine::HttpOutcome::HttpError,
                       answer.outcome == engine::HttpOutcome::NoConnection, engine::WithoutSecrets(location)),
        "LocalCacheTools", LoggerUtils::red);
    co_return DownloadResult{Tools::Failed, nullptr};
}

bool SaveFile(const std::string& path, const std::string& bytes) {
    try {
        engine::files::Write(path, bytes);
        return true;
    } catch (const engine::FileError& error) {
        engine::LogError("文件写入失败：{0}", error.what());
        return false;
    }
}

/// A function that converts a file's bytes to the requested type. It runs on a worker thread, and throws if
/// the bytes are invalid.
template <typename T>
using Reader = std::function<T(const Tools::Bytes& bytes)>;

/// Runs `reader` on a worker thread. The result is null if the bytes are invalid. Otherwise the bytes are
/// also saved at `path`, unless `path` is empty.
template <typename T>
auto ConvertInBackground(Tools::Bytes bytes, Reader<T> reader, std::string path = {}) {
    return engine::RunInBackground([=]() -> T {
        try {
            T thing = reader(bytes);
            if (!path.empty()) SaveFile(path, *bytes);
            return thing;
        } catch (const std::exception& error) {
            engine::LogError("Can't read a file of {0} bytes: {1}", bytes->size(), error.what());
            return T();
        }
    });
}

template <typename T>
struct LoadResult {
    int32_t code;
    T thing;
};

/// Reads the cache file at `path`. If it's missing or damaged, downloads `url`. Deletes a damaged file.
template <typename T>
engine::Task<LoadResult<T>> LoadOrDownload(std::string url, std::string path, Reader<T> reader,
                                           uint64_t largest, std::chrono::milliseconds timeout = {}) {
    if (engine::files::Exists(path)) {
        const DownloadResult cached = co_await Fetch(path, largest);
        if (cached.bytes) {
            const auto reading = ConvertInBackground(cached.bytes, reader);
            if (const T thing = co_await reading) co_return LoadResult<T>{Tools::Success, thing};
        }
        engine::CatchAndLog("Removing a damaged file", [&] { engine::files::Remove(path); });
    }
    const DownloadResult result = co_await Fetch(url, largest, timeout);
    if (!result.bytes) co_return LoadResult<T>{result.code, T()};
    const auto reading = ConvertInBackground(result.bytes, reader, path);
    const T thing = co_await reading;
    co_return LoadResult<T>{thing ? Tools::Success : Tools::Failed, thing};
}

// --- Pictures

constexpr uint64_t LargestPicture = 16 << 20, LargestFile = 1 << 30;

Reader<Tools::Picture> PictureReader(const std::string& name, PictureLimits limits) {
    return [=](const Tools::Bytes& bytes) {
        engine::DecodedPicture picture = engine::DecodePicture(*bytes, limits.longestSide);
        if (limits.maxWidth > 0) {
            // Limit only the width, not the height: tall pictures are shown at full width and scrolled.
            const int longest = std::max(picture.width, picture.height);
            // Round up, or Shrink() would choose the next factor.
            const int side = (limits.maxWidth * longest + picture.width - 1) / picture.width;
            picture = engine::Shrink(std::move(picture), side);
        }
        const auto texture =
            Tools::Picture::Make(picture.width, picture.height, std::move(picture.pixels), true);
        texture->name = name;
        return texture;
    };
}

engine::Task<LoadResult<Tools::Picture>> GetPicture(std::string url, std::string name, PictureLimits limits) {
    const auto side = static_cast<uint64_t>(limits.longestSide);
    return LoadOrDownload(std::move(url), PicturePath(name, limits), PictureReader(name, limits),
                          side > 0 ? side * side : LargestPicture, limits.timeout);
}

engine::Task<> GetSprite(std::string url, std::string name, Tools::Callback<Tools::Sprite> callback,
                         PictureLimits limits) {
    const auto [code, texture] = co_await GetPicture(std::move(url), name, limits);
    if (!texture) {
        engine::LogError("Load Sprite Error，Code:{0}", code);
        callback(code, nullptr);
        co_return;
    }
    const Tools::Sprite sprite = engine::ui::Sprite::Of(texture);
    sprite->pivot = {0.5f, 0.5f};
    _localSprites[name] = {sprite, limits.maxWidth > 0};
    callback(Tools::Success, sprite);
}

engine::Task<> GetTexture(std::string url, std::string name, Tools::Callback<Tools::Picture> callback,
                          PictureLimits limits) {
    const auto [code, texture] = co_await GetPicture(std::move(url), name, limits);
    if (texture) {
        _localTextures[name] = {texture, limits.maxWidth > 0};
        callback(Tools::Success, texture);
        co_return;
    }
    engine::LogError("Load Texture Error，Code:{0}", code);
    callback(code, nullptr);
    engine::LogError("load file error:{0}", code);
}

/// Returns the picture from memory. Returns null if it isn't there, or if it was scaled down but the full
/// size is requested.
template <typename T>
T FindInMemory(const Memory<T>& memory, const std::string& name, PictureLimits limits) {
    const auto found = memory.find(name);
    if (found == memory.end() || (found->second.shrunk && limits.maxWidth == 0)) return nullptr;
    return found->second.thing;
}

/// Finds the entry of the picture with this address or name.
template <typename T>
auto Find(Memory<T>& memory, const std::string& key) {
    auto found = memory.find(AfterLast(key, '/'));
    if (found == memory.end()) found = memory.find(CacheFileName(key));
    return found != memory.end() ? found : memory.find(PictureName(key, {.isOfUser = true}));
}

// --- Bundles and other files

/// Throws if an entry has no address, size or checksum. Without size and checksum, the client would load any
/// file that it finds at the address.
void CheckBundle(const std::string& bytes) {
    const engine::JsonData catalog = engine::JsonData::Parse(bytes);
    if (catalog.At("format").AsInt() != 1)
        throw engine::JsonError("this client doesn't know the format of the catalog");
    for (const engine::JsonData& entry : catalog.At("entries").Elements()) {
        if (!IsHttpUrl(entry.At("url").AsText()) || entry.At("size").AsLong() <= 0 ||
            entry.At("sha256").AsText().size() != 64)
            throw engine::JsonError("\"" + entry.At("key").AsText() +
                                    "\" needs an address, a size and a checksum");
    }
}

engine::Task<> GetBundle(std::string url, Tools::Callback<Tools::Bundle> callback) {
    const std::string path = CacheFilePath("Bundles", CacheFileName(url));
    const Reader<Tools::Bytes> reader = [](const Tools::Bytes& bytes) {
        CheckBundle(*bytes);
        return bytes;
    };
    const auto [code, bytes] = co_await LoadOrDownload(std::move(url), path, reader, LargestFile);
    if (!bytes) {
        callback(code, nullptr);
        co_return;
    }
    const auto catalog = engine::Catalog::OfSpace().LoadCatalog(path);
    co_await catalog;
    if (catalog->Status() == engine::LoadStatus::Succeeded) {
        callback(Tools::Success, std::make_shared<const AssetBundle>(path));
    } else {
        engine::LogError("Can't read the catalog of a bundle: {0}", catalog->Error());
        callback(Tools::Failed, nullptr);
    }
}

engine::Task<> GetFile(std::string url, Tools::Callback<Tools::Bytes> callback) {
    const std::string path = CacheFilePath("Files", CacheFileName(url));
    const Reader<Tools::Bytes> reader = [](const Tools::Bytes& bytes) { return bytes; };
    const auto [code, bytes] = co_await LoadOrDownload(std::move(url), path, reader, LargestFile);
    callback(code, bytes);
}

engine::Task<> GetFilePath(std::string url, std::string path, Tools::Callback<std::string> callback) {
    const DownloadResult result = co_await Fetch(std::move(url), LargestFile);
    bool kept = false;
    if (result.bytes) {
        const auto writing = engine::RunInBackground([=] { return SaveFile(path, *result.bytes); });
        kept = co_await writing;
    }
    // Report a failure if the file couldn't be written, because the caller needs it on the disk.
    callback(result.bytes && !kept ? Tools::Failed : result.code, path);
}

engine::Task<> GetData(std::string url, Tools::Callback<Tools::Bytes> callback) {
    const DownloadResult result = co_await Fetch(std::move(url), LargestFile);
    callback(result.code, result.bytes);
}

/// Calls `load` with the address and the callback from a bus message. The callback may be missing.
template <typename T, typename Operation>
void HandleMessage(const Message::Args2& order, Operation load) {
    const auto* url = order.arg1.Get<std::string>();
    const auto* callback = order.arg2.Get<Tools::Callback<T>>();
    if (!url || (!callback && !order.arg2.Empty()))
        return engine::LogError(
            "A message that asks to load a file has arguments of the wrong types: {0} and {1}",
            order.arg1.KindName(), order.arg2.KindName());
    load(*url, callback ? *callback : Tools::Callback<T>());
}

using Topic = engine::Topic<std::shared_ptr<Message::Args2>>;
constexpr Topic LoadSpriteTopic{"LoadSprite"}, LoadTexture2DTopic{"LoadTexture2D"},
    LoadBundleTopic{"LoadBundle"}, LoadFileTopic{"LoadFile"};

}  // namespace

void LocalCacheTools::LoadSprite(const std::string& url, const Callback<Sprite>& callback,
                                 PictureLimits limits) {
    const std::string name = PictureName(url, limits);
    if (const Sprite kept = FindInMemory(_localSprites, name, limits)) return callback(Success, kept);
    Instance()->StartTask(GetSprite(url, name, callback, limits));
}

void LocalCacheTools::LoadTexture2D(const std::string& url, const Callback<Picture>& callback,
                                    PictureLimits limits) {
    const std::string name = PictureName(url, limits);
    if (const Picture kept = FindInMemory(_localTextures, name, limits)) return callback(Success, kept);
    Instance()->StartTask(GetTexture(url, name, callback, limits));
}

void LocalCacheTools::LoadBundle(const std::string& url, const Callback<Bundle>& callback) {
    Instance()->StartTask(GetBundle(url, callback));
}

void LocalCacheTools::LoadFile(const std::string& url, const Callback<Bytes>& callback) {
    Instance()->StartTask(GetFile(url, callback));
}

void LocalCacheTools::LoadFilePath(const std::string& url, const Callback<std::string>& callback) {
    const std::string path = CacheFilePath("Files", CacheFileName(url));
    if (engine::files::Exists(path)) return callback(Success, path);
    Instance()->StartTask(GetFilePath(url, path, callback));
}

void LocalCacheTools::LoadData(const std::string& url, const Callback<Bytes>& callback) {
    Instance()->StartTask(GetData(url, callback));
}

bool LocalCacheTools::ReleaseSprite(const std::string& key) {
    const auto found = Find(_localSprites, key);
    if (found == _localSprites.end()) return false;
    Sprite& sprite = found->second.thing;
    if (sprite) sprite->texture.Destroy();
    sprite.Destroy();
    _localSprites.erase(found);
    return true;
}

bool LocalCacheTools::ReleaseTexture(const std::string& key) {
    const auto found = Find(_localTextures, key);
    if (found == _localTextures.end()) return false;
    found->second.thing.Destroy();
    _localTextures.erase(found);
    return true;
}

bool LocalCacheTools::ReleaseUnusedSprite(const std::string& key) {
    const auto found = Find(_localSprites, key);
    if (found == _localSprites.end() || found->second.thing.HandleCount() > 1) return false;
    _localSprites.erase(found);
    return true;
}

void LocalCacheTools::ReleaseAll() {
    for (auto& [name, kept] : std::exchange(_localSprites, {})) kept.thing.Destroy();
    for (auto& [name, kept] : std::exchange(_localTextures, {})) kept.thing.Destroy();
}

void LocalCacheTools::OnLoadSprite(const Order& order) {
    HandleMessage<Sprite>(*order, [](const auto& url, const auto& callback) { LoadSprite(url, callback); });
}
void LocalCacheTools::OnLoadTexture2D(const Order& order) {
    HandleMessage<Picture>(*order,
                           [](const auto& url, const auto& callback) { LoadTexture2D(url, callback); });
}
void LocalCacheTools::OnLoadBundle(const Order& order) { HandleMessage<Bundle>(*order, &LoadBundle); }
void LocalCacheTools::OnLoadFile(const Order& order) { HandleMessage<Bytes>(*order, &LoadFile); }

void LocalCacheTools::AddListener() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(LoadSpriteTopic, {this, &LocalCacheTools::OnLoadSprite}, true);
    bus.Subscribe(LoadTexture2DTopic, {this, &LocalCacheTools::OnLoadTexture2D}, true);
    bus.Subscribe(LoadBundleTopic, {this, &LocalCacheTools::OnLoadBundle}, true);
    bus.Subscribe(LoadFileTopic, {this, &LocalCacheTools::OnLoadFile}, true);
}

void LocalCacheTools::RemoveListener() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(LoadSpriteTopic, {this, &LocalCacheTools::OnLoadSprite}, true);
    bus.Unsubscribe(LoadTexture2DTopic, {this, &LocalCacheTools::OnLoadTexture2D}, true);
    bus.Unsubscribe(LoadBundleTopic, {this, &LocalCacheTools::OnLoadBundle}, true);
    bus.Unsubscribe(LoadFileTopic, {this, &LocalCacheTools::OnLoadFile}, true);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
