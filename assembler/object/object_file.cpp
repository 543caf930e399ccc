#include "assembler/object/object_file.h"

#include "assembler/text/tokens.h"

namespace {

constexpr uint64_t sizeLimit = uint64_t(1) << 31;

bool isHidden(std::string_view name) {
    return name.size() > 2 && name.starts_with(".I");
}

// A leading ".I" only marks a name as hidden.
std::string_view withoutMark(std::string_view name) {
    return isHidden(name) ? name.substr(2) : name;
}

// What the symbol table has of a name, which a zero byte ends.
std::string_view tableName(std::string_view name) {
    name = withoutMark(name);
    return name.substr(0, name.find('\0'));
}

std::optional<uint32_t> toOptional(uint32_t position) {
    return position == HashIndex::None ? std::nullopt : std::optional(position);
}

std::string sectionKey(std::string_view name, uint32_t type) {
    std::string key(reinterpret_cast<const char *>(&type), sizeof type);
    key += name;
    return key;
}

} // namespace

void DebugFileTable::addDebugFile(std::string_view directory, std::string_view name) {
    int32_t directoryIndex = 0;
    if (!directory.empty()) {
        const int32_t next = static_cast<int32_t>(directories.size()) + 1;
        const auto [known, isNew] = directoryIndexes_.try_emplace(std::string(directory), next);
        directoryIndex = known->second;
        if (isNew)
            directories.emplace_back(directory);
    }
    files.push_back({directoryIndex, std::string(name), std::string(directory)});
}

ObjectFile::ObjectFile() : sections(1), elfSymbols(1), symbolNames(1, '\0') {}

bool ObjectFile::hasRoomFor(uint64_t bytes) const {
    const Section &section = sections[currentSection];
    const uint64_t used =
        section.type == NoBitsSection ? section.reservedSize : bytesElsewhere_ + section.data.size();
    return bytes < sizeLimit && used + bytes < sizeLimit;
}

uint32_t ObjectFile::findSectionByNameAndType(std::string_view name, uint32_t type) const {
    const auto found = sectionIndex_.find(sectionKey(name, type));
    return found == sectionIndex_.end() ? 0 : found->second;
}

uint32_t ObjectFile::createSection(Section section) {
    const uint32_t index = static_cast<uint32_t>(sections.size());
    section.symbolIndex = static_cast<uint32_t>(elfSymbols.size());
    elfSymbols.push_back({.value = 0, .info = SectionType, .sectionIndex = static_cast<uint16_t>(index)});
    sectionIndex_.emplace(sectionKey(section.name, section.type), index);
    sections.push_back(std::move(section));
    return index;
}

void ObjectFile::enterSection(uint32_t index) {
    bytesElsewhere_ += sections[currentSection].data.size();
    bytesElsewhere_ -= sections[index].data.size();
    currentSection = index;
}

void ObjectFile::makeNoBits() {
    Section &section = current();
    sectionIndex_.erase(sectionKey(section.name, section.type));
    section.reservedSize = section.size();
    section.type = NoBitsSection;
    section.data = {};
    sectionIndex_.emplace(sectionKey(section.name, section.type), currentSection);
}

std::optional<uint32_t> ObjectFile::findSymbol(std::string_view name) const {
    name = tableName(name);
    return toOptional(symbolIndex_.find(StringHash()(name),
                                        [&](uint32_t index) { return nameOf(elfSymbols[index]) == name; }));
}

std::optional<uint32_t> ObjectFile::findLocalSymbol(std::string_view name) const {
    name = withoutMark(name);
    return toOptional(localSymbolIndex_.find(
        StringHash()(name), [&](uint32_t index) { return localSymbols[index].name == name; }));
}

bool ObjectFile::matchesCurrentSectionSymbol(uint32_t offset) const {
    if (bundleSinceLabel)
        return false;
    const auto begin = functionBegins_.find(currentSection);
    return begin != functionBegins_.end() && localSymbols[begin->second].offset == offset;
}

