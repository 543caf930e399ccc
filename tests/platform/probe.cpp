// A library in a folder of its own that tells where it thinks it is.
#include "platform/library.h"

extern "C" __attribute__((visibility("default"))) const char *folderOfProbe() {
    return platform::ownFolder().c_str();
}
