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

void* TryToAllocate(std::size_t size, std::size_t alignment) {
    if (size < smallestLargeBlock || alignment > largePage) {
        const std::size_t some = size == 0 ? 1 : size;
        return alignment <= __STDCPP_DEFAULT_NEW_ALIGNMENT__ ? std::malloc(some)
                                                             : std::aligned_alloc(alignment, some);
    }
    const std::size_t whole = (size + largePage - 1) / largePage * largePage;
    void* const block = whole < size ? nullptr : std::aligned_alloc(largePage, whole);
    if (block != nullptr) {
        madvise(block, whole, MADV_HUGEPAGE); // a wish: small pages do as well
    }
    return block;
}

void* Allocate(std::size_t size, std::size_t alignment) {
    while (true) {
        if (void* const block = TryToAllocate(size, alignment)) {
            return block;
        }
        if (const std::new_handler handler = std::get_new_handler()) {
            handler();
        } else {
            throw std::bad_alloc();
        }
    }
}

} // namespace

void* operator new(std::size_t size) {
    return Allocate(size, __STDCPP_DEFAULT_NEW_ALIGNMENT__);
}

void* operator new(std::size_t size, std::align_val_t alignment) {
    return Allocate(size, static_cast<std::size_t>(alignment));
}

void operator delete(void* block) noexcept {
    std::free(block);
}

void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}

void operator delete(void* block, std::align_val_t) noexcept {
    std::free(block);
}

void operator delete(void* block, std::size_t, std::align_val_t) noexcept {
    std::free(block);
}

#endif