std::optional<uint32_t> ObjectFile::defineObjectSymbol(Log::LogContext &log,
                                                       const ObjectSymbolDefinition &definition) {
    const std::optional<uint32_t> known = findSymbol(definition.name);
    if (!known) {
        if (isLocalLabelName(definition.name) || findLocalSymbol(definition.name)) {
            addLocalSymbol(log, definition);
            return std::nullopt;
        }
        addElfSymbol(definition);
        return static_cast<uint32_t>(elfSymbols.size() - 1);
    }

    ElfSymbol &symbol = elfSymbols[*known];
    if (definition.value == ElfSymbol::Undefined)
        return known; // declared once more
    if (symbol.value != ElfSymbol::Undefined) {
        log.report(Log::ERR_DUPLICATE_SYMBOL_DEFINITION(definition.location, definition.name));
        return std::nullopt;
    }
    uint8_t type = definition.type != 0 ? definition.type : symbol.type();
    if (definition.sectionIndex == currentSection && matchesCurrentSectionSymbol(definition.value)) {
        type = FunctionType;
        symbol.size = 0;
    } else if (symbol.size == 0) {
        symbol.size = definition.size;
    }
    symbol.value = definition.value;
    symbol.sectionIndex = static_cast<uint16_t>(definition.sectionIndex);
    symbol.setType(type);
    return known;
}

ObjectFile::SymbolPlace ObjectFile::referTo(Log::LogContext &log, std::string_view name,
                                            const SourceLocation &location) {
    if (const std::optional<uint32_t> index = findSymbol(name))
        return {*index, false};
    if (const std::optional<uint32_t> index = findLocalSymbol(name))
        return {*index, true};
    if (const std::optional<uint32_t> index = defineObjectSymbol(log, {.name = name, .location = location}))
        return {*index, false};
    return {static_cast<uint32_t>(localSymbols.size() - 1), true};
}

void ObjectFile::addLocalSymbol(Log::LogContext &log, const ObjectSymbolDefinition &definition) {
    const std::optional<uint32_t> known = findLocalSymbol(definition.name);
    const uint32_t index = known.value_or(static_cast<uint32_t>(localSymbols.size()));
    if (!known) {
        const std::string_view name = withoutMark(definition.name);
        localSymbolIndex_.add(StringHash()(name), index);
        localSymbols.push_back({.name = std::string(name)});
    }
    if (definition.value == Symbol::Undefined)
        return;

    Symbol &symbol = localSymbols[index];
    if (symbol.offset != Symbol::Undefined)
        return log.report(Log::ERR_DUPLICATE_SYMBOL_DEFINITION(definition.location, definition.name));
    symbol.offset = definition.value;
    symbol.sectionIndex = definition.sectionIndex;
    if (definition.name.find(".Lfunc_begin") != std::string_view::npos)
        functionBegins_[symbol.sectionIndex] = index;
}

void ObjectFile::addElfSymbol(const ObjectSymbolDefinition &definition) {
    const std::string_view name = tableName(definition.name);
    const uint8_t binding = isHidden(definition.name) ? static_cast<uint8_t>(LocalBinding)
                                                      : definition.binding.value_or(GlobalBinding);
    symbolIndex_.add(StringHash()(name), static_cast<uint32_t>(elfSymbols.size()));
    elfSymbols.push_back({.nameOffset = addName(name),
                          .value = definition.value,
                          .size = definition.size,
                          .info = static_cast<uint8_t>((definition.type & 0xF) | binding << 4),
                          .sectionIndex = static_cast<uint16_t>(definition.sectionIndex)});
}

void ObjectFile::addFileSymbol(std::string_view path) {
    constexpr uint16_t absoluteSection = 0xFFF1;
    const size_t hash = StringHash()(path);
    const auto isPath = [&](uint32_t index) { return nameOf(elfSymbols[index]) == path; };
    if (fileIndex_.find(hash, isPath) != HashIndex::None)
        return;
    fileIndex_.add(hash, static_cast<uint32_t>(elfSymbols.size()));
    elfSymbols.push_back(
        {.nameOffset = addName(path), .value = 0, .info = FileType, .sectionIndex = absoluteSection});
}

// Where the name stands in symbolNames, which begin with an empty one.
uint32_t ObjectFile::addName(std::string_view name) {
    if (name.empty())
        return 0;
    const size_t offset = symbolNames.size();
    symbolNames.append(name).push_back('\0');
    return static_cast<uint32_t>(offset);
}
