#include "engine/net/Transfer.h"

#include <algorithm>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/net/TransferThread.h"

namespace engine {

void Transfer::Start(const std::shared_ptr<Transfer>& transfer, HttpCall call) {
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    if (call.method.empty() || !std::all_of(call.method.begin(), call.method.end(), isLetter)) {
        throw InvalidArgumentError("Invalid HTTP method");
    }
    transfer->call = std::move(call);
    if (transfer->CheckAddress(transfer->call.url)) TransferThread::Get().Add(transfer);
}

void Transfer::Abort() {
    if (aborted.exchange(true)) return;
    End(HttpOutcome::NoConnection, "The request was aborted");
    TransferThread::Get().Wake();
}

std::string Transfer::TakeBody() {
    if (m_full) {
        m_full = false;
        canResume = true;
        TransferThread::Get().Wake();
    }
    return std::exchange(answer.body, {});
}

void Transfer::SetResponseHead(int64_t status, HttpHeaders headers) {
    std::lock_guard lock(mutex);
    if (ended) return;
    answered = true;
    answer.status = status;
    answer.headers = std::move(headers);
    NotifyOwner();
}

bool Transfer::AppendBody(std::string_view bytes) {
    std::lock_guard lock(mutex);
    if (ended) return true;
    m_full = window > 0 && answer.body.size() >= window;
    if (m_full) return false;
    answer.body.append(bytes);
    NotifyOwner();
    return true;
}

void Transfer::End(HttpOutcome outcome, std::string error) {
    std::lock_guard lock(mutex);
    if (ended) return;
    ended = true;
    answer.outcome = outcome;
    answer.error = std::move(error);
    NotifyOwner();
}

bool Transfer::CheckAddress(const std::string& address) {
    bool allowed = !m_check;
    if (m_check) CatchAndLog("Address check", [&] { allowed = m_check(address); });
    if (!allowed) End(HttpOutcome::NoConnection, "This address may not be requested");
    return allowed;
}

void Transfer::NotifyOwner() {
    hasUpdate = true;
    changed.notify_all();
}

}  // namespace engine
