#pragma once

// This machine as the games on other machines see it.

#include <string>

#include "platform/net/addresses.h"

// The network that games use: if there are several, one of the small ones that homes have. No
// value: none is connected.
std::optional<LocalNetwork> GameNetwork();

std::string GetLocalAddress(); // empty: no network is connected
std::string GetLocalNetmask(); // "255.255.255.255" then
