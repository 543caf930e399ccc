/*
 * Defines the one options object that the whole process shares.
 */
#include "dxil_common/CompilerOptions.h"

namespace PlexJit {

CompilerOptions compilerOptions;

} // namespace PlexJit
