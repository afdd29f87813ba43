/*
 * Makes text commands callable from Python and converts values both ways. callCommand() sorts the
 * Python arguments by the command's format and turns them into text parameters and flags;
 * callExecute() takes a command by its name instead. Both go through run(), which gives up the
 * interpreter's lock, mostly before the command, and through makeResult(), which makes the message
 * a Python value or an exception. fromJson() and toJson() use two functions of the module "json",
 * kept from their first use until releaseJsonFunctions().
 */
#include "Platform/Commands/PythonFunctions.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Streams/Json.h"

#include <algorithm>
#include <deque>

namespace Qv::Python {
namespace {
bool fail(PyObject* type, const std::string& message) {
  PyErr_SetString(type, message.c_str());
  return false;
}

bool readText(PyObject* object, std::wstring& text) {
  if (!PyUnicode_Check(object)) return fail(PyExc_TypeError, "a text is expected");
  Py_ssize_t size = 0;
  const char* utf8 = PyUnicode_AsUTF8AndSize(object, &size);
  if (utf8) text = ToIString(std::string(utf8, static_cast<std::size_t>(size)));
  return utf8;
}

bool readInteger(PyObject* object, std::wstring& text) {
  const long long value = PyLong_AsLongLong(object);
  text = std::to_wstring(value);
  // -1 is both a valid number and the mark of a failure such as an overflow; only a pending
  // exception tells them apart.
  return value != -1 || !PyErr_Occurred();
}

bool readJson(PyObject* object, std::wstring& text) {
  // A text counts as JSON already and is passed on unquoted, while a list such as [1, 2] is
  // written out as JSON.
  if (PyUnicode_Check(object)) return readText(object, text);
  std::string json;
  if (!toJson(object, json)) return false;
  text = ToIString(json);
  return true;
}

// Reads the reference to an entity: a text, or a dictionary as observers receive it.
bool readEntity(PyObject* object, std::wstring& text) {
  if (PyUnicode_Check(object) || PyDict_Check(object)) return readJson(object, text);
  return fail(PyExc_TypeError, "an entity is a text or a dictionary with segId, entityId and rootId");
}

bool addParameter(char conversion, PyObject* value, TextCommandParameters& parameters) {
  std::wstring text;
  const bool read = conversion == 'e'   ? readEntity(value, text)
                    : conversion == 'd' ? readInteger(value, text)
                    : conversion == 'j' ? readJson(value, text)
                                        : readText(value, text);
  if (read) parameters.addParameter(std::move(text));
  return read;
}

// Adds the flags, which are one name or a sequence of names. A name that is not known is an error, unless `known` is
// empty.
bool addFlags(PyObject* value, const std::vector<std::string>& known, TextCommandParameters& parameters) {
  // PySequence_Tuple() would split the text "ab" into the flags "a" and "b", so a single name is
  // packed by itself.
  const Ref names = PyUnicode_Check(value) ? PyTuple_Pack(1, value) : PySequence_Tuple(value);
  if (!names) return false;
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(names.get()); ++i) {
    std::wstring name;
    if (!readText(PyTuple_GET_ITEM(names.get(), i), name)) return false;
    if (!known.empty() && std::find(known.begin(), known.end(), ToHString(name)) == known.end())
      return fail(PyExc_ValueError, "unknown flag " + ToHString(name));
    parameters.addFlag(std::move(name));
  }
  // A script that names properties wants only these, which takes the flag "limited".
  if (!known.empty() && known[0] == "limited" && !parameters.flags().empty() && !parameters.hasFlag(L"limited"))
    parameters.addFlag(L"limited");
  return true;
}

PyObject* makeResult(const TextCommandResult& result, char kind) {
  const std::string message = ToHString(result.message);
  // The whole message must be a number: "12" becomes 12, while "12 rows" fails here and is
  // returned as text if the code is 0.
  if (kind == 'd' && !message.empty()) {
    // This is done after a failure, too, since commands return "0" when there is no current object.
    if (PyObject* const number = PyLong_FromString(message.c_str(), nullptr, 10)) return number;
    PyErr_Clear();
  }
  if (result.code != 0) return fail(PyExc_RuntimeError, message), nullptr;
  if (message.empty()) Py_RETURN_NONE;
  return kind == 'j' ? fromJson(message).release()
                     : PyUnicode_FromStringAndSize(message.data(), static_cast<Py_ssize_t>(message.size()));
}

// Lets the application work between two commands. Does nothing inside another command or inside that work, since either
// may have called the script back.
void letApplicationWork() {
  // Needs no lock of its own, since the condition below tests for the UI thread before it reads
  // this.
  static bool isWorking = false;
  const std::function<void()>& work = PythonManager::get()->afterCommand();
  if (!work || !OS::platformIsUIThread() || isWorking) return;
  if (TextCommandMgr::runningTextCmds() || !PythonManager::runningPython()) return;
  isWorking = true;
  Status status;
  if (!catchInto(status, L"Got an unknown exception between two commands of a script.", work))
    QV_ALERT(status.toString());
  isWorking = false;
}

// Runs the command, mostly without the interpreter's lock: a worker needs the lock to call a scripted observer, and
// this thread may wait for the worker.
PyObject* run(TextCommand& command, const TextCommandParameters& parameters, char resultKind, bool keepLock) {
  // stop() clears this before it ends the interpreter, so code that Python runs while it ends
  // cannot start a command.
  if (!isRunning()) return fail(PyExc_RuntimeError, "The application has ended"), nullptr;
  TextCommandResult result;
  if (keepLock) result = TextCommandMgr::get()->execute(command, parameters);
  // The lock is given up in either case, so letApplicationWork() runs without it. It must be taken
  // back before makeResult(), which creates Python objects.
  PyThreadState* const state = PyEval_SaveThread();
  if (!keepLock) result = TextCommandMgr::get()->execute(command, parameters);
  letApplicationWork();
  PyEval_RestoreThread(state);
  return makeResult(result, resultKind);
}

// Finds the value of each argument of the format; null for an argument that was left out.
bool sortArguments(const PythonTextCommandInfo& info, PyObject* positional, PyObject* named,
                   std::vector<PyObject*>& values) {
  const std::string& format = info.argFormat();
  // With the format "OO|O", find() gives 2, so two arguments are required and 4 - 1 = 3 values
  // exist. With "OO" there is no bar: required is the size, 2, and nothing is subtracted.
  const std::size_t required = std::min(format.find('|'), format.size());
  values.assign(format.size() - (required < format.size()), nullptr);

  const auto given = static_cast<std::size_t>(PyTuple_GET_SIZE(positional));
  if (given > values.size())
    return fail(PyExc_TypeError, info.function() + "() takes at most " + std::to_string(values.size()) + " arguments");
  for (std::size_t i = 0; i < given; ++i) values[i] = PyTuple_GET_ITEM(positional, static_cast<Py_ssize_t>(i));

  Py_ssize_t position = 0;
  for (PyObject *key, *value; named && PyDict_Next(named, &position, &key, &value);) {
    const char* const name = PyUnicode_AsUTF8(key);
    if (!name) return false;
    const auto& names = info.argNames();
    const auto i = static_cast<std::size_t>(std::find(names.begin(), names.end(), name) - names.begin());
    // A name that is not found gives i = names.size(), which the first test rejects. The second
    // rejects an argument given twice, as in f(1, a=1) when "a" is the first name.
    if (i >= std::min(names.size(), values.size()) || values[i])
      return fail(PyExc_TypeError, info.function() + "() does not take " + std::string(name) + " (again)");
    values[i] = value;
  }
  for (std::size_t i = 0; i < values.size(); ++i) {
    // None for an optional argument means that it was left out. For a required one it is kept as a
    // value.
    if (i >= required && values[i] == Py_None) values[i] = nullptr;
    if (i < required && !values[i])
      return fail(PyExc_TypeError, info.function() + "() misses argument " + std::to_string(i + 1));
  }
  return true;
}

PyObject* callCommand(PyObject* self, PyObject* positional, PyObject* named) {
  // addFunction() has put this address into the capsule, with a null name that must be the same
  // here.
  const auto& info = *static_cast<const PythonTextCommandInfo*>(PyCapsule_GetPointer(self, nullptr));
  std::vector<PyObject*> values;
  if (!sortArguments(info, positional, named, values)) return nullptr;

  TextCommandParameters parameters;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (!values[i]) continue;
    // Arguments beyond the conversions hold flags: with the conversions "ed", values 0 and 1
    // become parameters and value 2 goes to addFlags().
    const char conversion = i < info.conversions().size() ? info.conversions()[i] : 0;
    if (conversion ? !addParameter(conversion, values[i], parameters)
                   : !addFlags(values[i], info.flagNames(), parameters))
      return nullptr;
  }
  return run(*info.command(), parameters, info.resultKind(), /*keepLock*/ false);
}

