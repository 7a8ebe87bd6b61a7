// Stands in for the system's clocks, sleeps and waits in a program that links the object library
// `virtual_time`: engine_test(... VIRTUAL_TIME), or target_link_libraries(program PRIVATE
// virtual_time). Of all threads, those of forked processes included, one has the turn, until it
// waits. Next comes whose moment is first, then who came first; while all wait, the clock jumps. So
// a call of a minute takes no longer than its arithmetic, and goes the same way each time, on a
// busy machine, too.
//
// Limits: arithmetic takes no time here, so nothing tells whether a machine keeps up. Processor
// time stays real. Who looks for a change in a loop has to sleep, yield or read the clock in it.
// Files, terminals, and programs started by popen or system are waited for in real time, while all
// others stand still. A forked process must not start another program in its place, nor be stopped.
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <linux/futex.h>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>

// The system's function behind the one of this file.
#define REAL(name) reinterpret_cast<decltype(&name)>(SystemFunction<&name>(#name))

namespace {

template <auto kStandIn>
void* SystemFunction(const char* name) {
  static void* const function = dlsym(RTLD_NEXT, name);
  return function;
}

// Times are in nanoseconds, on the steady clock.
constexpr int64_t kMicrosecond = 1000, kMillisecond = 1000 * kMicrosecond;
constexpr int64_t kSecond = 1000 * kMillisecond;
constexpr int64_t kNever = INT64_MAX;
constexpr int64_t kBegin = 1000 * kSecond;
constexpr int64_t kCalendarAhead = 1'800'000'000 * kSecond;
constexpr int64_t kLongest = 48 * 3600 * kSecond;  // by then somebody waits in vain
constexpr int64_t kClockReading = 50, kYield = 20 * kMicrosecond;

constexpr int kMostThreads = 2048;
constexpr int kNobody = -1;
constexpr uint64_t kChildEnded = 1;  // a key; all others are made of addresses

struct Thread {
  std::atomic<uint32_t> has_turn;  // what it sleeps on
  std::atomic<bool> dead;          // with its process
  int process;                     // 0: no thread is here
  pid_t id;
  pthread_t handle;
  void* (*run)(void*);
  void* argument;
  // What it waits for; without both only for its moment.
  uint64_t key;
  uint64_t files;  // a bit for each, by its number
  const char* what;
};

// One end of a pair of sockets, or a pipe, which is its own peer.
struct Channel {
  ino_t number, peer;
};

// Shared by all processes. Only who has the turn touches it, but for the atomics.
struct Machine {
  int64_t now;
  uint64_t arrivals;
  int processes;  // that there ever were
  pid_t first_process;
  pid_t ending_thread, its_process;  // gave up its last turn, but is still there
  std::atomic<int> turn;
  int end;  // behind the last thread that there ever was
  struct {
    int64_t moment;    // when it goes on; kNever also where no thread is
    uint64_t arrival;  // decides between equal moments
  } order[kMostThreads];
  Thread threads[kMostThreads];
  uint16_t waiting[1024];  // threads, by the hash of their key
  Channel channels[1 << 16];
};

Machine* machine;
thread_local int self = kNobody;
int own_process = 1;
pid_t parent;  // of a forked process
pthread_key_t thread_end;

uint16_t& Waiting(uint64_t key) { return machine->waiting[key * 0x9E3779B97F4A7C15u >> 54]; }

int AddThread(int process) {
  for (int i = 0; i < kMostThreads; ++i) {
    Thread& thread = machine->threads[i];
    if (thread.process != 0) continue;
    machine->end = std::max(machine->end, i + 1);
    thread.process = process;
    thread.dead = false;
    thread.has_turn = 0;
    thread.what = "its beginning";
    machine->order[i] = {machine->now, ++machine->arrivals};
    return i;
  }
  fputs("virtual time: too many threads\n", stderr);
  abort();
}

void GoOn(int index) {
  Thread& thread = machine->threads[index];
  if (thread.key != 0) --Waiting(thread.key);
  thread.key = thread.files = 0;
  auto& order = machine->order[index];
  order = {std::min(order.moment, machine->now), ++machine->arrivals};
}

void RemoveThread(int index) {
  GoOn(index);
  machine->order[index].moment = kNever;
  machine->threads[index].process = 0;
}

// Answers how many; who came first goes on first.
int Wake(uint64_t key, int most) {
  int count = 0;
  for (; count < most && Waiting(key) > 0; ++count) {
    int first = kNobody;
    for (int i = 0; i < machine->end; ++i) {
      if (machine->threads[i].key != key) continue;
      if (first == kNobody || machine->order[i].arrival < machine->order[first].arrival) first = i;
    }
    if (first == kNobody) break;
    GoOn(first);
  }
  return count;
}

void WakeForFiles(uint64_t files) {
  for (int i = 0; i < machine->end; ++i) {
    if (machine->threads[i].files & files) GoOn(i);
  }
}

void RemoveProcess(int process) {
  for (int i = 0; i < machine->end; ++i) {
    if (machine->threads[i].process == process) RemoveThread(i);
  }
  Wake(kChildEnded, INT_MAX);
  WakeForFiles(~uint64_t{0});  // its files are closed
}

[[noreturn]] void GiveUp(const char* why) {
  fprintf(stderr, "virtual time: %s\n", why);
  for (int i = 0; i < machine->end; ++i) {
    const Thread& thread = machine->threads[i];
    if (thread.process == 0) continue;
    char file_name[60], name[20] = "\n";
    snprintf(file_name, sizeof(file_name), "/proc/%d/comm", thread.id);
    if (FILE* const file = fopen(file_name, "r")) {
      if (!fgets(name, sizeof(name), file)) name[0] = '\n';
      fclose(file);
    }
    fprintf(stderr, "  process %d waits for %s in thread %d, %s", thread.process, thread.what,
            thread.id, name);
  }
  kill(machine->first_process, SIGABRT);
  _exit(1);
}

int Next() {
  while (true) {
    int next = 0;
    for (int i = 1; i < machine->end; ++i) {
      const auto &first = machine->order[next], &other = machine->order[i];
      if (other.moment < first.moment ||
          (other.moment == first.moment && other.arrival < first.arrival)) {
        next = i;
      }
    }
    if (machine->threads[next].dead) {
      RemoveProcess(machine->threads[next].process);
      continue;
    }
    const int64_t moment = machine->order[next].moment;
    if (moment == kNever) GiveUp("all wait for ever");
    if (moment > kBegin + kLongest) GiveUp("two days have passed, so somebody waits in vain");
    machine->now = std::max(machine->now, moment);
    return next;
  }
}

void GiveTurn(int next) {
  while (true) {
    machine->turn = next;
    Thread& thread = machine->threads[next];
    if (thread.dead) {  // since a moment: its guard has not seen that it got the turn, or takes it
      int taken = next;
      if (!machine->turn.compare_exchange_strong(taken, kNobody)) return;
      next = Next();
      continue;
    }
    thread.has_turn = 1;
    REAL(syscall)(SYS_futex, &thread.has_turn, FUTEX_WAKE, 1, nullptr, nullptr, 0);
    return;
  }
}

void AwaitTurn() {
  constexpr timespec kLookAround = {1, 0};
  std::atomic<uint32_t>& has_turn = machine->threads[self].has_turn;
  while (has_turn.exchange(0) == 0) {
    REAL(syscall)(SYS_futex, &has_turn, FUTEX_WAIT, 0, &kLookAround, nullptr, 0);
    if (parent != 0 && getppid() != parent) _exit(1);  // the test was ended from outside
  }
  if (machine->ending_thread == 0) return;
  // Once it is gone, memory and the number of threads are the same each time.
  constexpr timespec kMoment = {0, 10 * kMicrosecond};
  while (REAL(syscall)(SYS_tgkill, machine->its_process, machine->ending_thread, 0) == 0) {
    REAL(nanosleep)(&kMoment, nullptr);
  }
  machine->ending_thread = 0;
}

// Until somebody wakes for the key or one of the files. False when the moment came first.
bool Wait(const char* what, uint64_t key, uint64_t files, int64_t moment) {
  Thread& thread = machine->threads[self];
  thread.what = what;
  thread.key = key;
  thread.files = files;
  if (key != 0) ++Waiting(key);
  machine->order[self] = {moment, ++machine->arrivals};
  if (const int next = Next(); next != self) {
    GiveTurn(next);
    AwaitTurn();
  }
  if (thread.key == 0 && thread.files == 0) return true;
  GoOn(self);
  return false;
}

void* const kFirstRound = &thread_end;
void* const kSecondRound = &own_process;

// In the second round nobody else has anything left to clean up.
void EndThread(void* round) {
  if (round == kFirstRound) {
    pthread_setspecific(thread_end, kSecondRound);
    return;
  }
  const pthread_t handle = machine->threads[self].handle;
  machine->ending_thread = gettid();
  machine->its_process = getpid();
  RemoveThread(self);
  Wake(handle ^ static_cast<uint64_t>(own_process) << 48, INT_MAX);
  GiveTurn(Next());
}

// Whoever comes first, perhaps before main, begins it with the turn.
Machine& TheMachine() {
  if (machine != nullptr) return *machine;
  void* const memory =
      mmap(nullptr, sizeof(Machine), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  if (memory == MAP_FAILED || pthread_key_create(&thread_end, EndThread) != 0) abort();
  machine = static_cast<Machine*>(memory);
  machine->now = kBegin;
  machine->processes = own_process;
  machine->first_process = getpid();
  for (auto& order : machine->order) order.moment = kNever;
  self = AddThread(own_process);
  machine->threads[self].id = getpid();
  machine->threads[self].handle = pthread_self();
  machine->turn = self;
  // Where one thread runs at a time, a second processor only makes the way to it longer. A program
  // begins where there is least to do.
  cpu_set_t processor;
  CPU_ZERO(&processor);
  CPU_SET(sched_getcpu(), &processor);
  sched_setaffinity(0, sizeof(processor), &processor);
  return *machine;
}

// Of something in this process that threads wait for.
uint64_t Key(uint64_t address) {
  TheMachine();
  return address ^ static_cast<uint64_t>(own_process) << 48;
}
uint64_t Key(const volatile void* object) { return Key(reinterpret_cast<uint64_t>(object)); }

int64_t Duration(const timespec& time) { return time.tv_sec * kSecond + time.tv_nsec; }

// Of either clock: the calendar is decades ahead.
int64_t Moment(const timespec& time) {
  const int64_t moment = Duration(time);
  return moment < kCalendarAhead / 2 ? moment : moment - kCalendarAhead;
}

timespec ReadClock(int64_t ahead) {
  const int64_t now = (TheMachine().now += kClockReading) + ahead;
  return {now / kSecond, now % kSecond};
}

int Sleep(int64_t until) {
  Wait("a moment", 0, 0, std::max(until, TheMachine().now + kYield));
  return 0;
}

void* RunThread(void* thread_index) {
  self = static_cast<int>(reinterpret_cast<intptr_t>(thread_index));
  Thread& thread = machine->threads[self];
  thread.id = gettid();
  pthread_setspecific(thread_end, kFirstRound);
  AwaitTurn();
  return thread.run(thread.argument);
}

bool IsRunning(pthread_t handle) {
  return std::any_of(machine->threads, machine->threads + machine->end, [&](const Thread& thread) {
    return thread.process == own_process && thread.handle == handle;
  });
}

struct Child {
  pid_t id;
  int process;
};

// Sees the end of a forked process, which may have had the turn, on a thread outside of it all.
void* GuardChild(void* argument) {
  const Child child = *static_cast<Child*>(argument);
  delete static_cast<Child*>(argument);
  siginfo_t end;
  while (waitid(P_PID, static_cast<id_t>(child.id), &end, WEXITED | WNOWAIT) != 0 &&
         errno == EINTR) {
  }
  for (int i = 0; i < machine->end; ++i) {
    if (machine->threads[i].process == child.process) machine->threads[i].dead = true;
  }
  int turn = machine->turn;
  if (turn != kNobody && machine->threads[turn].process == child.process &&
      machine->turn.compare_exchange_strong(turn, kNobody)) {
    RemoveProcess(child.process);
    GiveTurn(Next());
  }
  return nullptr;
}

Channel Find(int file) {
  struct stat about;
  if (fstat(file, &about) != 0) return {};
  const Channel& channel = TheMachine().channels[about.st_ino % std::size(machine->channels)];
  return channel.number == about.st_ino ? channel : Channel{};
}

void AddChannel(int end, int peer) {
  struct stat about, about_peer;
  if (fstat(end, &about) != 0 || fstat(peer, &about_peer) != 0) return;
  TheMachine().channels[about.st_ino % std::size(machine->channels)] = {about.st_ino,
                                                                        about_peer.st_ino};
}

uint64_t Bit(ino_t number) { return number == 0 ? 0 : uint64_t{1} << number % 64; }

bool IsReady(int file, int16_t events) {
  pollfd one = {file, events, 0};
  return REAL(poll)(&one, 1, 0) != 0;
}

bool IsWaiting(int file) { return (fcntl(file, F_GETFL) & O_NONBLOCK) == 0; }

}  // namespace

// What the system's headers declare: threads, clocks, processes, files.

int pthread_create(pthread_t* handle, const pthread_attr_t* attributes, void* (*run)(void*),
                   void* argument) noexcept {
  const int index = (TheMachine(), AddThread(own_process));
  Thread& thread = machine->threads[index];
  thread.run = run;
  thread.argument = argument;
  const int result = REAL(pthread_create)(handle, attributes, RunThread,
                                          reinterpret_cast<void*>(static_cast<intptr_t>(index)));
  if (result == 0) {
    thread.handle = *handle;
  } else {
    RemoveThread(index);
  }
  return result;
}

int pthread_join(pthread_t handle, void** result) {
  const uint64_t key = Key(handle);
  while (IsRunning(handle)) Wait("a thread's end", key, 0, kNever);
  return REAL(pthread_join)(handle, result);
}

// libc's own would let others sleep in earnest while the function waits for something.
int pthread_once(pthread_once_t* once, void (*run)()) {
  enum { kNew, kRunning, kDone };
  while (*once != kDone) {
    if (*once == kRunning) {
      Wait("what runs once", Key(once), 0, kNever);
      continue;
    }
    struct Running {
      explicit Running(pthread_once_t* state) : once(state) { *once = kRunning; }
      ~Running() {  // also after an exception
        *once = result;
        Wake(Key(once), INT_MAX);
      }
      pthread_once_t* const once;
      int result = kNew;
    } running(once);
    run();
    running.result = kDone;
  }
  return 0;
}

int pthread_mutex_lock(pthread_mutex_t* mutex) noexcept {
  while (true) {
    const int result = pthread_mutex_trylock(mutex);
    if (result != EBUSY) return result;
    Wait("a mutex", Key(mutex), 0, kNever);
  }
}

int pthread_mutex_unlock(pthread_mutex_t* mutex) noexcept {
  const int result = REAL(pthread_mutex_unlock)(mutex);
  Wake(Key(mutex), 1);
  return result;
}

int pthread_rwlock_rdlock(pthread_rwlock_t* lock) noexcept {
  while (true) {
    const int result = pthread_rwlock_tryrdlock(lock);
    if (result != EBUSY) return result;
    Wait("a lock for reading", Key(lock), 0, kNever);
  }
}

int pthread_rwlock_wrlock(pthread_rwlock_t* lock) noexcept {
  while (true) {
    const int result = pthread_rwlock_trywrlock(lock);
    if (result != EBUSY) return result;
    Wait("a lock for writing", Key(lock), 0, kNever);
  }
}

int pthread_rwlock_unlock(pthread_rwlock_t* lock) noexcept {
  const int result = REAL(pthread_rwlock_unlock)(lock);
  Wake(Key(lock), INT_MAX);
  return result;
}

static int WaitForSignal(pthread_cond_t* condition, pthread_mutex_t* mutex, int64_t moment) {
  pthread_mutex_unlock(mutex);
  const bool woken = Wait("a condition", Key(condition), 0, moment);
  pthread_mutex_lock(mutex);
  return woken ? 0 : ETIMEDOUT;
}

int pthread_cond_wait(pthread_cond_t* condition, pthread_mutex_t* mutex) {
  return WaitForSignal(condition, mutex, kNever);
}

int pthread_cond_timedwait(pthread_cond_t* condition, pthread_mutex_t* mutex,
                           const timespec* until) {
  return WaitForSignal(condition, mutex, Moment(*until));
}

int pthread_cond_clockwait(pthread_cond_t* condition, pthread_mutex_t* mutex, clockid_t,
                           const timespec* until) {
  return WaitForSignal(condition, mutex, Moment(*until));
}

int pthread_cond_signal(pthread_cond_t* condition) noexcept {
  Wake(Key(condition), 1);
  return 0;
}

int pthread_cond_broadcast(pthread_cond_t* condition) noexcept {
  Wake(Key(condition), INT_MAX);
  return 0;
}

int sched_yield() noexcept { return Sleep(0); }

int clock_gettime(clockid_t clock, timespec* time) noexcept {
  if (clock == CLOCK_PROCESS_CPUTIME_ID || clock == CLOCK_THREAD_CPUTIME_ID || clock < 0) {
    return REAL(clock_gettime)(clock, time);
  }
  *time = ReadClock(clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE ? kCalendarAhead : 0);
  return 0;
}

time_t time(time_t* result) noexcept {
  const time_t seconds = ReadClock(kCalendarAhead).tv_sec;
  if (result != nullptr) *result = seconds;
  return seconds;
}

int gettimeofday(timeval* result, void*) noexcept {
  const timespec now = ReadClock(kCalendarAhead);
  *result = {now.tv_sec, now.tv_nsec / 1000};
  return 0;
}

int nanosleep(const timespec* duration, timespec*) {
  return Sleep(TheMachine().now + Duration(*duration));
}

int clock_nanosleep(clockid_t, int flags, const timespec* time, timespec*) {
  return Sleep(flags & TIMER_ABSTIME ? Moment(*time) : TheMachine().now + Duration(*time));
}

int usleep(useconds_t microseconds) {
  return Sleep(TheMachine().now + microseconds * kMicrosecond);
}

unsigned sleep(unsigned seconds) {
  Sleep(TheMachine().now + seconds * kSecond);
  return 0;
}

// std::atomic, semaphores and futures wait through it.
long syscall(long number, ...) noexcept {
  long arguments[6];
  va_list list;
  va_start(list, number);
  for (long& argument : arguments) argument = va_arg(list, long);
  va_end(list);
  const auto& [word, operation, value, timeout, second_word, bits] = arguments;
  if (number != SYS_futex) {
    return REAL(syscall)(number, word, operation, value, timeout, second_word, bits);
  }
  const int command = operation & FUTEX_CMD_MASK;
  const uint64_t key = Key(static_cast<uint64_t>(word));
  if (command == FUTEX_WAKE || command == FUTEX_WAKE_BITSET) {
    return Wake(key, static_cast<int>(value));
  }
  if (*reinterpret_cast<const volatile int*>(word) != static_cast<int>(value)) {
    errno = EAGAIN;
    return -1;
  }
  int64_t moment = kNever;
  if (const auto* const time = reinterpret_cast<const timespec*>(timeout)) {
    moment = command == FUTEX_WAIT ? machine->now + Duration(*time) : Moment(*time);
  }
  if (Wait("an atomic", key, 0, moment)) return 0;
  errno = ETIMEDOUT;
  return -1;
}

// How many threads an encoder takes must not depend on the machine.
long sysconf(int name) noexcept { return name == _SC_NPROCESSORS_ONLN ? 4 : REAL(sysconf)(name); }

std::random_device::result_type std::random_device::_M_getval() {
  static uint64_t count = 0;
  std::mt19937_64 numbers(static_cast<uint64_t>(own_process) << 32 | ++count);
  return static_cast<result_type>(numbers());
}

pid_t fork() noexcept {
  const int process = ++TheMachine().processes;
  const int first_thread = AddThread(process);
  const pid_t own_id = getpid();
  const pid_t child = REAL(fork)();
  if (child == 0) {
    self = first_thread;
    own_process = process;
    parent = own_id;
    AwaitTurn();
  } else if (child > 0) {
    machine->threads[first_thread].id = child;
    pthread_t guard;
    if (REAL(pthread_create)(&guard, nullptr, GuardChild, new Child{child, process}) != 0) abort();
    pthread_detach(guard);
  } else {
    RemoveThread(first_thread);
  }
  return child;
}

pid_t waitpid(pid_t child, int* status, int options) {
  TheMachine();
  while (true) {
    const pid_t ended = REAL(waitpid)(child, status, options | WNOHANG);
    if (ended != 0 || (options & WNOHANG)) return ended;
    const bool has_turns =
        std::any_of(machine->threads, machine->threads + machine->end, [&](const Thread& thread) {
          return thread.process > own_process && (child <= 0 || thread.id == child);
        });
    if (!has_turns) return REAL(waitpid)(child, status, options);
    Wait("a child's end", kChildEnded, 0, kNever);
  }
}

pid_t wait(int* status) { return waitpid(-1, status, 0); }

int pipe(int* ends) noexcept {
  const int result = REAL(pipe)(ends);
  if (result == 0) AddChannel(ends[0], ends[0]);
  return result;
}

int socketpair(int domain, int type, int protocol, int* ends) noexcept {
  const int result = REAL(socketpair)(domain, type, protocol, ends);
  if (result == 0) {
    AddChannel(ends[0], ends[1]);
    AddChannel(ends[1], ends[0]);
  }
  return result;
}

int poll(pollfd* files, nfds_t count, int timeout_ms) {
  const int64_t deadline = timeout_ms < 0 ? kNever : TheMachine().now + timeout_ms * kMillisecond;
  uint64_t bits = 0;
  for (nfds_t i = 0; i < count; ++i) bits |= Bit(Find(files[i].fd).number);
  if (bits == 0 && count > 0) return REAL(poll)(files, count, timeout_ms);
  while (true) {
    const int ready = REAL(poll)(files, count, 0);
    if (ready != 0 || machine->now >= deadline) return ready;
    Wait("one of several files", 0, bits, deadline);
  }
}

static void AwaitInput(int file, const Channel& channel) {
  if (channel.number == 0 || !IsWaiting(file)) return;
  while (!IsReady(file, POLLIN)) Wait("input", 0, Bit(channel.number), kNever);
}

ssize_t read(int file, void* data, size_t size) {
  const Channel channel = Find(file);
  AwaitInput(file, channel);
  const ssize_t result = REAL(read)(file, data, size);
  WakeForFiles(Bit(channel.peer));  // there is room now
  return result;
}

ssize_t recv(int file, void* data, size_t size, int flags) {
  const Channel channel = Find(file);
  if (!(flags & MSG_DONTWAIT)) AwaitInput(file, channel);
  const ssize_t result = REAL(recv)(file, data, size, flags);
  WakeForFiles(Bit(channel.peer));
  return result;
}

ssize_t send(int file, const void* data, size_t size, int flags) {
  const Channel channel = Find(file);
  if (channel.number == 0) return REAL(send)(file, data, size, flags);
  const bool waits = !(flags & MSG_DONTWAIT) && IsWaiting(file);
  size_t sent = 0;  // a stream takes what it has room for
  while (true) {
    const ssize_t result =
        REAL(send)(file, static_cast<const char*>(data) + sent, size - sent, flags | MSG_DONTWAIT);
    if (result > 0) sent += static_cast<size_t>(result);
    WakeForFiles(Bit(channel.peer));
    if (sent == size || !waits || (result < 0 && errno != EAGAIN)) {
      return sent > 0 ? static_cast<ssize_t>(sent) : result;
    }
    if (result < 0) Wait("room to send", 0, Bit(channel.number), kNever);
  }
}

ssize_t write(int file, const void* data, size_t size) {
  const Channel channel = Find(file);
  if (channel.number == 0 || !IsWaiting(file)) return REAL(write)(file, data, size);
  if (channel.number != channel.peer) return send(file, data, size, 0);
  constexpr size_t kRoom = 4096;  // that a pipe has when it says that it has some
  size_t written = 0;
  do {
    while (!IsReady(file, POLLOUT)) Wait("room to write", 0, Bit(channel.number), kNever);
    const ssize_t result = REAL(write)(file, static_cast<const char*>(data) + written,
                                       std::min(size - written, kRoom));
    if (result < 0) return written > 0 ? static_cast<ssize_t>(written) : result;
    written += static_cast<size_t>(result);
    WakeForFiles(Bit(channel.peer));
  } while (written < size);
  return static_cast<ssize_t>(written);
}

int shutdown(int file, int how) noexcept {
  const Channel channel = Find(file);
  const int result = REAL(shutdown)(file, how);
  WakeForFiles(Bit(channel.number) | Bit(channel.peer));
  return result;
}

int close(int file) {
  const Channel channel = Find(file);
  const int result = REAL(close)(file);
  WakeForFiles(Bit(channel.peer));
  return result;
}
