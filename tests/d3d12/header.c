/* The driver's header is for C too. */
#include "Source/Umd/d3d12/include/zqv12umd64.h"

_Static_assert(sizeof(VpuMetaCommandParameter) == 24, "the runtime's record");
