#include "platform/jobs/run_in_memory.h"

#include <new>

bool RunInMemory(const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (const std::bad_alloc&) {
        return false;
    }
}
