// What other folders need of timer and service tasks beyond the public operations.
#pragma once

#include <lumenfold/os_utilities.h>

namespace lumenfold {

/// For the owner of a task that is about to free its record: waits until no other thread is inside
/// the task's procedure and unlinks the task for good. Call it without a lock that the procedure
/// takes.
void finishTimerTask(TimerTask* task);

/// For its own procedure: whether another thread has primed it again meanwhile.
bool isTimerTaskArmed(const TimerTask* task);

/// Takes a task out that has not run yet; 0, or -1 when the service thread has it already.
std::int16_t dequeueServiceThreadTask(ServiceTask* task);

/// finishTimerTask for a service task: takes it out, and waits until no other thread is inside its
/// procedure.
void finishServiceTask(ServiceTask* task);

/// Both queues forget their tasks, whose records may be gone.
void clearTimerAndServiceQueues();

}  // namespace lumenfold
