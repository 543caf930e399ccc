#include "assembler/driver/run.h"

#include "assembler/chips/platform.h"
#include "assembler/code/kalmira2_assembler.h"
#include "assembler/driver/command_line.h"
#include "assembler/driver/output_file.h"
#include "assembler/driver/result_buffers.h"
#include "assembler/messages/version.h"
#include "assembler/object/elf_writer.h"
#include "assembler/source/parser.h"
#include "assembler/source/preprocessor.h"
#include "assembler/source/source_reader.h"
#include "assembler/text/paths.h"

#include <string>

namespace {

// The whole way of one source, from its lines to the bytes of its object. The source has no name if it came
// from memory.
std::string assembleSource(Log::LogContext &log, SourceReader &reader, std::string_view name,
                           const AsmPlatform &platform, const AsmOptions &options) {
    ObjectFile object;
    SectionState section;
    if (!name.empty())
        object.asmFiles.add(stripDotSlash(directoryOf(name)), fileNameOf(name));

    Preprocessor preprocessor(log, reader, platform, object, options);
    preprocessor.addDefinitions(options.definitions);
    Kalmira2Assembler assembler(log, platform, object, section, nullptr, options);
    Parser parser(log, reader, assembler, platform, preprocessor.symbols(), object, section, options);
    parser.reset();
    preprocessor.run();
    try {
        parser.run();
    } catch (const Parser::AbortEx &) {
        // The source asked for it: what there is so far is the object.
        assembler.finish();
        return writeElfObject(log, object, name, platform, options);
    }

    if (options.werrorAsm) {
        if (log.warningCount() != 0)
            log.report(Log::INFO_ASSEMBLY_TREAT_WARNINGS_AS_ERRORS());
        log.setCounts(log.errorCount() + log.warningCount(), 0);
    }
    assembler.finish();
    return writeElfObject(log, object, name, platform, options);
}

void assembleFile(Log::LogContext &runLog, const std::string &input, std::string_view output,
                  const AsmPlatform &platform, const AsmOptions &options) {
    Log::LogContext log = runLog;
    log.resetCounts();
    const std::string outputPath = outputPathFor(input, output);
    std::string object;
    if (input == "-" || canOpenFile(normalizeSeparators(input))) {
        SourceReader reader(log);
        if (reader.openFile(input))
            object = assembleSource(log, reader, input, platform, options);
    } else {
        log.report(Log::ERR_FILE_CANNOT_BE_OPENED(input));
    }

    if (log.errorCount() == 0 || options.keepOutput)
        writeObjectFile(log, outputPath, object, options);
    else
        deleteObjectFile(outputPath, options);
    if (log.errorCount() != 0 || log.warningCount() != 0)
        log.report(Log::INFO_FILE_ASSEMBLED(input, log.errorCount(), log.warningCount()));
    runLog.addCounts(log);
}

void assembleFiles(Log::LogContext &log, const AsmPlatform &platform, const AsmOptions &options) {
    for (size_t index = 0; index != options.inputFiles.size(); ++index) {
        const std::string_view output =
            options.outputFiles.empty() ? std::string_view() : options.outputFiles[index];
        assembleFile(log, options.inputFiles[index], output, platform, options);
    }
    if (options.inputFiles.size() > 1 && (log.errorCount() != 0 || log.warningCount() != 0))
        log.report(Log::INFO_ASSEMBLED_FILES_WITH_ERRORS(options.inputFiles.size(), log.errorCount(),
                                                         log.warningCount()));
}

std::string assembleMemory(Log::LogContext &log, std::string_view text, const AsmPlatform &platform,
                           const AsmOptions &options) {
    SourceReader reader(log);
    return reader.openBuffer(text.data(), text.size()) ? assembleSource(log, reader, "", platform, options)
                                                       : "";
}

bool fail(Log::LogContext &log, const Log::LogMessage &message) {
    log.report(message);
    return false;
}

bool checkFiles(Log::LogContext &log, const AsmOptions &options, bool inMemory) {
    if (options.inputFiles.empty() && !inMemory)
        return fail(log, Log::ERR_NO_FILE_TO_ASSEMBLE());
    if (!options.inputFiles.empty() && inMemory)
        return fail(log, Log::ERR_InMemoryWithInputFiles());
    if (!options.outputFiles.empty() && options.outputFiles.size() != options.inputFiles.size())
        return fail(log, Log::ERR_SWITCH_O());
    return true;
}

} // namespace

int32_t runAssembler(Log::LogContext &log, std::span<const char *const> arguments, const char *inText,
                     uint32_t inLen, const char **outData, uint64_t *outSize) try {
    constexpr int32_t rejected = 1;
    AsmOptions options;
    if (!parseCommandLine(log, arguments, options) || !checkCommandLine(log, options))
        return rejected;
    const bool inMemory = inText != nullptr;
    if (inMemory != (outData != nullptr)) {
        log.report(Log::ERR_UNDEFINED_IOBUFFER());
        return rejected;
    }
    if (options.printVersion) {
        log.report(Log::RAW_ORVAASM_VERSION(ToolVersion, buildIdentifier()));
        return 0;
    }
    if (options.chipVersion == nullptr) {
        log.report(Log::ERR_INVALID_CHIP_VERSION());
        return rejected;
    }
    if (!checkFiles(log, options, inMemory))
        return rejected;

    options.noSlotAllPromo |= options.chipVersion->isKT7310();
    AsmPlatform platform = makePlatform(*options.chipVersion, options.forceDelaySlots);
    platform.elfMachine = options.armTarget ? 40 : options.elfMachine;
    if (inMemory) {
        std::string object = assembleMemory(log, {inText, inLen}, platform, options);
        *outSize = object.size();
        *outData = storeResultBuffer(std::move(object));
    } else {
        assembleFiles(log, platform, options);
    }
    return log.errorCount();
} catch (const std::exception &exception) {
    log.report(Log::ERR_GENERAL_STRING(exception.what()));
    return -1;
}
