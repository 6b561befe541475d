#pragma once

#include <cstdint>

// Of the whole machine, in bytes.
uint64_t BuiltInMemory();
