#pragma once

#include <string_view>

constexpr std::string_view productName = "Brackfen";
constexpr std::string_view productVersion = "3.13.29.2023";
constexpr std::string_view releaseName = "Linux";
