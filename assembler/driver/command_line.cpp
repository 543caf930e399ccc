/*
 * Turns the arguments into AsmOptions and into settings of the log. parseCommandLine goes over
 * them twice with one ArgumentReader: readChip picks out the chip, then readAll starts again and
 * hands each argument to readArgument. That tries the flags, the options with a value and the
 * remaining forms in a fixed order, and takes what is left as an input file. A handler that
 * returns false has reported the error, and reading stops there. checkCommandLine judges options
 * in combination, so it needs them complete.
 */
#include "assembler/driver/command_line.h"

#include "assembler/chips/platform.h"
#include "assembler/text/numbers.h"
#include "assembler/text/tokens.h"

#include <optional>

namespace {

// Leaves the text alone unless the prefix matches, so that callers can try several prefixes on the
// same view.
bool dropPrefix(std::string_view &text, std::string_view prefix) {
    if (!text.starts_with(prefix))
        return false;
    text.remove_prefix(prefix.size());
    return true;
}

// Returns false every time, so that a handler can report and give up in one statement.
bool fail(Log::LogContext &log, const Log::LogMessage &message) {
    log.report(message);
    return false;
}

void deprecate(Log::LogContext &log, std::string_view oldForm, std::string_view newForm) {
    log.report(Log::WARN_DEPRECATED_WITH_SUGGESTION_CMD_LINE_ARGUMENT(oldForm, newForm));
}

// An option without a value. Many have an older form with a single dash.
struct Flag {
    std::string_view form;
    std::string_view oldForm;
    bool AsmOptions::*member;
    const Log::Message<> *duplicate = nullptr; // reported if it is given twice
};

// An empty old form means that there is none. A flag without a message for duplicates may be
// repeated freely.
constexpr Flag flags[] = {
    {"--version", "-version", &AsmOptions::printVersion},
    {"-L", "", &AsmOptions::optimizeLabels, &Log::ERR_SWITCH_L_TWICE},
    {"--list", "-list", &AsmOptions::listing, &Log::ERR_DUPLICATE_SWITCH_LIST},
    {"-a", "", &AsmOptions::noAnalyzer},
    {"--suggest", "-suggest", &AsmOptions::suggest},
    {"--keepOutput", "-keepOutput", &AsmOptions::keepOutput, &Log::ERR_DUPLICATE_SWITCH_KEEP_OUTPUT},
    {"--noSlotAllPromo", "-noSlotAllPromo", &AsmOptions::noSlotAllPromo,
     &Log::ERR_DUPLICATE_SWITCH_NO_SLOTALL_PROMO},
    {"--noSPrefixing", "-noSPrefixing", &AsmOptions::noSPrefixing, &Log::ERR_DUPLICATE_SWITCH_NO_S_PREFIXING},
    {"--noCompressedNOPs", "-noCompressedNOPs", &AsmOptions::noCompressedNOPs,
     &Log::ERR_DUPLICATE_SWITCH_NO_COMPRESSED_NOP},
    {"--noFinalSlotCompression", "-noFinalSlotCompression", &AsmOptions::noFinalSlotCompression,
     &Log::ERR_DUPLICATE_SWITCH_NO_FINAL_COMPRESSED},
    {"-g", "", &AsmOptions::debugInfo, &Log::ERR_DUPLICATE_SWITCH_DBG_ASMLINES},
    {"--arm", "-arm", &AsmOptions::armTarget},
};

// Nothing if the value is missing, which isn't the same as empty.
using OptionValue = std::optional<std::string_view>;

bool addOutput(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    // A missing value and an empty one are refused alike.
    if (value.value_or("").empty())
        return fail(log, Log::ERR_INVALID_OUTPUT_FILE_OR_PATH());
    options.outputFiles.emplace_back(*value);
    return true;
}

// Replaces the outputs so far, while the older "-o:" adds to them: "-o:a -o b" leaves only b, but
// "-o a -o:b" leaves both.
bool setSingleOutput(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    options.singleOutput = true;
    options.outputFiles.clear();
    return addOutput(log, value, options);
}

// Drops one separator from the end, so "inc/" is stored as "inc" but "/" stays.
bool addIncludePath(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    std::string_view path = value.value_or("");
    if (path.empty())
        return fail(log, Log::ERR_INVALID_INCLUDE_PATH());
    // A separator alone is the root.
    if (path.size() > 1 && (path.ends_with('/') || path.ends_with('\\')))
        path.remove_suffix(1);
    options.includePaths.emplace_back(path);
    return true;
}

bool setArchitecture(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    constexpr struct {
        std::string_view name;
        ElfMachine machine;
    } architectures[] = {
        {"sparc", ElfMachine::Sparc}, {"arm", ElfMachine::Arm}, {"riscv", ElfMachine::RiscV}};
    for (const auto &[name, machine] : architectures) {
        // The name has to match exactly, in lower case. A missing value equals none of them and
        // ends in the error.
        if (value == name) {
            options.elfMachine = machine;
            return true;
        }
    }
    return fail(log, Log::ERR_INVALID_ARCH_SWITCH());
}

bool setRelocBase(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    // An empty value is accepted and leaves the base as it was. A missing one isn't equal to ""
    // and goes on to the parser.
    if (value == "" || parseInt32(value.value_or(""), options.relocBase))
        return true;
    return fail(log, Log::ERR_INVALID_RELOCBASE_ARGUMNET(value.value_or("")));
}

bool setDelaySlots(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    int32_t slots = 0;
    // Zero is allowed. The upper limit is also the size of the array in which StallCheck keeps a
    // size for each slot.
    if (!parseDecimalInt32(value.value_or(""), slots) || slots < 0 || slots > MaximumDelaySlots)
        return fail(log, Log::ERR_INVALID_FORCEDELAYSLOTS_PARAMETER());
    options.forceDelaySlots = slots;
    return true;
}

bool setLoadDelay(Log::LogContext &log, OptionValue value, AsmOptions &options) {
    constexpr int32_t longestDelay = 1000;
    // Parsed into a local first, so that the option changes only if the value is from 0 to 1000.
    int32_t delay = 0;
    if (!parseDecimalInt32(value.value_or(""), delay) || delay < 0 || delay > longestDelay)
        return fail(log, Log::ERR_INVALID_FORCELOADDELAY_PARAMETER());
    options.forceLoadDelay = delay;
    return true;
}

// An option whose value is the next argument. Its older forms carry the value behind a colon.
struct ValuedOption {
    std::string_view form;
    std::string_view oldForm;
    bool (*read)(Log::LogContext &, OptionValue, AsmOptions &);
};

// Each old form ends in a colon, which keeps it apart from the new one. "-o:" isn't listed because
// it does something else than "-o"; readArgument handles it.
constexpr ValuedOption valuedOptions[] = {
    {"-o", "", setSingleOutput},
    {"-i", "-i:", addIncludePath},
    {"--arch", "", setArchitecture},
    {"--relocBase", "-relocBase:", setRelocBase},
    {"--forceDelaySlots", "-forceDelaySlots:", setDelaySlots},
    {"--forceLoadDelay", "-forceLoadDelay:", setLoadDelay},
};

bool setMaxWarnings(Log::LogContext &log, std::string_view form, OptionValue value) {
    // Both spellings of this option are deprecated, so the warning comes whatever the value is.
    log.report(Log::WARN_DEPRECATED_CMD_LINE_ARGUMENT(form));
    return parseInt32(value.value_or(""), log.maxShownWarnings) || fail(log, Log::ERR_INVALID_MAX_WARNINGS());
}

bool addDefinition(Log::LogContext &log, std::string_view text, AsmOptions &options) {
    // Splits at the first colon: "A:B:C" defines A as "B:C". Without a colon the whole text is the
    // name and the value is empty; ":B" has no name and is refused.
    const size_t colon = text.find(':');
    const std::string_view name = text.substr(0, colon);
    if (name.empty())
        return fail(log, Log::ERR_INVALID_FORMAT_SWITCH_D());
    const std::string_view value = colon == std::string_view::npos ? "" : text.substr(colon + 1);
    options.definitions.push_back({std::string(name), std::string(value)});
    return true;
}

// "-Werror" and what follows it.
bool setWarningsAsErrors(Log::LogContext &log, std::string_view what, AsmOptions &options) {
    // Nothing after "-Werror" means both kinds. The settings are only ever added to, so
    // "-Werror=asm -Werror=analyzer" also gives both.
    const bool forAsm = what.starts_with("=asm");
    const bool forAnalyzer = what.starts_with("=analyzer");
    if (!forAsm && !forAnalyzer && !what.empty())
        return fail(log, Log::ERR_INVALID_WERROR_SWITCH());
    options.werrorAsm |= forAsm || what.empty();
    options.werrorAnalyzer |= forAnalyzer || what.empty();
    return true;
}

// "-nowarn:" and what follows it. Only the first item counts.
bool disableOldWarning(Log::LogContext &log, std::string_view items) {
    const std::string_view item = firstToken(items, {" ,;"});
    if (item.empty())
        return fail(log, Log::ERR_INVALID_NOWARN_PARAMETER());
    // LOW isn't a number, so it has to be caught before the parser. It brings the deprecation
    // warning and changes nothing else.
    if (equalsIgnoreCase(item, "LOW")) {
        deprecate(log, "-nowarn:LOW", "-W");
        return true;
    }
    deprecate(log, "-nowarn:", "-Wno-");
    int32_t number = 0;
    if (!parseInt32(item, number))
        return fail(log, Log::ERR_INVALID_NOWARN_PARAMETER());
    log.disableWarning(number);
    return true;
}

// "-W" and what follows it, which is the number of a warning unless it is a word.
bool switchWarning(Log::LogContext &log, std::string_view what, AsmOptions &options) {
    int32_t number = 0;
    // The words are tried first; whatever is none of them has to be a number. "-Wno-12" turns
    // warning 12 off and "-W12" turns it on.
    if (dropPrefix(what, "error"))
        return setWarningsAsErrors(log, what, options);
    if (what == "all") {
        log.showAllWarnings = true;
    } else if (dropPrefix(what, "no-")) {
        if (!parseInt32(what, number))
            return fail(log, Log::ERR_INVALID_Wno_PARAMETER());
        log.disableWarning(number);
    } else {
        if (!parseInt32(what, number))
            return fail(log, Log::ERR_INVALID_W_PARAMETER());
        log.enableWarning(number);
    }
    return true;
}

class ArgumentReader {
public:
    ArgumentReader(Log::LogContext &log, std::span<const char *const> arguments, AsmOptions &options)
        : log_(log), arguments_(arguments), options_(options) {}

