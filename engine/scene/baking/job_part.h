#pragma once

// A part of a longer job that runs on all processors.

#include <atomic>

#include "platform/jobs/jobs.h"

struct JobPart {
    JobControl* control = nullptr;
    float start = 0, share = 1; // of the job's progress
};

// ParallelFor that reports its progress and ends early when the job is cancelled, which false says.
template <typename Work>
bool RunJobPart(const JobPart& part, int count, int grain, Work work) {
    std::atomic<int> done = 0;
    ParallelFor(count, grain, [&](int begin, int end) {
        if (IsCancelled(part.control)) {
            return;
        }
        work(begin, end);
        done += end - begin;
        ReportProgress(part.control, part.start + part.share * static_cast<float>(done) /
                                                      static_cast<float>(count));
    });
    return !IsCancelled(part.control);
}
