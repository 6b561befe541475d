#pragma once

// A large value whose copies cost nothing until one of them is written to.

#include <memory>
#include <utility>

template <typename T>
class CopyOnWrite {
public:
    CopyOnWrite() = default;
    CopyOnWrite(T value) : shared(std::make_shared<T>(std::move(value))) {}

    const T& operator*() const {
        static const T fresh;
        return shared != nullptr ? *shared : fresh;
    }
    const T* operator->() const { return &**this; }

    // To write to, until the next copy is made: other copies keep what they have.
    T& Edit() {
        if (shared == nullptr || shared.use_count() > 1) {
            shared = std::make_shared<T>(**this);
        }
        return *shared;
    }

    // One is a copy of the other, and neither was written to since.
    bool IsSameAs(const CopyOnWrite& other) const { return shared == other.shared; }

private:
    std::shared_ptr<T> shared; // null: a fresh T
};