// execute(command, *parameters, flags=())
PyObject* callExecute(PyObject*, PyObject* positional, PyObject* named) {
  std::wstring name;
  TextCommandParameters parameters;
  bool keepLock = false;
  const Py_ssize_t given = PyTuple_GET_SIZE(positional);
  if (given == 0) return fail(PyExc_TypeError, "execute() needs the name of a command"), nullptr;
  if (!readText(PyTuple_GET_ITEM(positional, 0), name)) return nullptr;
  for (Py_ssize_t i = 1; i < given; ++i) {
    PyObject* const value = PyTuple_GET_ITEM(positional, i);
    if (PyCallable_Check(value)) {
      parameters.addAddress(value);
      keepLock = true;  // a command that gets a function takes a reference to it, which needs the lock
    } else {
      if (!addParameter('j', value, parameters)) return nullptr;
    }
  }
  PyObject* const flags = named ? PyDict_GetItemString(named, "flags") : nullptr;
  // With flags given, a size of 1 is right; a larger one means that another name was passed.
  if (named && PyDict_Size(named) > (flags ? 1 : 0))
    return fail(PyExc_TypeError, "execute() takes no other named argument than flags"), nullptr;
  // Given an empty list of known flags, addFlags() accepts any name and does not add "limited" by
  // itself.
  if (flags && !addFlags(flags, {}, parameters)) return nullptr;

  TextCommand* const command = TextCommandMgr::get()->command(name);
  if (!command) return fail(PyExc_RuntimeError, "Unknown command: " + ToHString(name)), nullptr;
  return run(*command, parameters, 's', keepLock);
}

