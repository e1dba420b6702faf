// Queues of records that belong to others: linked through their first field, guarded by a mutex.

#include <lumenfold/os_utilities.h>

#include <mutex>

#include "frame/operations.h"

namespace lumenfold {
namespace {

using QueueMutex = std::recursive_mutex;

std::unique_lock<QueueMutex> guard(const QueueHeader& queue) {
  auto* mutex = static_cast<QueueMutex*>(queue.mutex);
  return mutex ? std::unique_lock(*mutex) : std::unique_lock<QueueMutex>();
}

void initQueueHeader(QueueHeader* queue) {
  if (queue) *queue = {.mutex = new QueueMutex};
}

void closeQueueHeader(QueueHeader* queue) {
  if (!queue) return;
  delete static_cast<QueueMutex*>(queue->mutex);
  queue->mutex = nullptr;
}

void enqueueElement(void* record, QueueHeader* queue) {
  if (!record || !queue) return;
  auto* element = static_cast<QueueElement*>(record);
  const auto lock = guard(*queue);
  for (const QueueElement* each = queue->first; each; each = each->link)
    if (each == element) return;
  element->link = nullptr;
  (queue->first ? queue->last->link : queue->first) = element;
  queue->last = element;
}

/// The element keeps its link.
std::int16_t dequeueElement(void* element, QueueHeader* queue) {
  if (!element || !queue) return -1;
  const auto lock = guard(*queue);
  QueueElement* before = nullptr;
  QueueElement* each = queue->first;
  while (each && each != element) {
    before = each;
    each = each->link;
  }
  if (!each) return -1;
  (before ? before->link : queue->first) = each->link;
  if (queue->last == each) queue->last = before;
  return 0;
}

constexpr Implementation operations[] = {
    implements<InitQueueHeader, initQueueHeader>(),
    implements<CloseQueueHeader, closeQueueHeader>(),
    implements<EnqueueElement, enqueueElement>(),
    implements<DequeueElement, dequeueElement>(),
};
const OperationList queueOperations{operations};

}  // namespace
}  // namespace lumenfold