    // The chip is known before all other options are read, wherever it stands.
    bool readChip();
    // False if an option is wrong. A request for help ends the reading.
    bool readAll();

private:
    bool readArgument(std::string_view argument);
    bool setFlag(const Flag &flag, bool isOldForm);
    // Moves past the value, so that the reading loop doesn't take it for an argument of its own.
    // Nothing is returned if the option was the last argument.
    OptionValue takeValue() {
        return next_ < arguments_.size() ? OptionValue(arguments_[next_++]) : std::nullopt;
    }

    Log::LogContext &log_;
    const std::span<const char *const> arguments_;
    AsmOptions &options_;
    // The next argument to read, shared by both passes and takeValue.
    size_t next_ = 0;
};

// Skips what isn't a chip option without judging it. If several chips are given, the last one
// counts, but each has to be valid.
bool ArgumentReader::readChip() {
    while (next_ != arguments_.size()) {
        std::string_view name = arguments_[next_++];
        if (dropPrefix(name, "-cv:"))
            deprecate(log_, "-cv:", "--cv");
        else if (name == "--cv")
            name = takeValue().value_or("");
        else
            continue;
        options_.chipVersion = parseChipVersion(name);
        if (options_.chipVersion == nullptr)
            return fail(log_, Log::ERR_INVALID_CHIP_VERSION());
    }
    return true;
}

bool ArgumentReader::readAll() {
    // readChip has left the index at the end.
    next_ = 0;
    while (next_ != arguments_.size()) {
        const std::string_view argument = arguments_[next_++];
        // What follows the request isn't read or checked, but the result is still true.
        if (argument == "-h" || argument == "--help") {
            log_.report(Log::NOTE_HELP_LINE());
            return true;
        }
        if (!readArgument(argument))
            return false;
    }
    return true;
}

bool ArgumentReader::readArgument(std::string_view argument) {
    // The test for an empty argument is needed because it would equal the empty old form of flags
    // such as "-L".
    for (const Flag &flag : flags)
        if (argument == flag.form || (argument == flag.oldForm && !argument.empty()))
            return setFlag(flag, argument == flag.oldForm);

    // Stays the whole argument until a prefix matches, and each match returns, so the later tests
    // see it uncut.
    std::string_view rest = argument;
    for (const ValuedOption &option : valuedOptions) {
        if (argument == option.form)
            return option.read(log_, takeValue(), options_);
        if (!option.oldForm.empty() && dropPrefix(rest, option.oldForm)) {
            deprecate(log_, option.oldForm, option.form);
            return option.read(log_, rest, options_);
        }
    }
    if (dropPrefix(rest, "-I:")) {
        deprecate(log_, "-i:", "-i");
        return addIncludePath(log_, rest, options_);
    }
    if (dropPrefix(rest, "-o:")) {
        deprecate(log_, "-o:", "-o");
        return addOutput(log_, rest, options_);
    }
    // The value is taken once more only to skip it; otherwise it would end up among the input
    // files.
    if (argument == "--cv") // readChip has read it
        takeValue();
    if (argument == "--cv" || argument.starts_with("-cv:"))
        return true;
    if (argument == "--showWarnings")
        return setMaxWarnings(log_, argument, takeValue());
    if (dropPrefix(rest, "-showWarnings:"))
        return setMaxWarnings(log_, "-showWarnings:", rest);
    if (argument == "-nowarn")
        deprecate(log_, "-nowarn", "-w");
    if (argument == "-nowarn" || argument == "-w") {
        log_.allWarningsOff = true;
        return true;
    }
    if (dropPrefix(rest, "-nowarn:"))
        return disableOldWarning(log_, rest);
    // Comes after the exact forms. Case matters here: "-w" turns all warnings off, while "-W"
    // needs something behind it.
    if (dropPrefix(rest, "-W"))
        return switchWarning(log_, rest, options_);
    if (dropPrefix(rest, "-D"))
        return addDefinition(log_, rest, options_);
    // A dash alone passes as an input file; checkCommandLine warns of it later.
    if (argument.size() > 1 && argument[0] == '-')
        return fail(log_, Log::ERR_INVALID_COMMAND_LINE_SPECIFIED(argument));
    options_.inputFiles.emplace_back(argument);
    return true;
}

bool ArgumentReader::setFlag(const Flag &flag, bool isOldForm) {
    if (isOldForm)
        deprecate(log_, flag.oldForm, flag.form);
    // Looks at the option, not the spelling, so "--list -list" is a duplicate too.
    if (options_.*flag.member && flag.duplicate != nullptr)
        return fail(log_, (*flag.duplicate)());
    options_.*flag.member = true;
    return true;
}

} // namespace

