#pragma once

// The objects that ship with Brackfen to be copied: rocks, plants, furniture and tools. Each kind
// is a project of the bank browser; the first object of each is also in one of the four banks.

#include <string>

// Writes all files into the folder. Gives the reason if one fails, else nothing.
std::string WriteBankProjects(const std::string& folder);
