// The resources of every chip family, as resources.txt lists them.
#pragma once

#include "assembler/tables/resources.h"

#include <map>
#include <string>
#include <vector>

struct Family {
    struct Name {
        std::string name;
        tables::ResourceKind kind;
    };
    struct Range {
        std::string name;
        int firstId;
        int lastId;
    };
    std::vector<Name> names;
    std::vector<Range> specials;
    std::map<std::string, int> ids;
};

// In the order of ResourceFamily.
std::vector<Family> readRegistry(const std::string &file);
