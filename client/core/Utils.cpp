#include "client/core/Utils.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "client/core/BaseXRBehaviour.h"
#include "client/framework/App.h"
#include "engine/base/CallStack.h"
#include "engine/base/Crypto.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using APPFramework::Utility::App;
using engine::MessageBus;

// --- Messages

namespace {

/// A subscription with an owner or a filter. The bus can't find subscriptions by their owner or filter, so
/// they are also stored here, for BeRemoved().
struct Subscription {
    /// The topic.
    std::string type;
    engine::Ref<engine::Object> owner;
    std::string filter;
    /// `handler`: the handler that was passed to OnReceive(). `busHandler`: the handler that is subscribed on
    /// the bus. With an owner, `busHandler` calls `handler` as long as the owner exists; otherwise both are
    /// the same.
    Utils::Handler handler, busHandler;
};
std::vector<Subscription> subscriptions;

void StoreSubscription(Subscription subscription) {
    // Before the list grows, make room by removing the subscriptions whose owner is destroyed.
    const bool isFull = subscriptions.size() == subscriptions.capacity();
    if (isFull)
        std::erase_if(subscriptions, [](const Subscription& entry) { return entry.busHandler.Expired(); });
    subscriptions.push_back(std::move(subscription));
}

/// Unsubscribes all subscriptions to the topic `type` for which `matches` returns true.
template <typename Matches>
void UnsubscribeMatching(std::string_view type, bool immediate, Matches matches) {
    // Move the matching subscriptions out of the list, and destroy them at the end of this function:
    // destroying a handler may run code that uses the list.
    const auto stays = [&](const Subscription& entry) { return entry.type != type || !matches(entry); };
    const auto firstRemoved = std::stable_partition(subscriptions.begin(), subscriptions.end(), stays);
    const std::vector<Subscription> removed(std::make_move_iterator(firstRemoved),
                                            std::make_move_iterator(subscriptions.end()));
    subscriptions.erase(firstRemoved, subscriptions.end());

    for (const Subscription& entry : removed)
        MessageBus::Get().Unsubscribe(type, entry.busHandler, immediate);
}

}  // namespace

void Utils::Send(std::string_view type, engine::Payload data, double delay) {
    MessageBus::Get().Post(type, std::move(data), delay);
}
void Utils::Send(std::string_view type, double delay) { MessageBus::Get().Post(type, {}, delay); }

void Utils::OnReceive(std::string_view type, Handler handler, bool immediate) {
    MessageBus::Get().Subscribe(type, std::move(handler), immediate);
}

void Utils::OnReceive(std::string_view type, engine::Object* owner, Handler handler, bool immediate) {
    // If the handler is stored already, subscribe its `busHandler` again: BeRemoved() may have removed all
    // handlers of the topic from the bus. The bus never adds a handler twice.
    for (const Subscription& entry : subscriptions) {
        const bool isSame = entry.type == type && entry.owner == owner && entry.handler == handler;
        if (isSame) {
            MessageBus::Get().Subscribe(type, entry.busHandler, immediate);
            return;
        }
    }

    // The bus calls this handler only as long as `owner` exists.
    const Handler busHandler(owner, [handler](const engine::Message& message) { handler(message); });
    StoreSubscription({.type = std::string(type),
                       .owner = owner,
                       .filter = {},
                       .handler = std::move(handler),
                       .busHandler = busHandler});
    MessageBus::Get().Subscribe(type, busHandler, immediate);
}

void Utils::OnReceive(std::string_view type, std::string filter, Handler handler, bool immediate) {
    // On the bus, the new filter replaces the handler's earlier one for this topic. Do the same here.
    std::erase_if(subscriptions, [&](const Subscription& entry) {
        return entry.type == type && entry.busHandler == handler;
    });
    // BeRemoved() needs the stored subscription. Without an owner to check, the bus calls `handler` itself.
    StoreSubscription({.type = std::string(type),
                       .owner = nullptr,
                       .filter = filter,
                       .handler = handler,
                       .busHandler = handler});
    MessageBus::Get().Subscribe(type, std::move(handler), immediate, std::move(filter));
}

// Despite the name, BeRemoved() is the opposite of OnReceive(): it unsubscribes handlers.

void Utils::BeRemoved(std::string_view type, const Handler& handler, bool immediate) {
    MessageBus::Get().Unsubscribe(type, handler, immediate);
}
void Utils::BeRemoved(std::string_view type, engine::Object* owner, const Handler& handler, bool immediate) {
    UnsubscribeMatching(type, immediate, [&](const Subscription& entry) {
        return entry.owner == owner && entry.handler == handler;
    });
}
void Utils::BeRemoved(std::string_view type, const std::string& filter, const Handler& handler,
                      bool immediate) {
    UnsubscribeMatching(type, immediate, [&](const Subscription& entry) {
        return entry.filter == filter && entry.handler == handler;
    });
}
void Utils::BeRemoved(std::string_view type, engine::Object* owner, bool immediate) {
    UnsubscribeMatching(type, immediate, [&](const Subscription& entry) { return entry.owner == owner; });
}
void Utils::BeRemoved(std::string_view type, const std::string& filter, bool immediate) {
    UnsubscribeMatching(type, immediate, [&](const Subscription& entry) { return entry.filter == filter; });
}

// --- Calls and objects

