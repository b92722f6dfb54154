#include "tests/client/world/FakeLibrary.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>

using namespace Telvo::Zuzi::QEL::Frame;
using namespace Telvo::Zuzi::QEL::World::Core::Adapter;

FakeLibrary::FakeLibrary() {
    s_now = this;
#define INSTALL_FRAME(entry, function) Install<FrameAdapter::entry>(#function);
#define INSTALL_WORLD(entry, function) Install<WorldAdapter::entry>(#function);
#define INSTALL_FRIEND(entry, function) Install<FriendAdapter::entry>(#function);
#define INSTALL_MESSAGE(entry, function) Install<MessageAdapter::entry>(#function);
#define INSTALL_PHONE(entry, function) Install<PhoneAdapter::entry>(#function);
    FRAME_FUNCTIONS(INSTALL_FRAME)
    WORLD_FUNCTIONS(INSTALL_WORLD)
    FRIEND_FUNCTIONS(INSTALL_FRIEND)
    MESSAGE_FUNCTIONS(INSTALL_MESSAGE)
    PHONE_FUNCTIONS(INSTALL_PHONE)
    FrameAdapter::MemoryFree = [](void* buffer) { s_now->Free(buffer); };
    WorldAdapter::MemoryFree = [](void* buffer) {
        ++s_now->worldFrees;
        s_now->Free(buffer);
    };
}

FakeLibrary::~FakeLibrary() {
#define RESTORE_FRAME(entry, function) FrameAdapter::entry = nullptr;
#define RESTORE_WORLD(entry, function) WorldAdapter::entry = nullptr;
#define RESTORE_FRIEND(entry, function) FriendAdapter::entry = nullptr;
#define RESTORE_MESSAGE(entry, function) MessageAdapter::entry = nullptr;
#define RESTORE_PHONE(entry, function) PhoneAdapter::entry = nullptr;
    FRAME_FUNCTIONS(RESTORE_FRAME)
    WORLD_FUNCTIONS(RESTORE_WORLD)
    FRIEND_FUNCTIONS(RESTORE_FRIEND)
    MESSAGE_FUNCTIONS(RESTORE_MESSAGE)
    PHONE_FUNCTIONS(RESTORE_PHONE)
    s_now = nullptr;
}

void FakeLibrary::Take(const std::string& name, std::string&, void* host) {
    if (name == "world_set_event_callback") {
        m_worldHost = host;
        return;
    }
    m_last.host = host;
    if (name.ends_with("_event_callback")) {
        m_events[name] = m_last;
    } else {
        m_requests.push_back(m_last);
    }
}

int32_t FakeLibrary::Get(const std::string&, uint64_t* out) {
    if (timestamp) *out = timestamp;
    return timestamp != 0;
}

int32_t FakeLibrary::Fill(const std::string& name, void** buffer, int32_t* length) {
    const auto found = values.find(name);
    if (found == values.end()) return 0;
    *buffer = Buffer(found->second);
    *length = int32_t(found->second.size());
    return 1;
}

void FakeLibrary::Answer(const std::string& name, int32_t status, const Bytes& bytes) {
    const auto found = std::find_if(m_requests.begin(), m_requests.end(),
                                    [&](const Waiting& request) { return request.name == name; });
    ASSERT_NE(found, m_requests.end()) << "nobody waits for " << name;
    m_last = *found;
    m_requests.erase(found);
    Call(m_last, status, bytes);
}

void FakeLibrary::SendEvent(const std::string& name, int32_t type, const Bytes& bytes) {
    ASSERT_TRUE(m_events.contains(name)) << name << " wasn't called";
    Call(m_events[name], type, bytes);
}

void FakeLibrary::SendWorldEvent(int32_t type, const Bytes& bytes, int32_t errorCode, int32_t detail) {
    ASSERT_TRUE(m_worldEvents);
    m_worldEvents(type, errorCode, detail, Buffer(bytes), bytes ? int32_t(bytes->size()) : 0, m_worldHost);
}

void FakeLibrary::Call(const Waiting& waiting, int32_t status, const Bytes& bytes) {
    waiting.callback(status, Buffer(bytes), bytes ? int32_t(bytes->size()) : 0, waiting.host);
}

void* FakeLibrary::Buffer(const Bytes& bytes) {
    if (!bytes) return nullptr;
    // An empty message also needs a buffer, so allocate at least one byte.
    void* buffer = std::malloc(bytes->size() + 1);
    std::memcpy(buffer, bytes->data(), bytes->size());
    m_buffers.insert(buffer);
    return buffer;
}

void FakeLibrary::Free(void* buffer) {
    EXPECT_EQ(m_buffers.erase(buffer), 1u) << "released twice, or never handed out";
    std::free(buffer);
}
