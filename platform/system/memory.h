#pragma once

#include <cstdint>

// Of the whole machine, in bytes.
uint64_t BuiltInMemory();
// What programs can still take of it without others having to go.
uint64_t AvailableMemory();
