#pragma once

// Declares a thread-local variable that each change of an entity reads. Reading it takes one instruction, where other
// thread-local variables take a call. The system has room for few of these when a program loads the library after its
// start.
#define QV_HOT_THREAD_LOCAL __attribute__((tls_model("initial-exec"))) constinit thread_local
