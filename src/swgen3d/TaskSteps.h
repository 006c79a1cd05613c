#pragma once

#include <atomic>
#include <cstdint>

class WorkerPool;

// Work that is done in steps by several threads: the tasks of a step may run at the same time, and
// the next step begins when all of them have ended.
class TaskSteps {
public:
    static constexpr int kMaxThreads = 4;

protected:
    ~TaskSteps() = default;

    // Returns when the steps [first, end) are done. The caller's thread has number 0. Where the pool has no
    // idle thread, fewer do the work.
    void RunSteps(WorkerPool* pool, int threads, int first, int end);

    virtual int TaskCount(int step) const = 0; // 1 to 255
    virtual void RunTask(int step, int task, int thread) = 0;

private:
    struct Helper {
        TaskSteps* steps;
        int thread;
    };
    static void Help(void* helper);
    void TakePart(int thread);
    void Begin(int step);
    void AwaitChange(uint32_t ticket) const;

    std::atomic<uint32_t> m_ticket { 0 }; // the step, and in the low byte its next task
    std::atomic<int> m_unfinished { 0 };  // tasks of the step
    int m_end = 0;
};
