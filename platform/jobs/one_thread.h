#pragma once

// While one lives, the loops of its thread and of the jobs that it starts use no other thread:
//
//     const OneThread alone(!settings.useAllProcessors);
//     ParallelFor(...);

class OneThread {
public:
    explicit OneThread(bool isOn);
    ~OneThread();
    OneThread(const OneThread&) = delete;
    OneThread& operator=(const OneThread&) = delete;

private:
    bool before;
};