namespace {

/// Calls `action` after this many seconds of real time, even if game time is paused.
engine::Task<> CallAfter(double seconds, engine::Delegate<void()> action) {
    const engine::Clock& clock = engine::Application::Get().clock;
    const double end = clock.RealTime() + seconds;
    co_await engine::Until([&clock, end] { return clock.RealTime() >= end; });
    action();
}

/// Creates an object from the content of the space or, if that fails, from the client's own content. Calls
/// `callback` even if both fail.
engine::Task<> LoadFromCatalogs(std::string key, Utils::Loaded callback) {
    auto load = engine::Catalog::OfSpace().Instantiate(key);
    co_await load;

    if (!load->Result()) {
        load = engine::Catalog::OfClient().Instantiate(key);
        co_await load;
    }

    if (!load->Result()) engine::LogError("{0} can't be loaded: {1}", key, load->Error());
    callback(load);
}

}  // namespace

engine::Maybe<engine::SceneObject> Utils::Get(int index, const BaseXRBehaviour* behaviour) {
    if (!behaviour) {
        engine::LogError("@Hotfix.Standard.Utils Get,param:behavior invalid!堆栈信息:\n{0}",
                         engine::CallStack());
        return nullptr;
    }
    if (index < 0 || static_cast<size_t>(index) >= behaviour->ExtralDatas.size()) {
        engine::LogError("@Hotfix.Standard.Utils Get,  index{0} invalid! 堆栈信息:\n{1}", index,
                         engine::CallStack());
        return nullptr;
    }
    const auto& transform = behaviour->ExtralDatas[static_cast<size_t>(index)].parama;
    return transform ? &transform->Owner() : nullptr;
}

void Utils::DelayInvoke(double delay, engine::Delegate<void()> action) {
    const double wholeMilliseconds = std::trunc(delay * 1000);
    App::Instance()->StartTask(CallAfter(wholeMilliseconds / 1000, std::move(action)));
}

engine::TweenHandle Utils::InvokeDelay(double delayedTimer, engine::Delegate<void()> callback) {
    const auto onComplete = [callback] { callback(); };
    return engine::Tweens::Get().Start(
        engine::Sequence().Append(engine::Tween::Wait(delayedTimer)).OnComplete(onComplete));
}

void Utils::LoadPrefab(const std::string& key, const Loaded& callback) {
    App::Instance()->StartTask(LoadFromCatalogs(key, callback));
}

// --- Texts and times

namespace {

std::string TwoDigits(int64_t number) { return (number < 10 ? "0" : "") + std::to_string(number); }

}  // namespace

int64_t Utils::TIMERequest() { return engine::Application::Get().clock.UtcMilliseconds(); }

Utils::DateTime Utils::ParseDateTime(int64_t target) {
    const std::chrono::milliseconds utcTime(target);
    const std::chrono::seconds offsetFromUtc(engine::Clock::LocalTime(target).tm_gmtoff);
    return DateTime(utcTime + offsetFromUtc);
}

int64_t Utils::DataDiff(DateTime dateBegin, DateTime dateEnd) {
    return std::abs(std::chrono::duration_cast<std::chrono::seconds>(dateEnd - dateBegin).count());
}

std::string Utils::FormatTime(int64_t totalSeconds) {
    const int64_t hours = totalSeconds / 3600;
    const int64_t minutes = totalSeconds % 3600 / 60;
    const int64_t seconds = totalSeconds % 60;
    return TwoDigits(hours) + ":" + TwoDigits(minutes) + ":" + TwoDigits(seconds);
}

std::string Utils::FormatTwoTime(int64_t totalSeconds) {
    if (totalSeconds >= 3600) return FormatTime(totalSeconds);
    return TwoDigits(totalSeconds / 60) + ":" + TwoDigits(totalSeconds % 60);
}

std::string Utils::GetLongStr(int length, const std::string& s) {
    std::u16string text = engine::ToUtf16(s);
    const auto maxSize = static_cast<size_t>(std::max(length, 0));
    if (text.size() <= maxSize) return s;

    constexpr size_t EllipsisSize = 3;
    if (maxSize < EllipsisSize) {
        throw engine::InvalidArgumentError(
            "A text can't be shortened to less than the three characters of \"...\"");
    }
    text.resize(maxSize - EllipsisSize);

    // Don't cut a surrogate pair, such as an emoji, in half: its first half would be displayed as an invalid
    // character.
    const bool endsWithHalfPair = !text.empty() && text.back() >= 0xD800 && text.back() < 0xDC00;
    if (endsWithHalfPair) text.pop_back();
    return engine::ToUtf8(text) + "...";
}

std::string Utils::MD5(const std::string& input) { return engine::ToHex(engine::Md5(input)); }

bool Utils::AesDecrypt(const std::string& cypherFileLocation, const std::string& decryptedFileLocation,
                       const std::string& key) {
    const bool isKeySizeValid = key.size() == 16 || key.size() == 24 || key.size() == 32;
    if (!isKeySizeValid) throw engine::InvalidArgumentError("An AES key has 16, 24 or 32 bytes");

    const std::string bytes = engine::files::Read(cypherFileLocation);
    std::string plain;
    try {
        plain = engine::DecryptAesEcb(bytes, key);
    } catch (const engine::CryptoError& error) {
        engine::LogError("A file can't be decrypted: {0}", error.what());
        return false;
    }
    engine::files::Write(decryptedFileLocation, plain);
    return true;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
