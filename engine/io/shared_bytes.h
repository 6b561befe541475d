#pragma once

// Bytes that are only read, however they came into memory. Copies share them.

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

class SharedBytes {
public:
    SharedBytes() = default;
    SharedBytes(std::vector<uint8_t> bytes);
    SharedBytes(std::initializer_list<uint8_t> bytes) : SharedBytes(std::vector(bytes)) {}
    SharedBytes(std::shared_ptr<const uint8_t[]> bytes, size_t byteCount);
    // They serve for moves too, which would leave a count without bytes.
    SharedBytes(const SharedBytes&) = default;
    SharedBytes& operator=(const SharedBytes&) = default;

    const uint8_t* data() const { return first.get(); }
    size_t size() const { return count; }
    bool empty() const { return count == 0; }
    const uint8_t* begin() const { return data(); }
    const uint8_t* end() const { return data() + count; }
    const uint8_t& operator[](size_t i) const { return data()[i]; }
    bool operator==(const SharedBytes& other) const;

    // Keeps all of the bytes in memory, not only its own.
    SharedBytes Part(size_t start, size_t byteCount) const;
    void clear() { *this = SharedBytes(); }

private:
    std::shared_ptr<const uint8_t[]> first;
    size_t count = 0;
};

// A large file, read on all processors. It is copied and not mapped, so nothing that other programs
// do to it can crash a reader. No value: it can't be read, or was cut meanwhile.
std::optional<SharedBytes> ReadLargeFile(std::string_view path);
