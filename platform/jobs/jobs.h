#pragma once

// Work on other threads. One pool serves the whole program; whoever starts a job joins it, asks it
// to stop through its control, and never ends it from outside. All jobs end before main does, as
// they belong to records that main owns.

#include <atomic>
#include <functional>
#include <memory>

// Shared by a long operation and whoever waits for it.
struct JobControl {
    std::atomic<bool> cancelled = false; // the operation looks at this and returns early
    std::atomic<float> progress = 0;     // 0 to 1, written by the operation
};

// For operations that may run without one.
inline bool IsCancelled(const JobControl* control) {
    return control != nullptr && control->cancelled;
}
inline void ReportProgress(JobControl* control, float progress) {
    if (control != nullptr) {
        control->progress = progress;
    }
}

struct JobState;

// One started job. Destroying it cancels the job and waits for its end.
class Job {
public:
    Job() = default;
    explicit Job(std::shared_ptr<JobState> state);
    Job(Job&&) noexcept = default;
    Job& operator=(Job&& other) noexcept;
    ~Job();

    bool Started() const { return state != nullptr; }
    bool Done() const;
    void Cancel();
    // Waits for the end. A job that no thread has taken yet runs on the calling thread.
    void Join();
    float Progress() const;

private:
    std::shared_ptr<JobState> state;
};

// Runs the work on the pool, which has a thread less than there are processors. For work that
// computes; it must not throw.
[[nodiscard]] Job StartJob(std::function<void(JobControl&)> work);
// The same for work that nobody waits for yet: all other jobs go before it.
[[nodiscard]] Job StartLaterJob(std::function<void(JobControl&)> work);

// Runs the work on a thread of its own. For work that mostly waits (network, sound) or lasts as
// long as its owner: on the pool it would keep others from starting.
[[nodiscard]] Job StartThread(std::function<void(JobControl&)> work);

// Calls body(begin, end) for ranges of at most grain items that cover 0 to count, on all
// processors, and returns when all are done. The ranges do not depend on the number of threads.
// May be called from within a job.
void ParallelFor(int count, int grain, const std::function<void(int begin, int end)>& body);

// Threads that work at the same time in ParallelFor, the caller included.
int WorkerCount();
