/*
 * Runs an embedded Python interpreter from its start to its end, and script files in between.
 * start() sets it up, fills its modules and then gives up the interpreter's lock, so later entries
 * take the lock through Acquire_Python_GLI_Wrapper. runFile() and runExitHandlers() count
 * themselves in runningScripts while they run Python code. A failed Python call leaves an
 * exception pending, which endedWell() turns into a Status. stop() takes back the thread state
 * that start() saved, so it belongs on the same thread, after runExitHandlers().
 */
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/PythonFunctions.h"

#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <iterator>

namespace Qv {
namespace {
using Python::Ref;

std::atomic<bool> interpreterRuns{false};
std::atomic<int> runningScripts{0};
PyThreadState* mainState = nullptr;  // the state of the host's thread, while that doesn't hold the interpreter's lock

bool buildModules() {
  for (const std::string& name : PythonApiModule::names()) {
    // This adds an empty module to the loaded ones, so a script's import finds it without any
    // file. The reference is borrowed and must not be released.
    PyObject* const module = PyImport_AddModule(name.c_str());
    if (!module || !Python::addFunctions(module, *PythonApiModule::find(ToIString(name)))) return false;
    if (name == "vkn_server" && !Python::addExecute(module)) return false;
  }
  return true;
}

// The text of any object. It may hold characters that UTF-8 lacks: that is how Python shows bytes of file names that
// are no UTF-8.
std::wstring textOf(PyObject* object) {
  const Ref text = object ? PyObject_Str(object) : nullptr;
  const Ref bytes = text ? PyUnicode_AsEncodedString(text.get(), "utf-8", "backslashreplace") : nullptr;
  PyErr_Clear();
  return bytes ? ToIString(PyBytes_AS_STRING(bytes.get())) : std::wstring();
}

// Takes the pending exception, and returns whether the script has ended well. A script that ends itself with exit code
// 0 has.
bool endedWell(Status& status) {
  PyObject *type, *value, *trace;
  // Fetching clears the pending exception and hands over the three references, which the Refs
  // below release on each return.
  PyErr_Fetch(&type, &value, &trace);
  PyErr_NormalizeException(&type, &value, &trace);
  const Ref types(type), values(value), traces(trace);
  if (PyErr_GivenExceptionMatches(type, PyExc_SystemExit)) {
    const Ref code = PyObject_GetAttrString(value, "code");
    // exit() without an argument gives None. exit(3) or exit("text") counts as a failure and puts
    // that value into the message.
    if (code.get() == Py_None || (PyLong_Check(code.get()) && PyLong_AsLong(code.get()) == 0)) return true;
    status.addError(L"The script ended with " + textOf(code.get()));
    return false;
  }
  const Ref module = PyImport_ImportModule("traceback");
  // An exception without a traceback has a null here, which the format "O" does not accept, so
  // None is passed.
  const Ref lines = PyObject_CallMethod(module.get(), "format_exception", "OOO", type, value, trace ? trace : Py_None);
  const Ref empty = PyUnicode_FromString("");
  const Ref joined = lines ? PyUnicode_Join(empty.get(), lines.get()) : nullptr;
  const std::wstring text = textOf(joined.get());
  status.addError(text.empty() ? L"The script failed." : text);
  return false;
}

// Sets up for the script what the interpreter's own command line would set up.
bool prepare(const std::string& path, const std::vector<std::wstring>& arguments, PyObject* globals) {
  const Ref argv = PyList_New(0);
  const Ref script = PyUnicode_DecodeFSDefault(path.c_str());
  if (!argv || !script || PyList_Append(argv.get(), script.get()) != 0) return false;
  for (const std::wstring& argument : arguments) {
    const Ref text = PyUnicode_FromWideChar(argument.data(), static_cast<Py_ssize_t>(argument.size()));
    if (!text || PyList_Append(argv.get(), text.get()) != 0) return false;
  }
  // The script's own folder comes first in sys.path, so the script can import modules that lie
  // beside it.
  const Ref folder = PyUnicode_DecodeFSDefault(boost::filesystem::path(path).parent_path().c_str());
  return folder && PySys_SetObject("argv", argv.get()) == 0 &&
         PyList_Insert(PySys_GetObject("path"), 0, folder.get()) == 0 &&
         PyDict_SetItemString(globals, "__file__", script.get()) == 0;
}

void flushOutput() {
  for (const char* name : {"stdout", "stderr"}) {
    PyObject* const stream = PySys_GetObject(name);
    const Ref done = stream ? PyObject_CallMethod(stream, "flush", nullptr) : nullptr;
    PyErr_Clear();
  }
}
}

PythonManager* PythonManager::get() {
  static PythonManager manager;
  return &manager;
}

bool PythonManager::runningPython() { return runningScripts.load(std::memory_order_relaxed) > 0; }

bool PythonManager::start(Status& status) {
  if (interpreterRuns) return true;
  PyPreConfig before;
  PyPreConfig_InitPythonConfig(&before);
  before.configure_locale = before.coerce_c_locale = 0;  // the process keeps its locale
  before.utf8_mode = 1;
  PyConfig config;
  PyConfig_InitPythonConfig(&config);
  // Python must not read the host's command line as its own options, nor replace the host's signal
  // handlers.
  config.parse_argv = 0;
  config.install_signal_handlers = 0;
  PyStatus result = Py_PreInitialize(&before);
  if (!PyStatus_Exception(result)) result = Py_InitializeFromConfig(&config);
  PyConfig_Clear(&config);
  if (PyStatus_Exception(result)) {
    status.addError(L"Python does not start: " + ToIString(result.err_msg ? result.err_msg : ""));
    return false;
  }
  const bool built = buildModules() || endedWell(status);
  interpreterRuns = true;
  // Gives up the lock that the initialisation left with this thread. Otherwise PyGILState_Ensure()
  // on another thread would wait for it without end.
  mainState = PyEval_SaveThread();
  return built;
}

bool PythonManager::runFile(const std::wstring& path, Status& status, const std::vector<std::wstring>& arguments) {
  const std::string narrow = ToHString(path);
  std::ifstream file(narrow, std::ios::binary);
  if (!file || boost::filesystem::is_directory(narrow)) {
    status.addError(L"Cannot read " + path);
    return false;
  }
  const std::string source(std::istreambuf_iterator<char>(file), {});
  // Stands before the Refs below, so they are destroyed while the lock is still held.
  const Acquire_Python_GLI_Wrapper lock;
  ++runningScripts;
  PyObject* const globals = PyModule_GetDict(PyImport_AddModule("__main__"));
  Ref result;
  if (prepare(narrow, arguments, globals)) {
    const Ref code = Py_CompileString(source.c_str(), narrow.c_str(), Py_file_input);
    if (code) result = PyEval_EvalCode(code.get(), globals, globals);
  }
  // A null result means a pending exception from prepare(), the compiler or the script. It must be
  // taken before flushOutput(), which clears exceptions.
  const bool succeeded = result || endedWell(status);
  flushOutput();
  --runningScripts;
  return succeeded;
}

// Runs the functions registered with atexit while interpreterRuns is still true, so they can call
// text commands, which run() refuses once stop() has begun.
void PythonManager::runExitHandlers() {
  if (!interpreterRuns) return;
  const Acquire_Python_GLI_Wrapper lock;
  ++runningScripts;
  const Ref module = PyImport_ImportModule("atexit");
  const Ref done = module ? PyObject_CallMethod(module.get(), "_run_exitfuncs", nullptr) : nullptr;
  flushOutput();
  --runningScripts;
}

bool Python::isRunning() { return interpreterRuns; }

void PythonManager::stop() {
  if (!interpreterRuns.exchange(false)) return;
  PyEval_RestoreThread(mainState);
  // Needs the lock and a living interpreter, so it stands between these two calls.
  Python::releaseJsonFunctions();
  Py_FinalizeEx();
}

PythonTypes* PythonTypes::get() {
  static PythonTypes types;
  return &types;
}

PyObject* PythonTypes::putJSON(const std::string& json) {
  PyObject* const object = Python::fromJson(json).release();
  if (!object) PyErr_Clear();
  return object;
}

std::string PythonTypes::getJSON(PyObject* object) {
  std::string json;
  if (!Python::toJson(object, json)) PyErr_Clear();
  return json;
}

// The decision is taken once and kept in m_running, so the destructor releases the lock only if it
// was taken here. Without a running interpreter the object does nothing.
Acquire_Python_GLI_Wrapper::Acquire_Python_GLI_Wrapper()
    : m_running(interpreterRuns), m_state(m_running ? PyGILState_Ensure() : PyGILState_UNLOCKED) {}

Acquire_Python_GLI_Wrapper::~Acquire_Python_GLI_Wrapper() {
  if (!m_running) return;
  // An exception left pending would surface in unrelated Python code of this thread, so it is
  // reported and cleared here.
  if (PyErr_Occurred()) PyErr_WriteUnraisable(nullptr);
  PyGILState_Release(static_cast<PyGILState_STATE>(m_state));
}
}
