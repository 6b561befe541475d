#pragma once

// Tests whose games announce themselves would hear each other, as they run in processes of their
// own at the same time. Each holds one of these while it plays; the others wait.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

class NetworkTurn {
public:
    NetworkTurn() { EXPECT_EQ(flock(file, LOCK_EX), 0); }
    ~NetworkTurn() { close(file); }
    NetworkTurn(const NetworkTurn&) = delete;
    NetworkTurn& operator=(const NetworkTurn&) = delete;

private:
    const int file = open((testing::TempDir() + "brackfen_network_turn").c_str(),
                          O_CREAT | O_RDWR | O_CLOEXEC, 0600);
};
