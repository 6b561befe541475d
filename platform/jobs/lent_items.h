#pragma once

// Things that one thread at a time can use and that are costly to make, such as compiled scripts:
// there are as many as threads have needed at the same moment.

#include <memory>
#include <mutex>
#include <vector>

template <typename T>
class LentItems {
public:
    // `make` returns a new item, for when all are in use.
    template <typename Make>
    std::unique_ptr<T> Take(const Make& make) {
        {
            const std::lock_guard lock(mutex);
            if (!resting.empty()) {
                std::unique_ptr<T> item = std::move(resting.back());
                resting.pop_back();
                return item;
            }
        }
        return make();
    }
    void PutBack(std::unique_ptr<T> item) {
        const std::lock_guard lock(mutex);
        resting.push_back(std::move(item));
    }

private:
    std::mutex mutex;
    std::vector<std::unique_ptr<T>> resting;
};
