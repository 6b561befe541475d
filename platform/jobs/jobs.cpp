#include "platform/jobs/jobs.h"

#include <sched.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "platform/jobs/inherited_values.h"
#include "platform/jobs/one_thread.h"
#include "platform/jobs/run_in_memory.h"

struct JobState {
    JobControl control;
    std::function<void(JobControl&)> work;
    InheritedValues values = ValuesOfThisThread(); // of the one that starts it
    std::atomic<bool> taken = false;               // by the one thread that runs it
    std::atomic<bool> done = false;
    std::thread thread; // of its own, or none
};

namespace {

constinit thread_local bool worksAlone = false; // see OneThread
[[maybe_unused]] const bool isInherited = InheritInJobs([] { return BytesOfVariable(worksAlone); });

// Runs the job unless another thread has taken it.
void RunJob(JobState& job) {
    if (job.taken.exchange(true)) {
        return;
    }
    const InheritedValues own = ValuesOfThisThread(); // it may be the one that joins
    SetValuesOfThisThread(job.values);
    // Without memory the work ends, but not the program.
    static_cast<void>(RunInMemory([&] { job.work(job.control); }));
    SetValuesOfThisThread(own);
    job.work = nullptr;
    job.done.store(true);
    job.done.notify_all();
}

// One call of ParallelFor, which lives as long as the call.
struct ParallelLoop {
    const std::function<void(int, int)>& body;
    const int count;
    const int grain;
    InheritedValues values = {};   // of the caller, for those who help
    std::atomic<int64_t> next = 0; // the first item that nobody has taken
    int helpers = 0;               // pool threads that are in it; guarded by the pool's mutex
    std::atomic<bool> hasFailed = false;
    std::exception_ptr failure = {}; // the first one; read when all have left

    bool HasWork() const { return next < count; }
};

void RunRanges(ParallelLoop& loop) {
    try {
        for (int64_t begin = loop.next.fetch_add(loop.grain); begin < loop.count;
             begin = loop.next.fetch_add(loop.grain)) {
            const int64_t end = std::min<int64_t>(loop.count, begin + loop.grain);
            loop.body(static_cast<int>(begin), static_cast<int>(end));
        }
    } catch (...) {
        loop.next = loop.count;
        if (!loop.hasFailed.exchange(true)) {
            loop.failure = std::current_exception();
        }
    }
}

// Those that this process may use: the machine can have more.
int ProcessorCount() {
    static const int count = [] {
        cpu_set_t usable;
        return sched_getaffinity(0, sizeof(usable), &usable) == 0
                   ? CPU_COUNT(&usable)
                   : std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
    }();
    return count;
}

class JobPool {
public:
    JobPool() {
        const int count = std::max(2, ProcessorCount()) - 1;
        for (int i = 0; i < count; i++) {
            threads.emplace_back([this] { Work(); });
        }
    }

    ~JobPool() {
        {
            const std::lock_guard lock(mutex);
            ending = true;
        }
        wake.notify_all();
        for (std::thread& thread : threads) {
            thread.join();
        }
    }

    void Add(std::shared_ptr<JobState> job, bool isLater) {
        {
            const std::lock_guard lock(mutex);
            (isLater ? laterJobs : jobs).push_back(std::move(job));
        }
        wake.notify_one();
    }

    // Waking a thread costs as much as many small ranges. So the caller wakes one, and each that
    // finds work wakes two more: an empty loop takes 20 microseconds instead of 140.
    void Run(ParallelLoop& loop) {
        loop.values = ValuesOfThisThread();
        {
            const std::lock_guard lock(mutex);
            loops.push_back(&loop);
        }
        wake.notify_one();
        RunRanges(loop);
        std::unique_lock lock(mutex);
        loops.erase(std::find(loops.begin(), loops.end(), &loop));
        helperLeft.wait(lock, [&] { return loop.helpers == 0; });
    }

private:
    // The newest loop with work left: those inside others end first.
    ParallelLoop* FindLoop() const {
        const auto found = std::find_if(loops.rbegin(), loops.rend(),
                                        [](const ParallelLoop* loop) { return loop->HasWork(); });
        return found == loops.rend() ? nullptr : *found;
    }

    void Work() {
        std::unique_lock lock(mutex);
        while (!ending) {
            // Someone waits for a loop right now, so they go before jobs.
            if (ParallelLoop* loop = FindLoop()) {
                loop->helpers++;
                lock.unlock();
                wake.notify_one();
                wake.notify_one();
                SetValuesOfThisThread(loop->values);
                RunRanges(*loop);
                lock.lock();
                if (--loop->helpers == 0) {
                    helperLeft.notify_all();
                }
            } else if (auto& waiting = jobs.empty() ? laterJobs : jobs; !waiting.empty()) {
                const std::shared_ptr<JobState> job = std::move(waiting.front());
                waiting.pop_front();
                lock.unlock();
                RunJob(*job);
                lock.lock();
            } else {
                wake.wait(lock);
            }
        }
    }

    std::mutex mutex; // guards the fields below
    std::condition_variable wake;
    std::condition_variable helperLeft;
    std::deque<std::shared_ptr<JobState>> jobs;
    std::deque<std::shared_ptr<JobState>> laterJobs; // taken when no others wait
    std::vector<ParallelLoop*> loops;
    bool ending = false;
    std::vector<std::thread> threads;
};

JobPool& Pool() {
    static JobPool pool;
    return pool;
}

Job AddJob(std::function<void(JobControl&)> work, bool isLater) {
    auto state = std::make_shared<JobState>();
    state->work = std::move(work);
    Pool().Add(state, isLater);
    return Job(std::move(state));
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
    if (!state) {
        return;
    }
    if (state->thread.joinable()) {
        state->thread.join();
    } else {
        RunJob(*state);
        state->done.wait(false);
    }
}

float Job::Progress() const {
    return state ? state->control.progress.load() : 0;
}

Job StartJob(std::function<void(JobControl&)> work) {
    return AddJob(std::move(work), false);
}

Job StartLaterJob(std::function<void(JobControl&)> work) {
    return AddJob(std::move(work), true);
}

Job StartThread(std::function<void(JobControl&)> work) {
    auto state = std::make_shared<JobState>();
    state->work = std::move(work);
    state->thread = std::thread([job = state.get()] { RunJob(*job); });
    return Job(std::move(state));
}

void ParallelFor(int count, int grain, const std::function<void(int, int)>& body) {
    ParallelLoop loop{body, count, std::max(1, grain)};
    if (count <= loop.grain || worksAlone || ProcessorCount() == 1) {
        RunRanges(loop);
    } else {
        Pool().Run(loop);
    }
    if (loop.failure) {
        std::rethrow_exception(loop.failure);
    }
}

int WorkerCount() {
    return worksAlone ? 1 : ProcessorCount();
}

OneThread::OneThread(bool isOn) : before(std::exchange(worksAlone, worksAlone || isOn)) {}

OneThread::~OneThread() {
    worksAlone = before;
}
