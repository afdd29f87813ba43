// A Python script reads, writes and observes the entities of the edit bench. `plain` is Python's own JSON round trip
// of as many entities; the steps that end in "ToPlain" are multiples of it. All are medians.
#include "Platform/Commands/Scripting.h"

#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Utility/CommandHandles.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Events/Event.h"
#include "Platform/Events/Tasks.h"

#include <fstream>
#include <stdexcept>

namespace {
// The script runs in a single process, with the garbage collector off so that no collection falls
// into a step. seconds() reads process_time(), which counts processor time and leaves out waiting.
// The "ToPlain" figure is the median of the five ratios, not the ratio of two medians. The counter
// gives each write() a new value: 2 to 6 in "write", 7 to 11 in "observed". custom() aborts its
// transaction, so the next run can add the same names again. "observed" has to come last, because
// its observers stay on the entities.
constexpr const char* script = R"(
import gc, itertools, json, statistics, time
from vkn_server import *

gc.disable()
refs = json.loads(execute("PAsset.EntityIds"))
members = json.loads(execute("PEntity.Properties", refs[1]))
numbers = itertools.count(2)
names = ["p%d" % i for i in range(len(refs) // 10)]

def plain():
    for _ in refs: json.loads(json.dumps(members))

def ids(): execute("PAsset.EntityIds")

def read():
    for entity in refs: json.loads(execute("PEntity.Properties", entity))

def write():
    change = {"number": next(numbers)}
    start_transaction("Write")
    for entity in refs: execute("PEntity.SetProperties", entity, change)
    commit_transaction()

def listing(): execute("Segment.List", flags="Full")

def custom():
    start_transaction("Custom")
    execute("PEntity.AddEntityCustomProperties", refs[0], dict.fromkeys(names, 1))
    json.loads(execute("PEntity.Properties", refs[0]))
    assert int(execute("PEntity.SetProperties", refs[0], dict.fromkeys(names, 2))) == len(names)
    abort_transaction()

def seconds(work):
    start = time.process_time()
    work()
    return time.process_time() - start

def measure(name, work, against_plain=True):  # side by side, so that both meet the same load of the machine
    runs = [(seconds(work), seconds(plain) if against_plain else 1) for _ in range(5)]
    print("scripting.%s %.4g s" % (name, statistics.median(own for own, _ in runs)))
    if against_plain: print("scripting.%sToPlain %.3g x" % (name, statistics.median(own / other for own, other in runs)))

measure("plain", plain, False)
measure("ids", ids)
measure("read", read)
measure("write", write)
measure("list", listing, False)
measure("custom", custom, False)
for entity in refs: execute("PEntity.AddPostChange", entity, lambda event: None)
measure("observed", write)
)";
}

QV_BENCH(scripting, 200000) {
  using namespace Qv;
  using namespace Qv::Bench;
  PythonManager* const python = PythonManager::get();
  // Registered before the interpreter starts, so that it is in place for the script's first
  // command.
  python->afterCommand([] {  // as the console does
    DelayedEventMgr::get()->fireEvents();
    Application::get()->tasks().executeAll();
  });
  const SampleSegment finder;
  SampleEntity::makeMany(finder.primarySegment(), n, 16);
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  // The script calls PAsset.EntityIds without naming an asset, so the asset has to be current
  // before the script runs.
  CommandHandles<Asset>::makeCurrent(finder.asset());

  const TemporaryFile file(L"py");
  // The stream is a temporary: it is flushed and closed at the end of this statement, before
  // runFile() opens the file.
  std::ofstream(ToHString(file)) << script;
  Status status;
  // If start() fails, runFile() isn't called, and the exception carries the status of start().
  if (!python->start(status) || !python->runFile(file, status)) throw std::runtime_error(ToHString(status.toString()));
}
