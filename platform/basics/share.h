#pragma once

// How a record that everybody includes, such as the session, holds records that few need: it only
// declares them. Then a changed share rebuilds only those who use it.
//
// A share is made when it is first used. That is not guarded: one thread at a time may use it.

#include <memory>
#include <utility>
#include <vector>

// Owns one T, which need only be declared where the share is declared, moved or destroyed.
template <class T>
class Share {
public:
    Share() = default;
    Share(Share&&) noexcept = default;
    Share& operator=(Share&&) noexcept = default;

    T& operator*() { return Made(); }
    const T& operator*() const { return Made(); }
    T* operator->() { return &Made(); }
    const T* operator->() const { return &Made(); }

    // Null if nobody has used it yet.
    T* IfMade() const { return value.get(); }

    // The next use finds a fresh one.
    void Reset() { value.reset(); }

private:
    T& Made() const {
        if (value == nullptr) {
            value = std::make_shared<T>();
        }
        return *value;
    }

    mutable std::shared_ptr<T> value; // never shared: it remembers how a T is destroyed
};

// Owns one record of each type that is asked for, so its owner needn't even declare them. They are
// destroyed in the reverse order of their making.
class ShareSet {
public:
    ShareSet() = default;
    ShareSet(ShareSet&&) noexcept = default;
    ShareSet& operator=(ShareSet&& other) noexcept {
        Reset();
        shares.swap(other.shares);
        return *this;
    }
    ~ShareSet() { Reset(); }

    template <class T>
    T& Get() {
        return Made<T>();
    }
    template <class T>
    const T& Get() const {
        return Made<T>();
    }

    // Null if nobody has asked for one yet.
    template <class T>
    T* IfMade() const {
        for (const Entry& entry : shares) {
            if (entry.type == &typeMark<T>) {
                return static_cast<T*>(entry.value.get());
            }
        }
        return nullptr;
    }

    void Reset() {
        while (!shares.empty()) {
            // Taken out first, since its destructor may ask for another share.
            const Entry last = std::move(shares.back());
            shares.pop_back();
        }
    }

private:
    struct Entry {
        const char* type;
        std::shared_ptr<void> value;
    };

    template <class T>
    static inline char typeMark = 0; // its address stands for the type

    template <class T>
    T& Made() const {
        if (T* found = IfMade<T>()) {
            return *found;
        }
        auto made = std::make_shared<T>();
        shares.push_back({&typeMark<T>, made});
        return *made;
    }

    mutable std::vector<Entry> shares;
};
