#pragma once

// How the games of a session may use the network. A session share; see run_shares.h.

#include <cstdint>
#include <string>

struct NetworkAccess {
    uint32_t machine = 0;     // the only address of this machine to use; 0: all of its networks
    uint16_t port = 0;        // the only one to use; 0: those that games name, and the usual ones
    double patience = 15;     // seconds that a function waits for others at most
    std::string lobbyAddress; // of a web server that brings players together; empty: there is none
};