bool addFunction(PyObject* module, const std::string& name, const std::string& help, PyCFunctionWithKeywords call,
                 const PythonTextCommandInfo* info) {
  // Python keeps the addresses of these three for as long as the function lives.
  struct Definition {
    std::string name, help;
    PyMethodDef method;
  };
  // A deque does not move its elements when it grows at the end, and this one is never destroyed,
  // so the addresses last until the process ends.
  static auto& definitions = *new std::deque<Definition>;
  Definition& added = definitions.emplace_back(Definition{name, help, {}});
  // The pointers must lead into the stored copy, so they are set once it is in the deque. The
  // flags tell Python that the function also takes named arguments, which the cast hides.
  added.method = {added.name.c_str(), reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(call)),
                  METH_VARARGS | METH_KEYWORDS, added.help.c_str()};
  const Ref self = info ? PyCapsule_New(const_cast<PythonTextCommandInfo*>(info), nullptr, nullptr) : nullptr;
  const Ref function = PyCFunction_New(&added.method, self.get());
  return function && PyModule_AddObjectRef(module, name.c_str(), function.get()) == 0;
}
}

bool addFunctions(PyObject* module, const PythonApiModule& commands) {
  return std::all_of(commands.commands().begin(), commands.commands().end(), [module](const TextCommand* command) {
    const PythonTextCommandInfo* info = command->pythonInfo();
    return addFunction(module, info->function(), ToHString(command->helpText()), callCommand, info);
  });
}

bool addExecute(PyObject* module) {
  return addFunction(module, "execute",
                     "execute(command, *parameters, flags=()) runs any text command and returns its message",
                     callExecute, nullptr);
}

namespace {
// A function of the module "json", looked up at its first use.
PyObject* jsonFunction(const char* name, PyObject*& known) {
  if (known) return known;
  const Ref module = PyImport_ImportModule("json");
  if (module) known = PyObject_GetAttrString(module.get(), name);
  return known;
}

bool appendTextOrInteger(PyObject* object, std::string& json) {
  // The exact check leaves out True and False, which are integers to Python but must become true
  // and false in JSON.
  if (PyLong_CheckExact(object)) {
    int overflow = 0;
    json += std::to_string(PyLong_AsLongLongAndOverflow(object, &overflow));
    return overflow == 0;
  }
  // An ASCII text is stored with one byte per character, so its data can be read as it is. Other
  // texts are left to the module "json".
  if (!PyUnicode_CheckExact(object) || !PyUnicode_IS_ASCII(object)) return false;
  appendQuotedJSON({static_cast<const char*>(PyUnicode_DATA(object)), std::size_t(PyUnicode_GET_LENGTH(object))}, json);
  return true;
}

// Writes a dictionary of plain values. Nearly every command gets an entity reference, and the module "json" would take
// longer to write that than the command runs.
bool writeFlatDictionary(PyObject* object, std::string& json) {
  if (!PyDict_CheckExact(object)) return false;
  json = "{";
  Py_ssize_t position = 0;
  for (PyObject *key, *value; PyDict_Next(object, &position, &key, &value);) {
    // Only the opening brace is there before the first entry. The separators are those of
    // json.dumps(), as in {"a": 1, "b": 2}.
    if (json.size() > 1) json += ", ";
    // An integer as a key is no valid JSON; json.dumps() turns it into a text.
    if (!PyUnicode_CheckExact(key) || !appendTextOrInteger(key, json)) return false;
    json += ": ";
    if (!appendTextOrInteger(value, json)) return false;
  }
  json += '}';
  return true;
}

PyObject* loads = nullptr;
PyObject* dumps = nullptr;
}

void releaseJsonFunctions() {
  Py_CLEAR(loads);
  Py_CLEAR(dumps);
}

Ref fromJson(const std::string& json) {
  // Bytes that are no UTF-8 become replacement characters instead of an error.
  const Ref text = PyUnicode_DecodeUTF8(json.data(), static_cast<Py_ssize_t>(json.size()), "replace");
  return text && jsonFunction("loads", loads) ? PyObject_CallOneArg(loads, text.get()) : nullptr;
}

bool toJson(PyObject* object, std::string& json) {
  if (writeFlatDictionary(object, json)) return true;
  // A failed try leaves its beginning behind: {"a": [1]} stops after the colon and the blank. It
  // leaves no exception pending, so the module "json" can take over.
  json.clear();
  const Ref text = jsonFunction("dumps", dumps) ? PyObject_CallOneArg(dumps, object) : nullptr;
  const char* const utf8 = text ? PyUnicode_AsUTF8(text.get()) : nullptr;
  if (utf8) json = utf8;
  return utf8;
}
}
