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
    T picture;
    /// Whether the picture may have been scaled down to fit its PictureLimits.
    bool mayBeShrunk = false;
};
template <typename T>
using Memory = std::unordered_map<std::string, CachedPicture<T>>;
// Pictures in memory, by the names of their cache files. The maps outlive the singleton's scene object.
Memory<Tools::Sprite> _localSprites;
Memory<Tools::Picture> _localTextures;

// --- Names of cache files. Don't change them, or files that earlier versions have cached aren't found.

/// Returns a hash of the address for the name of its cache file: one hash of the characters at even positions
/// combined with one of those at odd positions. Ends at a null character.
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

/// Returns the part of the text after the last `mark`, or the whole text if it contains none.
std::string AfterLast(const std::string& text, char mark) {
    const size_t position = text.rfind(mark);
    return position == text.npos ? text : text.substr(position + 1);
}

/// Returns the name of the cache file for `url`: a hash of the address and, if file names allow it, the
/// extension at the end of the address.
std::string CacheFileName(const std::string& url) {
    const std::string hash = std::to_string(HashOf(url));
    const std::string extension = AfterLast(AfterLast(url, '/'), '.');
    const bool isAllowedInFileName = extension.find_first_of("\\/:,*?\"<>|") == extension.npos;
    if (extension.empty() || !isAllowedInFileName) {
        engine::LogWarning("非法后缀名");
        return hash;
    }
    return hash + "." + extension;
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

/// Removes the folder with all its files if it contains more than 200 MB. `folder` ends with a slash.
void RemoveFolderIfTooLarge(const std::string& folder) {
    constexpr uint64_t MaxBytes = 200 << 20;
    uint64_t bytes = 0;
    for (const std::string& file : engine::files::List(folder)) bytes += engine::files::Size(folder + file);
    if (bytes > MaxBytes) engine::files::Remove(folder);
}

/// Name of the cache folder for pictures that users choose.
constexpr const char* UserPictures = "Portraits";

/// Call this for each picture that a user has chosen. Every 50th call checks the cache folder with all these
/// pictures, and removes it if it has become too large. Otherwise, a user who keeps choosing new pictures
/// could fill the disks of other users.
void LimitUserPictures() {
    constexpr int CallsBetweenChecks = 50;
    static int calls = 0;
    const bool isCheckDue = calls % CallsBetweenChecks == 0;
    ++calls;
    if (!isCheckDue) return;

    // Use another thread, because removing thousands of files takes a second.
    const std::string folder = CacheFilePath(UserPictures, "");
    engine::WorkPool::Shared().Run([folder] { RemoveFolderIfTooLarge(folder); });
}

// --- Downloads and the cache folder

struct DownloadResult {
    int32_t code;
    /// Null after a failure.
    Tools::Bytes bytes;
};

bool IsHttpUrl(const std::string& location) {
    return location.starts_with("http://") || location.starts_with("https://");
}

/// Reads a file from an address, or from a path on this device. A download fails if it has more than
/// `maxBytes` bytes.
engine::Task<DownloadResult> Fetch(std::string location, uint64_t maxBytes,
                                   std::chrono::milliseconds timeout = {}) {
    if (!IsHttpUrl(location)) location.insert(0, "file://");
    const auto request =
        engine::HttpRequest::Send({.url = location, .timeout = timeout, .maxBytes = maxBytes});
    co_await request;

    const engine::HttpAnswer& answer = request->Answer();
    if (answer.Succeeded()) {
        // Share the response's text instead of copying it. The pointer keeps the whole request alive.
        co_return DownloadResult{Tools::Success, Tools::Bytes(request, &answer.body)};
    }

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

/// Runs `reader` on a worker thread. The result is null if the bytes are invalid.
template <typename T>
auto ConvertInBackground(Tools::Bytes bytes, Reader<T> reader) {
    return engine::RunInBackground([=]() -> T {
        try {
            return reader(bytes);
        } catch (const std::exception& error) {
            engine::LogError("Can't read a file of {0} bytes: {1}", bytes->size(), error.what());
            return T();
        }
    });
}

template <typename T>
struct LoadResult {
    int32_t code;
    /// Null after a failure.
    T value;
};

/// Reads the cache file at `path`. If it's missing or damaged, downloads `url` and saves a new cache file.
template <typename T>
engine::Task<LoadResult<T>> LoadOrDownload(std::string url, std::string path, Reader<T> reader,
                                           uint64_t maxBytes, std::chrono::milliseconds timeout = {}) {
    if (engine::files::Exists(path)) {
        const DownloadResult cached = co_await Fetch(path, maxBytes);
        if (cached.bytes) {
            const auto reading = ConvertInBackground(cached.bytes, reader);
            const T value = co_await reading;
            if (value) co_return LoadResult<T>{Tools::Success, value};
        }
        engine::CatchAndLog("Removing a damaged file", [&] { engine::files::Remove(path); });
    }

    const DownloadResult downloaded = co_await Fetch(url, maxBytes, timeout);
    if (!downloaded.bytes) co_return LoadResult<T>{downloaded.code, T()};

    // Save only files that `reader` accepts.
    const Reader<T> readAndSave = [reader, path](const Tools::Bytes& bytes) {
        T value = reader(bytes);
        SaveFile(path, *bytes);
        return value;
    };
    const auto reading = ConvertInBackground(downloaded.bytes, readAndSave);
    const T value = co_await reading;
    co_return LoadResult<T>{value ? Tools::Success : Tools::Failed, value};
}

// --- Pictures

constexpr uint64_t MaxPictureBytes = 16 << 20, MaxFileBytes = 1 << 30;

/// Returns how long the picture's longest side is once the picture is `newWidth` pixels wide. Rounds up, or
/// Shrink() would shrink the picture too much.
int LongestSideAtWidth(const engine::DecodedPicture& picture, int newWidth) {
    const int longest = std::max(picture.width, picture.height);
    return (newWidth * longest + picture.width - 1) / picture.width;
}

/// Returns a function that decodes a picture, shrinks it to fit `limits`, and names the texture `name`.
Reader<Tools::Picture> PictureReader(const std::string& name, PictureLimits limits) {
    return [=](const Tools::Bytes& bytes) {
        engine::DecodedPicture picture = engine::DecodePicture(*bytes, limits.longestSide);
        if (limits.maxWidth > 0) {
            // Limit only the width, not the height: tall pictures are shown at full width and scrolled.
            // But Shrink() needs a limit for the longest side, which may be the height.
            const int maxSide = LongestSideAtWidth(picture, limits.maxWidth);
            picture = engine::Shrink(std::move(picture), maxSide);
        }

        // Smaller copies of the picture, the mips, keep it smooth where it's shown small.
        constexpr bool WithMips = true;
        const auto texture =
            Tools::Picture::Make(picture.width, picture.height, std::move(picture.pixels), WithMips);
        texture->name = name;
        return texture;
    };
}

/// Loads a picture from the cache file `name` or, if there is none, from `url`.
engine::Task<LoadResult<Tools::Picture>> GetPicture(std::string url, std::string name, PictureLimits limits) {
    // Refuse files with more than one byte for each pixel of the largest picture.
    const auto side = static_cast<uint64_t>(limits.longestSide);
    const uint64_t maxBytes = side > 0 ? side * side : MaxPictureBytes;
    if (limits.isOfUser) LimitUserPictures();
    const std::string path = CacheFilePath(limits.isOfUser ? UserPictures : "Images", name);
    return LoadOrDownload(std::move(url), path, PictureReader(name, limits), maxBytes, limits.timeout);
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
    _localSprites[name] = {.picture = sprite, .mayBeShrunk = limits.maxWidth > 0};
    callback(Tools::Success, sprite);
}

engine::Task<> GetTexture(std::string url, std::string name, Tools::Callback<Tools::Picture> callback,
                          PictureLimits limits) {
    const auto [code, texture] = co_await GetPicture(std::move(url), name, limits);
    if (texture) {
        _localTextures[name] = {.picture = texture, .mayBeShrunk = limits.maxWidth > 0};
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
    if (found == memory.end()) return nullptr;

    const CachedPicture<T>& cached = found->second;
    const bool needsFullSize = limits.maxWidth == 0;
    if (needsFullSize && cached.mayBeShrunk) return nullptr;
    return cached.picture;
}

/// Finds a picture in memory. `key`: the name or path of its cache file, or the address that it's from.
template <typename T>
auto FindEntry(Memory<T>& memory, const std::string& key) {
    auto found = memory.find(AfterLast(key, '/'));
    // For an address, try both names that PictureName() gives: pictures that users choose have other names.
    if (found == memory.end()) found = memory.find(CacheFileName(key));
    if (found == memory.end()) found = memory.find(PictureName(key, {.isOfUser = true}));
    return found;
}

// --- Bundles and other files

bool HasAddressSizeAndChecksum(const engine::JsonData& entry) {
    constexpr size_t Sha256Digits = 64;
    return IsHttpUrl(entry.At("url").AsText()) && entry.At("size").AsLong() > 0 &&
           entry.At("sha256").AsText().size() == Sha256Digits;
}

/// Checks the catalog of a bundle. Throws if an entry has no address, size or checksum: without the last two,
/// the client would load any file that it finds at the address.
void CheckBundleCatalog(const std::string& bytes) {
    constexpr int KnownFormat = 1;
    const engine::JsonData catalog = engine::JsonData::Parse(bytes);
    if (catalog.At("format").AsInt() != KnownFormat)
        throw engine::JsonError("this client doesn't know the format of the catalog");

    for (const engine::JsonData& entry : catalog.At("entries").Elements()) {
        if (!HasAddressSizeAndChecksum(entry)) {
            throw engine::JsonError("\"" + entry.At("key").AsText() +
                                    "\" needs an address, a size and a checksum");
        }
    }
}

/// Loads the catalog of a bundle. The bundle's assets are loaded later, one by one, when they're needed.
engine::Task<> GetBundle(std::string url, Tools::Callback<Tools::Bundle> callback) {
    const std::string path = CacheFilePath("Bundles", CacheFileName(url));
    const Reader<Tools::Bytes> checkCatalog = [](const Tools::Bytes& bytes) {
        CheckBundleCatalog(*bytes);
        return bytes;
    };
    const auto [code, bytes] = co_await LoadOrDownload(std::move(url), path, checkCatalog, MaxFileBytes);
    if (!bytes) {
        callback(code, nullptr);
        co_return;
    }

    // The catalog is in the cache folder now. Let the engine read it from there.
    const auto catalog = engine::Catalog::OfSpace().LoadCatalog(path);
    co_await catalog;
    if (catalog->Status() == engine::LoadStatus::Succeeded) {
        callback(Tools::Success, std::make_shared<const AssetBundle>(path));
    } else {
        engine::LogError("Can't read the catalog of a bundle: {0}", catalog->Error());
        callback(Tools::Failed, nullptr);
    }
}

/// Loads a file from the cache folder or, if it isn't there yet, from `url`.
engine::Task<> GetFile(std::string url, Tools::Callback<Tools::Bytes> callback) {
    const std::string path = CacheFilePath("Files", CacheFileName(url));
    // Files of all kinds are valid, and returned as they are.
    const Reader<Tools::Bytes> reader = [](const Tools::Bytes& bytes) { return bytes; };
    const auto [code, bytes] = co_await LoadOrDownload(std::move(url), path, reader, MaxFileBytes);
    callback(code, bytes);
}

/// Downloads a file to `path`, and passes that path to `callback`, even if the download fails.
engine::Task<> GetFilePath(std::string url, std::string path, Tools::Callback<std::string> callback) {
    const DownloadResult result = co_await Fetch(std::move(url), MaxFileBytes);
    int32_t code = result.code;
    if (result.bytes) {
        const auto writing = engine::RunInBackground([=] { return SaveFile(path, *result.bytes); });
        const bool isSaved = co_await writing;
        // The caller needs the file on the disk.
        if (!isSaved) code = Tools::Failed;
    }
    callback(code, path);
}

engine::Task<> GetData(std::string url, Tools::Callback<Tools::Bytes> callback) {
    const DownloadResult result = co_await Fetch(std::move(url), MaxFileBytes);
    callback(result.code, result.bytes);
}

/// Calls `load` with the address and the callback from a bus message. The callback may be missing.
template <typename T, typename Operation>
void HandleMessage(const Message::Args2& message, Operation load) {
    const auto* url = message.arg1.Get<std::string>();
    const auto* callback = message.arg2.Get<Tools::Callback<T>>();
    const bool isCallbackOfWrongType = !callback && !message.arg2.Empty();
    if (!url || isCallbackOfWrongType) {
        engine::LogError("A message that asks to load a file has arguments of the wrong types: {0} and {1}",
                         message.arg1.KindName(), message.arg2.KindName());
        return;
    }

    load(*url, callback ? *callback : Tools::Callback<T>());
}

using Topic = engine::Topic<std::shared_ptr<Message::Args2>>;
constexpr Topic LoadSpriteTopic{"LoadSprite"}, LoadTexture2DTopic{"LoadTexture2D"},
    LoadBundleTopic{"LoadBundle"}, LoadFileTopic{"LoadFile"};

}  // namespace

void LocalCacheTools::LoadSprite(const std::string& url, const Callback<Sprite>& callback,
                                 PictureLimits limits) {
    const std::string name = PictureName(url, limits);
    const Sprite inMemory = FindInMemory(_localSprites, name, limits);
    if (inMemory) {
        callback(Success, inMemory);
        return;
    }
    Instance()->StartTask(GetSprite(url, name, callback, limits));
}

void LocalCacheTools::LoadTexture2D(const std::string& url, const Callback<Picture>& callback,
                                    PictureLimits limits) {
    const std::string name = PictureName(url, limits);
    const Picture inMemory = FindInMemory(_localTextures, name, limits);
    if (inMemory) {
        callback(Success, inMemory);
        return;
    }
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
    if (engine::files::Exists(path)) {
        callback(Success, path);
        return;
    }
    Instance()->StartTask(GetFilePath(url, path, callback));
}

void LocalCacheTools::LoadData(const std::string& url, const Callback<Bytes>& callback) {
    Instance()->StartTask(GetData(url, callback));
}

bool LocalCacheTools::ReleaseSprite(const std::string& key) {
    const auto found = FindEntry(_localSprites, key);
    if (found == _localSprites.end()) return false;

    Sprite& sprite = found->second.picture;
    // `sprite` is null if other code has destroyed it already.
    if (sprite) sprite->texture.Destroy();
    sprite.Destroy();
    _localSprites.erase(found);
    return true;
}

bool LocalCacheTools::ReleaseTexture(const std::string& key) {
    const auto found = FindEntry(_localTextures, key);
    if (found == _localTextures.end()) return false;

    found->second.picture.Destroy();
    _localTextures.erase(found);
    return true;
}

bool LocalCacheTools::ReleaseUnusedSprite(const std::string& key) {
    const auto found = FindEntry(_localSprites, key);
    if (found == _localSprites.end()) return false;

    // One handle is that of `_localSprites` itself.
    const bool isUsed = found->second.picture.HandleCount() > 1;
    if (isUsed) return false;

    _localSprites.erase(found);
    return true;
}

void LocalCacheTools::ReleaseAll() {
    for (auto& [name, cached] : std::exchange(_localSprites, {})) cached.picture.Destroy();
    for (auto& [name, cached] : std::exchange(_localTextures, {})) cached.picture.Destroy();
}

void LocalCacheTools::OnLoadSprite(const LoadMessage& message) {
    HandleMessage<Sprite>(*message, [](const auto& url, const auto& callback) { LoadSprite(url, callback); });
}
void LocalCacheTools::OnLoadTexture2D(const LoadMessage& message) {
    HandleMessage<Picture>(*message,
                           [](const auto& url, const auto& callback) { LoadTexture2D(url, callback); });
}
void LocalCacheTools::OnLoadBundle(const LoadMessage& message) {
    HandleMessage<Bundle>(*message, &LoadBundle);
}
void LocalCacheTools::OnLoadFile(const LoadMessage& message) { HandleMessage<Bytes>(*message, &LoadFile); }

void LocalCacheTools::AddListener() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Subscribe(LoadSpriteTopic, {this, &LocalCacheTools::OnLoadSprite}, engine::Immediately);
    bus.Subscribe(LoadTexture2DTopic, {this, &LocalCacheTools::OnLoadTexture2D}, engine::Immediately);
    bus.Subscribe(LoadBundleTopic, {this, &LocalCacheTools::OnLoadBundle}, engine::Immediately);
    bus.Subscribe(LoadFileTopic, {this, &LocalCacheTools::OnLoadFile}, engine::Immediately);
}

void LocalCacheTools::RemoveListener() {
    engine::MessageBus& bus = engine::MessageBus::Get();
    bus.Unsubscribe(LoadSpriteTopic, {this, &LocalCacheTools::OnLoadSprite}, engine::Immediately);
    bus.Unsubscribe(LoadTexture2DTopic, {this, &LocalCacheTools::OnLoadTexture2D}, engine::Immediately);
    bus.Unsubscribe(LoadBundleTopic, {this, &LocalCacheTools::OnLoadBundle}, engine::Immediately);
    bus.Unsubscribe(LoadFileTopic, {this, &LocalCacheTools::OnLoadFile}, engine::Immediately);
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
