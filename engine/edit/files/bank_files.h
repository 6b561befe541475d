#pragma once

// The banks outlive the program in the files bank0.tmp to bank3.tmp of a folder. All numbers have
// 32 bits, little-endian:
//
//   vertices V | faces F | keys K | status | status2 | envMapped | status3 | length L of the names
//   L bytes: the names of the keys, with zeros between them
//   V times x, y, z, u, v
//   K times V times x, y, z
//   F times n0, n1, n2, nt, nt2, ref, tag, mark
//
// Behind these stand the textures whose numbers the faces have, and the fields of the object
// (engine/scene/object_fields.h).

#include <map>
#include <memory>
#include <string_view>

struct Object3D;
struct StockTexture; // engine/edit/textures/stock_textures.h

constexpr int bankCount = 4;

std::string BankPath(std::string_view folder, int bank);

[[nodiscard]] bool WriteObjectBank(std::string_view folder, int bank, const Object3D& mesh,
                                   const std::map<int, StockTexture>* textures = nullptr);
// Null: the file is missing or damaged.
std::unique_ptr<Object3D> ReadObjectBank(std::string_view folder, int bank,
                                         std::map<int, StockTexture>* textures = nullptr);

// What the editor starts with: the user's file or, until there is one, the one that ships with the
// program. Null: the bank is empty.
std::unique_ptr<Object3D> ReadStartBank(std::string_view userFolder, std::string_view programFolder,
                                        int bank, std::map<int, StockTexture>& textures);
// The bank stays empty at the next start, too.
[[nodiscard]] bool EmptyBankFile(std::string_view userFolder, int bank);
