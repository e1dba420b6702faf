// Threads of the library's own: signals are the client's, and never come to them.
#pragma once

#include <signal.h>

#include <thread>
#include <utility>

namespace lumenfold::platform {

/// A new thread begins with the signals that its maker has blocked. Those of a fault stay open:
/// they come to whoever has made it, and a client may want to report that.
template <typename Work>
std::thread quietThread(Work&& work) {
  struct Blocked {
    Blocked() {
      sigset_t all;
      sigfillset(&all);
      for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT, SIGTRAP})
        sigdelset(&all, fault);
      pthread_sigmask(SIG_BLOCK, &all, &before);
    }
    ~Blocked() { pthread_sigmask(SIG_SETMASK, &before, nullptr); }
    sigset_t before;
  } const forTheNewThread;
  return std::thread(std::forward<Work>(work));
}

}  // namespace lumenfold::platform
