#pragma once

#include <functional>

// False: memory ran out, and the work ended there. Jobs that nobody asks about it just end.
[[nodiscard]] bool RunInMemory(const std::function<void()>& work);
