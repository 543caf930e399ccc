#include "assembler/code/aliases.h"

void Aliases::add(std::string_view target, std::string_view name, const SourceLine &line) {
    Alias alias{std::string(target), std::string(name), line};
    if (define(alias))
        return;
    firstByTarget_.emplace(target, waiting_.size());
    waiting_.push_back(std::move(alias));
}

void Aliases::labelDefined(std::string_view label) {
    if (auto first = firstByTarget_.find(label); first != firstByTarget_.end())
        waiting_[first->second].isUsed = define(waiting_[first->second]);
}

bool Aliases::define(const Alias &alias) {
    ObjectSymbolDefinition definition{.name = alias.name, .location = alias.line.location()};
    if (const std::optional<uint32_t> index = object_.findSymbol(alias.target)) {
        const ElfSymbol &target = object_.elfSymbols[*index];
        definition.value = target.value;
        definition.size = target.size;
        definition.type = target.type();
        definition.binding = target.binding();
        definition.sectionIndex = target.sectionIndex;
    } else if (const std::optional<uint32_t> local = object_.findLocalSymbol(alias.target)) {
        const Symbol &target = object_.localSymbols[*local];
        definition.value = target.offset;
        definition.sectionIndex = target.sectionIndex;
    }
    if (definition.value == ElfSymbol::Undefined)
        return false;
    // The same alias can be given again.
    const auto [target, isNew] = targets_.try_emplace(alias.name, alias.target);
    if (isNew || target->second != alias.target)
        object_.defineObjectSymbol(log_, definition);
    return true;
}

void Aliases::reportUnused() const {
    for (const Alias &alias : waiting_)
        if (!alias.isUsed)
            log_.report(Log::WARN_UNUSED_ALIAS(alias.line.location(), alias.line.text()));
}
