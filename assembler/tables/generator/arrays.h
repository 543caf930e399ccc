// What the generated files consist of: texts laid end to end and arrays of the smallest fitting type.
#pragma once

#include <cstdint>
#include <map>
#include <ostream>
#include <string>
#include <vector>

// Gives equal values one number, in the order in which they first come.
template <typename Value>
class Numbering {
public:
    size_t operator()(const Value &value) {
        auto [place, isNew] = numbers_.try_emplace(value, values_.size());
        if (isNew)
            values_.push_back(value);
        return place->second;
    }
    const std::vector<Value> &values() const { return values_; }

private:
    std::map<Value, size_t> numbers_;
    std::vector<Value> values_;
};

// Lists that share their elements: a list that stands somewhere already is stored only once.
class ListPool {
public:
    size_t add(const std::vector<uint32_t> &list); // where it begins
    const std::vector<uint32_t> &elements() const { return elements_; }

private:
    std::vector<uint32_t> elements_;
    std::map<std::vector<uint32_t>, size_t> places_;
};

void writeNumbers(std::ostream &out, const std::string &name, const std::vector<uint32_t> &values);

// `<name>Texts`, and `<name>Starts` with one entry more than there are texts.
void writeTexts(std::ostream &out, const std::string &name, const std::vector<std::string> &texts);
