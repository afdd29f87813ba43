/*
 * Checks the way from a Python script to a command and back. Echo commands are bound to Python
 * functions with various signatures; a script calls them, the binding turns its arguments into
 * parameters and flags, and the command returns these as text for the script to compare. The
 * interpreter is started once for all tests of the fixture and stopped after the last. Scripts run
 * from a temporary file, and a failure comes back to the test as the text of a Status.
 */
#include "Platform/Base/Text.h"
#include "Platform/Commands/Scripting.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Commands/TextCommand.h"

#include <Python.h>
#include <deque>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace Qv {
namespace {
// A command that lives to the end of the process, as each bound command does. It returns "<parameter>..." and
// "/flag...". With /answer it returns the first parameter, and fails when there is a second one.
class Echo : public TextCommand {
public:
  Echo(const std::string& function, PythonTextCommandInfo info)
      : TextCommand(L"Echo", ToIString(function), L""), m_info(std::move(info)) {
    // The command and its description refer to each other, so the description is a member and
    // lives as long as the command.
    install(&m_info);
    m_info.install(this);
    m_info.setPythonApiInfo("vkn_echo", function.c_str());
    PythonApiModule::find(L"vkn_echo", true)->addTextCommand(this, false);
  }
  TextCommandResult onExecute(const TextCommandParameters& parameters) override {
    if (parameters.hasFlag(L"answer")) {
      std::thread([] { Acquire_Python_GLI_Wrapper lock; }).join();  // waits for ever if the binding keeps the lock
      return {parameters.parameters() > 1 ? 1 : 0, parameters[0]};
    }
    std::wstring text;
    for (unsigned i = 0; i < parameters.parameters(); ++i) {
      text += L'<' + parameters[i] + L'>';
      if (void* const function = parameters.parameterAsAddress(i)) {  // calls the function as an observer does
        // The binding gives up the interpreter lock while a command runs, so it must be taken
        // again before Python is called.
        const Acquire_Python_GLI_Wrapper lock;
        // The result is null when the function raises an exception, which Py_XDECREF accepts. The
        // command goes on and still succeeds.
        Py_XDECREF(PyObject_CallObject(static_cast<PyObject*>(function), nullptr));
      }
    }
    for (const std::wstring& flag : parameters.flags()) text += L'/' + flag;
    // A command that does not see a running script fails, so the successful cases check this as
    // well.
    return {PythonManager::runningPython() ? 0 : 1, text};
  }

private:
  PythonTextCommandInfo m_info;
};

// Returns an empty text when the script succeeds, otherwise the report of its failure.
std::string runScript(const std::string& text) {
  const TemporaryFile file(L"py");
  // The stream is a temporary object, so the file is written completely and closed before the
  // script runs.
  std::ofstream(ToHString(file)) << text;
  Status status;
  const bool succeeded = PythonManager::get()->runFile(file, status, {L"first argument"});
  EXPECT_EQ(succeeded, status.isOk());
  return ToHString(status.toString());
}

// Makes an array that ends with null. It is kept to the end of the process, like the commands that
// are bound with it, and a deque does not move its elements when it grows at the end.
const char** names(std::initializer_list<const char*> list) {
  static std::deque<std::vector<const char*>> kept;
  kept.emplace_back(list).push_back(nullptr);
  return kept.back().data();
}

struct Scripting : testing::Test {
  static void SetUpTestSuite() {
    const auto bind = [](const std::string& function, auto... info) {
      new Echo(function, PythonTextCommandInfo(info...));
    };
    const char* none = nullptr;
    const char** nothing = nullptr;
    // The columns are the types of the arguments as PyArg_ParseTuple writes them, with the
    // optional ones after "|", the patterns for required and for optional arguments, the permitted
    // flags, the argument names and the kind of result. Thus save(documentId=5) leaves out the
    // path and gives "<5>".
    bind("empty", "", none, none, names({}), names({}), "s");
    bind("add_root", "Os", "%e%s", none, nothing, names({"entityRef", "rootname"}), "s");
    bind("close", "|i", "", "%d", nothing, names({"documentId"}), "s");
    bind("save", "|si", "", "%s%d", nothing, names({"path", "documentId"}), "s");
    bind("open", "s|O", "%s", none, names({"NoGraphics"}), names({"path", "flags"}), "s");
    bind("properties", "|iO", "", "%d", names({"limited", "path", "type"}), names({"id", "properties"}), "s");
    bind("set_properties", "O|i", "%j", "%d", nothing, names({"properties", "id"}), "s");
    // The same signature is bound once for each kind of result: a number, a text and JSON.
    for (const char* kind : {"d", "s", "j"})
      bind(std::string("answer_") + kind, "O|sO", "%s", "%s", names({"answer"}), names({"text", "fail", "flags"}),
           kind);
    Status status;
    EXPECT_TRUE(PythonManager::get()->start(status)) << ToHString(status.toString());
  }
  static void TearDownTestSuite() { PythonManager::get()->stop(); }
};

TEST_F(Scripting, ArgumentsBecomeParameters) {
  // Each case holds a call and its result or the type of its exception. The calls are lambdas, so
  // that they run inside the try. A mismatch raises an assertion with the number of the case,
  // which runScript returns. For a command that fails, a function with a number as its result
  // still returns "0" as 0, but other text raises RuntimeError; a function with a text as its
  // result raises it even for "0".
  const std::string failure = runScript(R"py(
import sys, vkn_server
from vkn_echo import *
assert sys.argv[1:] == ["first argument"]
import json
entity = {"segId": 7, "entityId": -1, "rootId": "Top Manager"}
calls = []
answer = lambda f, *a: f(*a, flags="answer")
cases = [
  (lambda: empty(), None),
  (lambda: empty(1), TypeError),
  (lambda: add_root("(7;12)", "/tmp"), "<(7;12)></tmp>"),
  (lambda: add_root(entity, rootname="a b"), f"<{json.dumps(entity)}><a b>"),
  (lambda: add_root(5, "x"), TypeError),
  (lambda: add_root("(7;12)"), TypeError),
  (lambda: add_root("(7;12)", 5), TypeError),
  (lambda: close(), None),
  (lambda: close(5), "<5>"),
  (lambda: close("5"), TypeError),
  (lambda: close(2 ** 70), OverflowError),
  (lambda: save(documentId=5), "<5>"),
  (lambda: save("\u4e2d", 5), "<\u4e2d><5>"),
  (lambda: save(None, 5), "<5>"),
  (lambda: save("a", path="b"), TypeError),
  (lambda: save(id=5), TypeError),
  (lambda: open("a.ovx", "NoGraphics"), "<a.ovx>/NoGraphics"),
  (lambda: open("a.ovx", flags=["Other"]), ValueError),
  (lambda: properties(5, ["path", "type"]), "<5>/path/type/limited"),
  (lambda: properties(properties=[]), None),
  (lambda: set_properties({"a": [1, None]}, 5), '<{"a": [1, null]}><5>'),
  (lambda: set_properties('{"a":1}'), '<{"a":1}>'),
  (lambda: set_properties({1j}), TypeError),
  (lambda: answer(answer_d, "12"), 12),
  (lambda: answer(answer_d, "0", "failed"), 0),
  (lambda: answer(answer_d, "No such document", "failed"), RuntimeError),
  (lambda: answer(answer_s, "0", "failed"), RuntimeError),
  (lambda: answer(answer_j, '{"a": [1]}'), {"a": [1]}),
  (lambda: vkn_server.execute("Echo.empty", entity, [entity["segId"]], 5, flags=["on"]), f"<{json.dumps(entity)}><[7]><5>/on"),
  (lambda: vkn_server.execute("Echo.empty", lambda: calls.append(1)) + str(calls), "<>[1]"),
  (lambda: vkn_server.execute("Echo.empty", lambda: 1 / 0), "<>"),
  (lambda: vkn_server.execute("Echo.Unknown"), RuntimeError),
]
for i, (call, expected) in enumerate(cases):
  try: result = call()
  except Exception as e: result = type(e)
  assert result == expected, f"case {i}: {result} is not {expected}"
)py");
  EXPECT_EQ(failure, "");
}

TEST_F(Scripting, EndOfAScript) {
  // An empty message demands an empty result; otherwise the message has to occur somewhere in it.
  // UTF-8 cannot hold the lone surrogate, so the report shows it as an escape. An object whose
  // __str__ raises must not spoil the report either, which then ends after "with".
  const struct {
    std::string script, message;
  } cases[] = {
      // File names that are no UTF-8 give such texts.
      {"import sys\nsys.exit()", ""},
      {"import sys\nsys.exit(3)", "The script ended with 3"},
      {"import sys\nsys.exit('lost \\udcff')", "The script ended with lost \\udcff"},
      {"raise ValueError('lost \\udcff')", "ValueError: lost \\udcff"},
      {"class Mute:\n  def __str__(self): raise KeyError\nraise SystemExit(Mute())", "The script ended with "},
      {"x = (", "SyntaxError"},
      {"def f(): raise KeyError('lost')\nf()", "KeyError: 'lost'"},
  };
  for (const auto& [script, message] : cases) {
    const std::string result = runScript(script);
    EXPECT_TRUE(message.empty() ? result.empty() : result.find(message) != std::string::npos) << result;
  }
  // The mark of a running script must be gone even after scripts that ended with an exception.
  EXPECT_FALSE(PythonManager::runningPython());
}

TEST_F(Scripting, JsonBothWays) {
  const Acquire_Python_GLI_Wrapper lock;
  // The same thread may take the lock again while it holds it.
  const Acquire_Python_GLI_Wrapper again;
  auto* types = PythonTypes::get();
  // Malformed JSON gives null, and the conversion after it must still work.
  EXPECT_EQ(types->putJSON("{"), nullptr);
  EXPECT_EQ(types->getJSON(types->putJSON("{\"a\": [1, true]}")), "{\"a\": [1, true]}");
}
}
}
