#include "platform/jobs/jobs.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

struct JobState {
    JobControl control;
    std::function<void(JobControl&)> work;
    std::atomic<bool> taken = false; // by the one thread that runs it
    std::atomic<bool> done = false;
};

namespace {

// Runs the job unless another thread has taken it.
void RunJob(JobState& job) {
    if (job.taken.exchange(true)) {
        return;
    }
    job.work(job.control);
    job.work = nullptr;
    job.done.store(true);
    job.done.notify_all();
}

class JobPool {
public:
    JobPool() {
        const int count = std::max(2u, std::thread::hardware_concurrency()) - 1;
        for (int i = 0; i < count; i++) {
            threads.emplace_back([this](std::stop_token stop) { Work(stop); });
        }
    }

    ~JobPool() {
        for (std::jthread& thread : threads) {
            thread.request_stop();
        }
        wake.notify_all();
    }

    void Add(std::shared_ptr<JobState> job) {
        {
            const std::lock_guard lock(mutex);
            queue.push_back(std::move(job));
        }
        wake.notify_one();
    }

    int ThreadCount() const { return static_cast<int>(threads.size()); }

private:
    void Work(std::stop_token stop) {
        while (true) {
            std::shared_ptr<JobState> job;
            {
                std::unique_lock lock(mutex);
                if (!wake.wait(lock, stop, [this] { return !queue.empty(); })) {
                    return;
                }
                job = std::move(queue.front());
                queue.pop_front();
            }
            RunJob(*job);
        }
    }

    std::mutex mutex;
    std::condition_variable_any wake;
    std::deque<std::shared_ptr<JobState>> queue;
    std::vector<std::jthread> threads; // last: they end before what they use
};

JobPool& Pool() {
    static JobPool pool;
    return pool;
}

} // namespace

Job::Job(std::shared_ptr<JobState> state) : state(std::move(state)) {}

Job& Job::operator=(Job&& other) noexcept {
    if (this != &other) {
        Cancel();
        Join();
        state = std::move(other.state);
    }
    return *this;
}

Job::~Job() {
    Cancel();
    Join();
}

bool Job::Done() const {
    return !state || state->done.load();
}

void Job::Cancel() {
    if (state) {
        state->control.cancelled.store(true);
    }
}

void Job::Join() {
    if (state) {
        RunJob(*state);
        state->done.wait(false);
    }
}

float Job::Progress() const {
    return state ? state->control.progress.load() : 0;
}

Job StartJob(std::function<void(JobControl&)> work) {
    auto state = std::make_shared<JobState>();
    state->work = std::move(work);
    Pool().Add(state);
    return Job(std::move(state));
}

void ParallelFor(int count, int grain, const std::function<void(int, int)>& body) {
    grain = std::max(1, grain);
    const int ranges = count <= 0 ? 0 : (count - 1) / grain + 1;
    std::atomic<int> next = 0;
    const auto work = [&](JobControl&) {
        for (int range = next++; range < ranges; range = next++) {
            const int begin = range * grain;
            body(begin, std::min(count, begin + std::min(grain, count - begin)));
        }
    };
    std::vector<Job> helpers;
    for (int i = 1; i < std::min(ranges, WorkerCount()); i++) {
        helpers.push_back(StartJob(work));
    }
    JobControl control;
    work(control);
}

int WorkerCount() {
    return Pool().ThreadCount() + 1;
}
