#include "platform/system/machine.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

TEST(Machine, DatesFollowTheUsersZone) {
    setenv("TZ", "XXX-14", 1); // 14 hours ahead
    tzset();
    DateTime utc;
    DateTime local;
    do {
        utc = UtcNow();
        local = LocalNow();
    } while (UtcNow().hour != utc.hour);
    const bool nextDay = utc.hour >= 10;
    EXPECT_EQ(local.hour, (utc.hour + 14) % 24);
    EXPECT_EQ(local.weekday, (utc.weekday + nextDay) % 7);
    EXPECT_GE(utc.year, 2024);
    EXPECT_TRUE(utc.month >= 1 && utc.month <= 12 && utc.day >= 1 && utc.day <= 31);
}
