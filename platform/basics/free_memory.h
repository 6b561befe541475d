#pragma once

#include <malloc.h>

#include <vector>

// Empties the vector and gives its memory back. Both clear() and `= {}` keep it for later use.
template <typename Element>
void FreeMemory(std::vector<Element>& elements) {
    std::vector<Element>().swap(elements);
}

// Gives the system what was freed and is else kept for later use. It takes some 30 ms after large
// meshes.
inline void ReturnFreedMemory() {
    malloc_trim(0);
}
