#pragma once

// The seal tells whether a project file is still as it was saved. It lies at the end of the
// header's banner, where other programs don't look and which they fill anew when they save:
//
//   byte 240: 8 bytes marker | u64 length of the file | u32 CRC-32 of all bytes around the seal
//
// It finds accidents, not forgeries. Files without a seal are read unchecked.

#include <cstdint>
#include <span>
#include <string>

#include "platform/files/file_streams.h"

// Of the bytes so far.
struct ProjectSeal {
    uint64_t length = 0;
    uint32_t checksum = 0;
};

// Takes the next bytes of the file, in pieces of any size.
void AddToProjectSeal(ProjectSeal& seal, std::span<const uint8_t> bytes);
// Into the header, when all of the file is written.
void WriteProjectSeal(FileWriter& target, const ProjectSeal& seal);

// False: the file has a seal, and was cut or changed since. The error says which.
[[nodiscard]] bool CheckProjectSeal(std::span<const uint8_t> file, std::string& error);
// To read what can still be read of a damaged file. One without a seal stays as it is.
void RemoveProjectSeal(std::span<uint8_t> file);
