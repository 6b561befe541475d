#include "platform/jobs/jobs.h"

#include <gtest/gtest.h>

#include <climits>
#include <numeric>
#include <thread>
#include <vector>

#include "platform/jobs/one_thread.h"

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

// Calls from several threads share the pool, and late helpers find their call over.
TEST(Jobs, ManySmallParallelForsAtOnce) {
    std::vector<Job> callers;
    std::atomic<int> sum = 0;
    for (int caller = 0; caller < 4; caller++) {
        callers.push_back(StartThread([&](JobControl&) {
            for (int i = 0; i < 2000; i++) {
                std::atomic<int> visits = 0;
                ParallelFor(5, 2, [&](int begin, int end) { visits += end - begin; });
                sum += visits;
            }
        }));
    }
    for (Job& caller : callers) {
        caller.Join();
    }
    EXPECT_EQ(sum, 4 * 2000 * 5);
    ParallelFor(0, 1, [&](int, int) { sum = -1; });
    ParallelFor(-5, 1, [&](int, int) { sum = -1; });
    std::atomic<int64_t> length = 0;
    ParallelFor(INT_MAX, INT_MAX / 3, [&](int begin, int end) { length += end - begin; });
    EXPECT_EQ(length, INT_MAX);
    EXPECT_NE(sum, -1);
}

TEST(Jobs, JoinWaitsForResultsAndFreesWhatTheWorkHeld) {
    const auto held = std::make_shared<int>(1);
    std::vector<Job> jobs;
    std::vector<int> results(200);
    for (int i = 0; i < 200; i++) {
        const auto work = [&results, held, i](JobControl& control) {
            results[i] = i + *held;
            control.progress = 1;
        };
        jobs.push_back(i % 10 == 0 ? StartThread(work) : StartJob(work));
    }
    for (int i = 0; i < 200; i++) {
        jobs[i].Join();
        EXPECT_TRUE(jobs[i].Done());
        EXPECT_EQ(jobs[i].Progress(), 1);
        EXPECT_EQ(results[i], i + 1);
    }
    EXPECT_EQ(held.use_count(), 1);
}

TEST(Jobs, CancelledJobEndsAndIsJoined) {
    std::atomic<int> ended = 0;
    {
        std::vector<Job> jobs;
        for (int i = 0; i < 100; i++) {
            const auto work = [&](JobControl& control) {
                while (!control.cancelled) {
                    std::this_thread::yield();
                }
                ended++;
            };
            jobs.push_back(i % 10 == 0 ? StartThread(work) : StartJob(work));
        }
        jobs[0] = Job(); // as the destructor does
    }
    EXPECT_EQ(ended, 100);
}

// Also what a job of that thread divides among others.
TEST(Jobs, OneThreadWorksAlone) {
    const OneThread alone(true);
    StartThread([](JobControl&) {
        const std::thread::id own = std::this_thread::get_id();
        std::atomic<int> foreign = 0;
        ParallelFor(1000, 1, [&](int, int) {
            std::this_thread::yield();
            foreign += std::this_thread::get_id() != own;
        });
        EXPECT_EQ(foreign, 0);
    }).Join();
}

// Whoever waits for it goes on, and so does the program.
TEST(Jobs, EndWhenMemoryRunsOut) {
    const auto work = [](JobControl&) {
        ParallelFor(100, 1, [](int, int) { throw std::bad_alloc(); });
    };
    for (const auto start : {StartJob, StartLaterJob, StartThread}) {
        Job job = start(work);
        job.Join();
        EXPECT_TRUE(job.Done());
    }
}
