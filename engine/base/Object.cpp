#include "engine/base/Object.h"

#include <memory>
#include <mutex>
#include <vector>

namespace engine {

namespace {

/// Allocates Object::Life records in blocks that are never freed: a Ref may still read the record of a
/// destroyed object.
class LifePool {
public:
    Object::Life* Allocate() {
        std::lock_guard lock(m_mutex);
        if (m_free.empty()) Grow();
        Object::Life* life = m_free.back();
        m_free.pop_back();
        // The record may have belonged to a destroyed object. The new id keeps the Refs to that object null.
        life->id = ++m_lastId;
        return life;
    }
    void Release(Object::Life* life) {
        std::lock_guard lock(m_mutex);
        m_free.push_back(life);
    }

private:
    void Grow() {
        constexpr size_t BlockSize = 1024;
        m_blocks.push_back(std::make_unique<Object::Life[]>(BlockSize));

        // Make room for all records of all blocks, so that Release() never allocates: destructors call it.
        m_free.reserve(m_blocks.size() * BlockSize);
        // Add the last record first, because Allocate() takes records from the end.
        for (size_t i = BlockSize; i-- > 0;) m_free.push_back(&m_blocks.back()[i]);
    }

    std::mutex m_mutex;
    std::vector<std::unique_ptr<Object::Life[]>> m_blocks;
    std::vector<Object::Life*> m_free;
    int32_t m_lastId = 0;
};

/// Returns the pool, which is never destroyed: a Ref may read a record until the process ends.
LifePool& Pool() {
    static LifePool& pool = *new LifePool;
    return pool;
}

}  // namespace

Object::Object() : m_life(Pool().Allocate()), m_id(m_life->id) {}

Object::~Object() {
    InvalidateRefs();
    Pool().Release(m_life);
}

void Object::InvalidateRefs() { m_life->id = 0; }

}  // namespace engine
