#pragma once
// Text commands as functions of Python modules. Callers must hold the interpreter's lock.
#include "Platform/Commands/Scripting.h"

#define PY_SSIZE_T_CLEAN
#include <Python.h>
#include <utility>

namespace Qv::Python {
class Ref {  // owns one reference; may be null
public:
  Ref(PyObject* owned = nullptr) : m_object(owned) {}
  Ref(Ref&& other) noexcept : m_object(other.release()) {}
  Ref& operator=(Ref&& other) noexcept {
    std::swap(m_object, other.m_object);
    return *this;
  }
  ~Ref() { Py_XDECREF(m_object); }
  PyObject* get() const { return m_object; }
  PyObject* release() { return std::exchange(m_object, nullptr); }
  explicit operator bool() const { return m_object; }

private:
  PyObject* m_object;
};

// After a failure these four functions return false or null, and a Python exception is pending.
bool addFunctions(PyObject* module, const PythonApiModule& commands);
bool addExecute(PyObject* module);
Ref fromJson(const std::string& json);
bool toJson(PyObject* object, std::string& json);
bool isRunning();             // false as soon as the interpreter begins to end
void releaseJsonFunctions();  // call it before the interpreter stops
}
