// The compiler's one way to report an unsupported input or a broken invariant.
#pragma once

// Reports on the standard error stream and to the debugger, one report at a time. The text of the message
// follows printf's rules.
//
// Each site keeps a flag of its own, true at the start, which the user can clear in the dialog; the dialog is
// only considered when checkDebugger is set. True means that the caller should stop in the debugger, if one
// is attached.
bool ReportAssert(bool checkDebugger, bool &enabled, const char *expression, const char *file, unsigned line,
                  const char *function, const char *format = nullptr, ...)
    __attribute__((format(printf, 7, 8)));

// What a site does that finds such a thing: it reports the broken condition, or with an empty expression the
// message, and stops in the debugger if one is attached.
void FailAssert(const char *expression, const char *file, unsigned line, const char *function,
                const char *message = nullptr);
