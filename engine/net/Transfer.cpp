#include "engine/net/Transfer.h"

#include <algorithm>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/net/TransferThread.h"

namespace engine {

void Transfer::Start(const std::shared_ptr<Transfer>& transfer, HttpCall call) {
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    const bool isValidMethod =
        !call.method.empty() && std::all_of(call.method.begin(), call.method.end(), isLetter);
    if (!isValidMethod) throw InvalidArgumentError("Invalid HTTP method");

    transfer->call = std::move(call);
    // If the owner's address check refuses the address, CheckAddress() has ended the transfer.
    const bool isAllowed = transfer->CheckAddress(transfer->call.url);
    if (isAllowed) TransferThread::Get().Add(transfer);
}

void Transfer::Abort() {
    const bool wasAborted = aborted.exchange(true);
    if (wasAborted) return;

    End(HttpOutcome::NoConnection, "The request was aborted");
    // Let the thread drop the connection at once.
    TransferThread::Get().Wake();
}

std::string Transfer::TakeBody() {
    // There is room for more bytes now, so let the transfer thread resume a paused transfer.
    if (m_isPaused) {
        m_isPaused = false;
        canResume = true;
        TransferThread::Get().Wake();
    }
    return std::exchange(answer.body, {});
}

void Transfer::SetResponseHead(int64_t status, HttpHeaders headers) {
    std::lock_guard lock(mutex);
    // Nobody needs a response that arrives after an abort.
    if (ended) return;
    answered = true;
    answer.status = status;
    answer.headers = std::move(headers);
    NotifyOwner();
}

bool Transfer::AppendBody(std::string_view bytes) {
    std::lock_guard lock(mutex);
    // Nobody needs bytes that arrive after an abort. Accept and drop them.
    if (ended) return true;

    const bool hasLimit = maxUnread != NoLimit;
    m_isPaused = hasLimit && answer.body.size() >= maxUnread;
    if (m_isPaused) return false;

    answer.body.append(bytes);
    NotifyOwner();
    return true;
}

void Transfer::End(HttpOutcome outcome, std::string error) {
    std::lock_guard lock(mutex);
    // Keep the first outcome: the transfer thread may report another one after an abort.
    if (ended) return;
    ended = true;
    answer.outcome = outcome;
    answer.error = std::move(error);
    NotifyOwner();
}

bool Transfer::CheckAddress(const std::string& address) {
    // Without a check, all addresses are allowed. If the check throws, the address isn't allowed.
    bool isAllowed = !m_check;
    if (m_check) CatchAndLog("Address check", [&] { isAllowed = m_check(address); });

    if (!isAllowed) End(HttpOutcome::NoConnection, "This address may not be requested");
    return isAllowed;
}

void Transfer::NotifyOwner() {
    hasUpdate = true;
    changed.notify_all();
}

}  // namespace engine
