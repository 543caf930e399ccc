/* The public header is C, and complete in itself. */
#include "zqvfcl64.h"
