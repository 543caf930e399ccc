/* The assembler as a library: orvaAsm64 exports these two functions under their plain names. A host loads it
 * by name, looks both up, and calls
 *
 *     process  ->  read or copy what it returned  ->  freeResults
 *
 * process may run on several threads at once. */
#ifndef ORVA_ASM_H
#define ORVA_ASM_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* One run of the assembler.
 *
 * argv[0] is the program's name and never read; options and input files follow, as on a command line ("-h"
 * lists them). argc counts all of them.
 *
 * With inText and outData the run assembles the inLen bytes at inText, and the command line names no files.
 * Once the source has been assembled, *outData and *outSize receive the ELF object, also after errors: then
 * it may be partial. With neither, the run works on files. One without the other is an error.
 *
 * With logData all messages go to *logData and *logSize, each line closed by a line feed. Without, errors and
 * warnings go to the standard error stream and everything else to the standard output stream.
 *
 * An empty result is a null pointer with size 0; no result ends in a zero byte. Results belong to the
 * library.
 *
 * Returns 0 if all went well, else the number of errors, 1 if the arguments were rejected or there was no
 * memory for the messages, or -1 if the run broke off. */
int32_t process(int32_t argc, const char *const *argv, const char *inText, uint32_t inLen,
                const char **outData, uint64_t *outSize, const char **logData, uint64_t *logSize);

/* Frees all that process returned since the last call, on whichever thread. Nobody may still read it. */
void freeResults(void);

#ifdef __cplusplus
}
#endif

#endif
