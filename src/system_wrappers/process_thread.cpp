/*
 * Runs registered modules on one worker thread. Each pass sleeps until the earliest module is due
 * or something sets the wake event, then calls the due modules with the loop's lock held. Wrapper
 * and worker share the loop's state by reference count, so a worker that outlives Stop still finds
 * it. A number given out at Start tells such a leftover worker that it has been replaced.
 */
#include "system_wrappers/process_thread.h"

#include <algorithm>
#include <memory>

#include "system_wrappers/critical_section_wrapper.h"
#include "system_wrappers/event_wrapper.h"
#include "system_wrappers/list_wrapper.h"
#include "system_wrappers/thread_wrapper.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

// Longest sleep between two passes, also when no module is registered.
constexpr int32_t kMaxWaitMs = 100;

// What the worker needs. It stays alive with a worker that does not end in time.
struct ModuleLoop {
  const std::unique_ptr<EventWrapper> wake = EventWrapper::Create();
  const std::unique_ptr<CriticalSectionWrapper> lock = CriticalSectionWrapper::Create();
  ListWrapper modules;       // Module*, under the lock like everything below
  ListItem* next = nullptr;  // what the current pass calls next; it may be deregistered meanwhile
  int worker = 0;            // number of the one worker that may go on; changed by Stop

  ListItem* Find(const Module* module) const {
    ListItem* item = modules.First();
    while (item && item->GetItem() != module) item = modules.Next(item);
    return item;
  }
};

Module* ModuleOf(const ListItem* item) { return static_cast<Module*>(item->GetItem()); }

struct Worker {
  std::shared_ptr<ModuleLoop> loop;
  int number;
};

// One pass over all modules.
bool Process(void* object) {
  const auto* worker = static_cast<const Worker*>(object);
  ModuleLoop& loop = *worker->loop;

  int32_t wait_ms = kMaxWaitMs;
  {
    std::lock_guard guard(*loop.lock);
    for (ListItem* item = loop.modules.First(); item; item = loop.modules.Next(item)) {
      // Modules due in 40 and 250 ms give a wait of 40 ms.
      wait_ms = std::min(wait_ms, ModuleOf(item)->TimeUntilNextProcess());
    }
  }
  // The lock is not held here, so modules can be registered and Stop can get through while the
  // worker sleeps.
  if (wait_ms > 0 && loop.wake->Wait(static_cast<uint32_t>(wait_ms)) == kEventError) return true;

  // Held for the whole pass: deregistering from another thread waits for its end, while a module's
  // own Process can re-enter.
  std::lock_guard guard(*loop.lock);
  // Start makes the number 1, Stop 2 and the next Start 3: worker 1, if it wakes late, sees
  // another number and ends without calling a module.
  if (loop.worker != worker->number) return false;
  loop.next = loop.modules.First();
  while (loop.next) {
    Module* const module = ModuleOf(loop.next);
    // Moved on before the call, because the module may deregister itself and so delete its item.
    loop.next = loop.modules.Next(loop.next);
    // Asked again, since time has passed during the wait and a new module may have come.
    if (module->TimeUntilNextProcess() < 1) module->Process();
  }
  return true;
}

class ProcessThreadImpl final : public ProcessThread {
 public:
  explicit ProcessThreadImpl(const char* name) : name_(name) {
    Tracer(kModulePlatform).Memory("OrvanRTC::ProcessThreadImpl::ProcessThreadImpl created");
  }

  ~ProcessThreadImpl() override {
    Tracer(kModulePlatform).Memory("OrvanRTC::ProcessThreadImpl::~ProcessThreadImpl deleted");
  }

  int32_t Start() override {
    std::lock_guard guard(*loop_->lock);
    if (thread_) return -1;
    const auto worker = std::make_shared<Worker>(Worker{loop_, ++loop_->worker});
    thread_ =
        ThreadWrapper::Create(Process, worker, kNormalPriority, name_ ? name_ : "ProcessThread");
    uint32_t thread_id = 0;
    // Waits for the new thread with the loop's lock held. This does not deadlock, because the
    // thread reports its start before it first calls Process, which needs the lock.
    if (thread_->Start(thread_id)) return 0;
    thread_.reset();
    return -1;
  }

  int32_t Stop() override {
    std::unique_ptr<ThreadWrapper> thread;
    {
      std::lock_guard guard(*loop_->lock);
      if (!thread_) return 0;
      thread_->SetNotAlive();
      ++loop_->worker;
      loop_->wake->Set();
      // Taken out so that the wait below runs without the lock, which the worker needs to finish
      // its pass.
      thread = std::move(thread_);
    }
    return thread->Stop() ? 0 : -1;
  }

  int32_t RegisterModule(Module* module) override {
    std::lock_guard guard(*loop_->lock);
    if (loop_->Find(module)) return -1;
    // A module registered from within a pass lands before the current position and is first called
    // in the next pass.
    loop_->modules.PushFront(module);
    loop_->wake->Set();  // it may want to be called soon
    return 0;
  }

  int32_t DeRegisterModule(const Module* module) override {
    std::lock_guard guard(*loop_->lock);
    ListItem* const item = loop_->Find(module);
    // Otherwise the running pass would go on with a deleted item.
    if (item && item == loop_->next) loop_->next = loop_->modules.Next(item);
    // Find gives null for an unknown module, which Erase answers with -1.
    return loop_->modules.Erase(item);
  }

 private:
  const char* const name_;
  const std::shared_ptr<ModuleLoop> loop_ = std::make_shared<ModuleLoop>();
  std::unique_ptr<ThreadWrapper> thread_;  // under the loop's lock; null when stopped
};

}  // namespace

ProcessThread* ProcessThread::Create(const char* name) { return new ProcessThreadImpl(name); }

void ProcessThread::Destroy(ProcessThread* thread) { delete thread; }

}  // namespace OrvanRTC
