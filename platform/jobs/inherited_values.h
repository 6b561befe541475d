#pragma once

// Settings that each thread has for itself, and that work takes along to other threads: a job, and
// each range of a parallel loop, begins with the values of the thread that started it.

#include <array>
#include <cstddef>
#include <span>

// The bytes of a thread_local variable, on the calling thread.
using FindThreadVariable = std::span<std::byte> (*)();

// Call it before main, to initialise a constant beside the variable. Returns true.
bool InheritInJobs(FindThreadVariable find);

template <typename T>
std::span<std::byte> BytesOfVariable(T& variable) {
    return std::as_writable_bytes(std::span(&variable, 1));
}

// All these variables, one after the other.
struct InheritedValues {
    std::array<std::byte, 64> bytes = {};
};
InheritedValues ValuesOfThisThread();
void SetValuesOfThisThread(const InheritedValues& values);
