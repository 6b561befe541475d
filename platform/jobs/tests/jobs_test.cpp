#include "platform/jobs/jobs.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>
#include <vector>

TEST(Jobs, ParallelForVisitsEveryItemOnceAlsoWhenNested) {
    std::vector<int> visits(10000);
    ParallelFor(100, 7, [&](int begin, int end) {
        for (int row = begin; row < end; row++) {
            ParallelFor(100, 9, [&](int from, int to) {
                for (int column = from; column < to; column++) {
                    visits[row * 100 + column]++;
                }
            });
        }
    });
    EXPECT_EQ(std::accumulate(visits.begin(), visits.end(), 0), 10000);
    EXPECT_EQ(visits, std::vector<int>(10000, 1));
}

TEST(Jobs, CancelledJobEndsAndIsJoined) {
    std::atomic<int> ended = 0;
    {
        std::vector<Job> jobs;
        for (int i = 0; i < 100; i++) {
            jobs.push_back(StartJob([&](JobControl& control) {
                while (!control.cancelled) {
                    std::this_thread::yield();
                }
                ended++;
            }));
        }
    }
    EXPECT_EQ(ended, 100);
}
