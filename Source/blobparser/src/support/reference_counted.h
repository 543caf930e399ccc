// Objects with several owners, on any threads.
#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

namespace nn::qzcore::helper {

class ReferenceCounted {
public:
    ReferenceCounted() = default;
    ReferenceCounted(const ReferenceCounted &) = delete;
    ReferenceCounted &operator=(const ReferenceCounted &) = delete;
    virtual ~ReferenceCounted() = default;

    // Reference does both.
    void add_ref() const { count_.fetch_add(1, std::memory_order_relaxed); }
    // Destroys the object with its last reference.
    void release() const {
        if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }

private:
    mutable std::atomic<int32_t> count_ = 1; // whoever creates the object has the first
};

// Owns one reference, or none.
template <typename T>
class Reference {
public:
    Reference() = default;
    Reference(const Reference &other) : object_(other.object_) {
        if (object_)
            object_->add_ref();
    }
    Reference(Reference &&other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    Reference &operator=(Reference other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~Reference() {
        if (object_)
            object_->release();
    }

    template <typename... Arguments>
    static Reference create(Arguments &&...arguments) {
        Reference created;
        created.object_ = new T(std::forward<Arguments>(arguments)...);
        return created;
    }

    explicit operator bool() const { return object_; }
    T &operator*() const { return *object_; }
    T *operator->() const { return object_; }

private:
    T *object_ = nullptr;
};

} // namespace nn::qzcore::helper
