#include "client/core/Utils.h"

#include <cmath>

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
    std::string type;
    engine::Ref<engine::Object> owner;
    std::string filter;
    /// `handler`: the handler that was passed to OnReceive(). `bound`: the handler that is subscribed on the
    /// bus. With an owner, `bound` calls `handler` as long as the owner exists; otherwise both are the same.
    Utils::Handler handler, bound;
};
std::vector<Subscription> subscriptions;

void StoreSubscription(Subscription subscription) {
    if (subscriptions.size() == subscriptions.capacity())
        std::erase_if(subscriptions, [](const Subscription& entry) { return entry.bound.Expired(); });
    subscriptions.push_back(std::move(subscription));
}

template <typename Matches>
void UnsubscribeMatching(std::string_view type, bool immediate, Matches matches) {
    std::vector<Subscription> leaving;
    std::erase_if(subscriptions, [&](Subscription& entry) {
        if (entry.type != type || !matches(entry)) return false;
        leaving.push_back(std::move(entry));
        return true;
    });
    for (const Subscription& entry : leaving) MessageBus::Get().Unsubscribe(type, entry.bound, immediate);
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
    for (const Subscription& entry : subscriptions) {
        if (entry.type == type && entry.owner == owner && entry.handler == handler)
            return MessageBus::Get().Subscribe(type, entry.bound, immediate);
    }
    const Handler bound(owner, [handler](const engine::Message& message) { handler(message); });
    StoreSubscription({std::string(type), owner, {}, std::move(handler), bound});
    MessageBus::Get().Subscribe(type, bound, immediate);
}

void Utils::OnReceive(std::string_view type, std::string filter, Handler handler, bool immediate) {
    std::erase_if(subscriptions, [&](const Subscription& entry) {
        return entry.type == type && entry.bound == handler;
    });
    StoreSubscription({std::string(type), nullptr, filter, handler, handler});
    MessageBus::Get().Subscribe(type, std::move(handler), immediate, std::move(filter));
}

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

engine::Task<> CallAfter(double seconds, engine::Delegate<void()> action) {
    const engine::Clock& clock = engine::Application::Get().clock;
    const double end = clock.RealTime() + seconds;
    co_await engine::Until([&clock, end] { return clock.RealTime() >= end; });
    action();
}

engine::Task<> Load(std::string key, Utils::Loaded callback) {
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
    const auto& named = behaviour->ExtralDatas[static_cast<size_t>(index)].parama;
    return named ? &named->Owner() : nullptr;
}

void Utils::DelayInvoke(double delay, engine::Delegate<void()> action) {
    App::Instance()->StartTask(CallAfter(std::trunc(delay * 1000) / 1000, std::move(action)));
}

engine::TweenHandle Utils::InvokeDelay(double delayedTimer, engine::Delegate<void()> callback) {
    return engine::Tweens::Get().Start(
        engine::Sequence().Append(engine::Tween::Wait(delayedTimer)).OnComplete([callback] { callback(); }));
}

void Utils::LoadPrefab(const std::string& key, const Loaded& callback) {
    App::Instance()->StartTask(Load(key, callback));
}

// --- Texts and times

namespace {

std::string TwoDigits(int64_t number) { return (number < 10 ? "0" : "") + std::to_string(number); }

}  // namespace

int64_t Utils::TIMERequest() { return engine::Application::Get().clock.UtcMilliseconds(); }

Utils::DateTime Utils::ParseDateTime(int64_t target) {
    return DateTime(std::chrono::milliseconds(target) +
                    std::chrono::seconds(engine::Clock::LocalTime(target).tm_gmtoff));
}

int64_t Utils::DataDiff(DateTime dateBegin, DateTime dateEnd) {
    return std::abs(std::chrono::duration_cast<std::chrono::seconds>(dateEnd - dateBegin).count());
}

std::string Utils::FormatTime(int64_t totalSeconds) {
    return TwoDigits(totalSeconds / 3600) + ":" + TwoDigits(totalSeconds % 3600 / 60) + ":" +
           TwoDigits(totalSeconds % 60);
}

std::string Utils::FormatTwoTime(int64_t totalSeconds) {
    if (totalSeconds >= 3600) return FormatTime(totalSeconds);
    return TwoDigits(totalSeconds / 60) + ":" + TwoDigits(totalSeconds % 60);
}

std::string Utils::GetLongStr(int length, const std::string& s) {
    std::u16string text = engine::ToUtf16(s);
    if (text.size() <= static_cast<size_t>(std::max(length, 0))) return s;
    if (length < 3)
        throw engine::InvalidArgumentError(
            "A text can't be shortened to less than the three characters of \"...\"");
    text.resize(static_cast<size_t>(length) - 3);
    // Don't cut a surrogate pair, such as an emoji, in half: its first half would be displayed as an invalid
    // character.
    if (!text.empty() && text.back() >= 0xD800 && text.back() < 0xDC00) text.pop_back();
    return engine::ToUtf8(text) + "...";
}

std::string Utils::MD5(const std::string& input) { return engine::ToHex(engine::Md5(input)); }

bool Utils::AesDecrypt(const std::string& cypherFileLocation, const std::string& decryptedFileLocation,
                       const std::string& key) {
    if (key.size() != 16 && key.size() != 24 && key.size() != 32)
        throw engine::InvalidArgumentError("An AES key has 16, 24 or 32 bytes");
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
