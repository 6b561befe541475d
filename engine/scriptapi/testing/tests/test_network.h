#pragma once

// Games of tests neither hear nor disturb others that play on this machine, be it in other tests:
// they use a port that no other process has.

#include "engine/game/network_access.h"

// The games of one process meet. Players are on machines of their own, all of them this one.
NetworkAccess TestNetwork(int player = 0);
