#include "client/framework/SendBufManager.h"

#include <algorithm>

#include "engine/base/Errors.h"

SendBufManager& SendBufManager::Ins() {
    // Never destroyed, so that other threads can use it until the process ends.
    static SendBufManager& manager = *new SendBufManager;
    return manager;
}

SendBufManager::SendBufManager() {
    for (int i = 0; i < DefaultCapacity; ++i)
        m_free.push_back(std::make_shared<std::vector<uint8_t>>(DefaultSize));
}

SendBufManager::Buffer SendBufManager::GetBuf(size_t size) {
    std::lock_guard lock(m_mutex);
    const auto isLargeEnough = [&](const Buffer& buffer) { return buffer->size() >= size; };
    const auto found = std::find_if(m_free.begin(), m_free.end(), isLargeEnough);
    if (found != m_free.end()) {
        m_used.push_back(*found);
        m_free.erase(found);
    } else {
        m_used.push_back(std::make_shared<std::vector<uint8_t>>(size));
        ++m_createdCount;
    }
    return m_used.back();
}

void SendBufManager::ReleaseBuf(const Buffer& buf) {
    std::lock_guard lock(m_mutex);
    const bool wasInUse = std::erase(m_used, buf) > 0;
    if (wasInUse) m_free.push_back(buf);
}

void SendBufManager::ReleaseAll() { throw engine::NotImplementedError("SendBufManager.ReleaseAll"); }