bool parseCommandLine(Log::LogContext &log, std::span<const char *const> arguments, AsmOptions &options) {
    // Without arguments the help line is shown as well, but the result is false, unlike for
    // "--help".
    if (arguments.empty()) {
        log.report(Log::NOTE_HELP_LINE());
        return false;
    }
    ArgumentReader reader(log, arguments, options);
    // A wrong chip is reported before any other mistake, and then the other options aren't read at
    // all.
    return reader.readChip() && reader.readAll();
}

bool checkCommandLine(Log::LogContext &log, const AsmOptions &options) {
    // Only "-o" sets singleOutput, so several inputs with outputs from "-o:" alone pass. This is
    // the one error here; the rest only warns.
    if (options.inputFiles.size() > 1 && !options.outputFiles.empty() && options.singleOutput)
        return fail(log, Log::ERR_INVALID_OUTPUT_WITH_MULTIPLE_FILES());
    const bool isKT7310 = options.chipVersion != nullptr && options.chipVersion->isKT7310();
    if (options.noFinalSlotCompression && !isKT7310)
        log.report(Log::WARN_DEPRECATED_CMD_LINE_ARGUMENT("--noFinalSlotCompression"));
    for (const std::string &file : options.inputFiles)
        if (file == "-")
            log.report(
                Log::WARN_DEPRECATED_CMD_LINE_ARGUMENT("-. Reading from stdin will no longer be supported"));
    return true;
}
