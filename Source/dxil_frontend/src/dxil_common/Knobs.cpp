/*
 * Turns environment variables into the fields of a Knobs object. InitGlobalKnobs asks for one
 * variable after another, and for the flags and the number an unset one leaves the field as it
 * was. Flags and numbers end in parseNumber, while texts, defaults included, go through the
 * expansion of variable references.
 */
#include "dxil_common/Knobs.h"

#include "platform/process.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <optional>
#include <string_view>

namespace PlexJit {

// Constant-initialised, since another initialiser of the library fills it while loading.
constinit Knobs GlobalKnobs;

namespace {

// strtoul as it is where unsigned long has 32 bits; nothing if there is no digit.
std::optional<uint32_t> parseNumber(const char *text) {
    char *end = nullptr;
    // strtoull sets errno on overflow but doesn't reset it on success.
    errno = 0;
    // Base 0 lets the prefix decide: "0x10" is 16 and "010" is 8. Text after the digits is
    // ignored.
    const unsigned long long value = std::strtoull(text, &end, 0);
    if (end == text)
        return std::nullopt;
    // strtoull has already negated a number with a minus sign in 64 bits. Undoing that gives the
    // magnitude for the range check: "-1" has magnitude 1 and ends as 4294967295, while
    // "4294967296" is too large and is capped at the same value.
    const bool isNegative = text[std::strspn(text, " \t\n\v\f\r")] == '-';
    const unsigned long long magnitude = isNegative ? 0 - value : value;
    constexpr uint32_t largest = std::numeric_limits<uint32_t>::max();
    if (errno == ERANGE || magnitude > largest)
        return largest;
    return static_cast<uint32_t>(isNegative ? 0 - magnitude : magnitude);
}

void expand(std::string &text, std::string_view open, char close) {
    // A variable whose value names itself would go on for ever.
    for (int replacements = 0; replacements < 100; ++replacements) {
        // Starts from the front after each replacement, so references inside an inserted value are
        // found too.
        size_t start = text.find(open);
        size_t end = std::string::npos;
        for (; start != std::string::npos; start = text.find(open, start + 1)) {
            end = text.find(close, start + open.size());
            // An empty name is no reference, so the search moves on by one character: in "%%A%"
            // the first sign stays and %A% is replaced. A missing close also leaves the loop, and
            // the check below then returns.
            if (end != start + open.size())
                break;
        }
        if (start == std::string::npos || end == std::string::npos)
            return;
        const std::string name = text.substr(start + open.size(), end - start - open.size());
        const char *value = std::getenv(name.c_str());
        // An unset variable is replaced by nothing.
        text.replace(start, end + 1 - start, value ? value : "");
    }
}

} // namespace

void ParseKnobBool(const char *text, bool &value) {
    // The length check also keeps an empty text out, since strchr would find its terminator in the
    // list. Another single digit, such as "2", falls through to the number and gives true.
    if (std::strlen(text) == 1) {
        if (std::strchr("yYtT1", *text)) {
            value = true;
            return;
        }
        if (std::strchr("nNfF0", *text)) {
            value = false;
            return;
        }
    }
    if (const std::optional<uint32_t> number = parseNumber(text))
        value = *number != 0;
}

uint32_t ParseKnobNumber(const char *text, uint32_t defaultValue) {
    return parseNumber(text).value_or(defaultValue);
}

std::string ReadKnobString(const char *name, std::string defaultText) {
    const char *value = std::getenv(name);
    // A variable that is set but empty counts as set and doesn't bring the default back.
    std::string text = value ? value : std::move(defaultText);
    ExpandKnobEnvVars(text);
    return text;
}

void ExpandKnobEnvVars(std::string &text) {
    // The order matters: a %NAME% that arrives in the value of a ${NAME} is still replaced, but
    // not the other way round.
    expand(text, "${", '}');
    expand(text, "%", '%');
}

void InitGlobalKnobs(Knobs &knobs) {
    if (const char *text = std::getenv("KNOB_ENABLE_ASSERT_DIALOGS"))
        ParseKnobBool(text, knobs.KNOB_ENABLE_ASSERT_DIALOGS);
    if (const char *text = std::getenv("KNOB_DUMP_SHADER_IR"))
        ParseKnobBool(text, knobs.KNOB_DUMP_SHADER_IR);
    if (const char *text = std::getenv("KNOB_MAX_SPILL_OPT_COST"))
        knobs.KNOB_MAX_SPILL_OPT_COST = ParseKnobNumber(text, knobs.KNOB_MAX_SPILL_OPT_COST);
    knobs.KNOB_JIT_CACHE_DIR =
        ReadKnobString("KNOB_JIT_CACHE_DIR", platform::temporaryFolder() / "VPU" / "Vandor" / "JitCache");
}

uint32_t CreateDirectoryPath(const std::filesystem::path &path) {
    std::error_code failed;
    // The call returns false both for a failure and for a folder that was there; only the error
    // code tells them apart.
    if (std::filesystem::create_directories(path, failed))
        return 0;
    return failed ? static_cast<uint32_t>(failed.value()) : static_cast<uint32_t>(EEXIST);
}

} // namespace PlexJit
