#include "assembler/messages/version.h"

std::string_view buildIdentifier() {
    return BUILD_IDENTIFIER;
}
