// Memory for the whole program. Large blocks (meshes, pictures, undo copies) ask the system for
// large pages: with those of 4 KiB, touching a fresh block for the first time takes longer than the
// work on it. Building and welding meshes of a million faces takes half the time this way where the
// system only gives large pages to those who ask.

#include <sys/mman.h>

#include <cstddef>
#include <cstdlib>
#include <new>

// The sanitizers bring memory functions of their own.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

constexpr std::size_t largePage = 2 << 20;
constexpr std::size_t smallestLargeBlock = 4 * largePage;

void* Allocate(std::size_t size) {
    if (size < smallestLargeBlock) {
        return std::malloc(size == 0 ? 1 : size);
    }
    const std::size_t whole = (size + largePage - 1) / largePage * largePage;
    void* const block = whole < size ? nullptr : std::aligned_alloc(largePage, whole);
    if (block != nullptr) {
        madvise(block, whole, MADV_HUGEPAGE); // a wish: small pages do as well
    }
    return block;
}

} // namespace

void* operator new(std::size_t size) {
    while (true) {
        if (void* const block = Allocate(size)) {
            return block;
        }
        if (const std::new_handler handler = std::get_new_handler()) {
            handler();
        } else {
            throw std::bad_alloc();
        }
    }
}

void operator delete(void* block) noexcept {
    std::free(block);
}

void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}

#endif
