/*
 * Takes a run from its arguments to the finished object. runAssembler rejects bad arguments,
 * builds the platform and passes the work to assembleFiles or assembleMemory; both go through
 * assembleSource, which chains preprocessor, parser, assembler and analyzer over one ObjectFile.
 * Mistakes in the source travel as counts in the log: each file and the analyzer count in a copy
 * of their own, and addCounts brings the sums back.
 */
#include "assembler/driver/run.h"

#include "assembler/analyzer/analyzer.h"
#include "assembler/chips/platform.h"
#include "assembler/code/kalmira2_assembler.h"
#include "assembler/driver/command_line.h"
#include "assembler/driver/output_file.h"
#include "assembler/driver/result_buffers.h"
#include "assembler/messages/version.h"
#include "assembler/object/elf_writer.h"
#include "assembler/parser/parser.h"
#include "assembler/preprocessor/preprocessor.h"
#include "assembler/reader/source_reader.h"
#include "assembler/text/paths.h"

#include <memory>
#include <string>

namespace {

// Reports what the analyzer found, if there is one, and counts warnings as errors where the options say so.
// False if the analysis broke off.
bool analyze(Log::LogContext &log, const Analyzer *analyzer, const AsmOptions &options) {
    // A copy with counts of its own, so that -Werror=asm and -Werror=analyzer each turn just their
    // own warnings into errors.
    Log::LogContext analyzerLog = log;
    analyzerLog.resetCounts();
    try {
        // Source with errors isn't analyzed. Warnings don't stop it, even under werrorAsm, as they
        // are converted further down.
        if (analyzer != nullptr && log.errorCount() == 0)
            analyzer->run(analyzerLog);
    } catch (const std::exception &exception) {
        log.report(Log::ERR_ANALYZER_ERROR(exception.what()));
        return false;
    }
    const auto countAsErrors = [](Log::LogContext &counts, const Log::Message<> &note) {
        if (counts.warningCount() != 0)
            counts.report(note());
        // 1 error and 3 warnings become 4 errors and 0 warnings, so nothing is counted twice.
        counts.setCounts(counts.errorCount() + counts.warningCount(), 0);
    };
    if (options.werrorAsm)
        countAsErrors(log, Log::INFO_ASSEMBLY_TREAT_WARNINGS_AS_ERRORS);
    if (options.werrorAnalyzer)
        countAsErrors(analyzerLog, Log::INFO_ANALYSER_TREAT_WARNINGS_AS_ERRORS);
    log.addCounts(analyzerLog);
    return true;
}

// Fills the object from the source. False if there is to be none.
bool assembleSource(Log::LogContext &log, SourceReader &reader, ObjectFile &object,
                    const AsmPlatform &platform, const AsmOptions &options) {
    SectionState section;
    Preprocessor preprocessor(log, reader, platform, object, options);
    preprocessor.addDefinitions(options.definitions);
    // Stands before the assembler, which gets the bare pointer: locals die in reverse order, so
    // the analyzer outlives it. Stays null with noAnalyzer.
    std::unique_ptr<Analyzer> analyzer;
    if (!options.noAnalyzer)
        analyzer = std::make_unique<Analyzer>(*options.chipVersion, options.forceLoadDelay, log);
    Kalmira2Assembler assembler(log, platform, object, section, analyzer.get(), options);
    Parser parser(log, reader, assembler, platform, preprocessor.symbols(), object, section, options);
    parser.reset();
    // Runs before the parser starts, with the definitions from the command line already in place.
    preprocessor.run();
    try {
        parser.run();
    } catch (const Parser::AbortEx &) {
        // The source asked for it: what there is so far is the object.
        assembler.finish();
        return true;
    }
    if (!analyze(log, analyzer.get(), options))
        return false;
    assembler.finish();
    return true;
}

void assembleFile(Log::LogContext &runLog, const std::string &input, std::string_view output,
                  OutputFiles &outputs, const AsmPlatform &platform, const AsmOptions &options) {
    // Counts for this file alone, so an error in one input doesn't cost the next one its object.
    Log::LogContext log = runLog;
    log.resetCounts();
    const std::string path = outputPathFor(input, output);
    ObjectBytes bytes;
    bool mayNameOutput = false;
    if (input == "-" || canOpenFile(normalizeSeparators(input))) {
        ObjectFile object;
        object.asmFileTable.addDebugFile(stripDotSlash(directoryOf(input)), fileNameOf(input));
        SourceReader reader(log, fileNameOf(path));
        if (reader.openFile(input) && assembleSource(log, reader, object, platform, options))
            bytes = writeElfObject(log, object, input, platform, options);
        // Comes before anything is written or removed: the output path may name a file that the
        // source has just included.
        outputs.protect(reader.openedFiles());
        mayNameOutput = reader.mayNameOutput();
    } else {
        log.report(Log::ERR_FILE_CANNOT_BE_OPENED(input));
    }

    // With errors and no keepOutput, an object from an earlier run is deleted, so that it can't
    // pass for the result of this one, unless mayNameOutput speaks against it.
    if (log.errorCount() == 0 || options.keepOutput)
        outputs.write(log, path, bytes);
    else if (!mayNameOutput)
        outputs.remove(path);
    if (log.errorCount() != 0 || log.warningCount() != 0)
        log.report(Log::INFO_FILE_ASSEMBLED(input, log.errorCount(), log.warningCount()));
    runLog.addCounts(log);
}

void assembleFiles(Log::LogContext &log, const AsmPlatform &platform, const AsmOptions &options) {
    OutputFiles outputs;
    // All inputs first: otherwise the object of the first could overwrite the second before it is
    // read.
    for (const std::string &input : options.inputFiles)
        outputs.protect(input);
    for (size_t index = 0; index != options.inputFiles.size(); ++index) {
        // checkFiles has made sure that the list is empty or as long as the inputs.
        const std::string_view output =
            options.outputFiles.empty() ? std::string_view() : options.outputFiles[index];
        assembleFile(log, options.inputFiles[index], output, outputs, platform, options);
    }
    if (options.inputFiles.size() > 1 && (log.errorCount() != 0 || log.warningCount() != 0))
        log.report(Log::INFO_ASSEMBLED_FILES_WITH_ERRORS(options.inputFiles.size(), log.errorCount(),
                                                         log.warningCount()));
}

// Errors in the log don't hold the object back here, unlike in file mode, and keepOutput isn't
// asked. The result is empty if the buffer can't be opened or the analysis breaks off.
std::string assembleMemory(Log::LogContext &log, std::string_view text, const AsmPlatform &platform,
                           const AsmOptions &options) {
    SourceReader reader(log);
    ObjectFile object;
    std::string bytes;
    if (reader.openBuffer(text.data(), text.size()) && assembleSource(log, reader, object, platform, options))
        for (const std::vector<uint8_t> &piece : writeElfObject(log, object, "", platform, options))
            bytes.append(piece.begin(), piece.end());
    return bytes;
}

// Reports the first contradiction only. In memory there are no inputs, so a single output name
// makes the sizes 1 and 0 and ends at ERR_SWITCH_O.
bool checkFiles(Log::LogContext &log, const AsmOptions &options, bool inMemory) {
    if (options.inputFiles.empty() && !inMemory)
        log.report(Log::ERR_NO_FILE_TO_ASSEMBLE());
    else if (!options.inputFiles.empty() && inMemory)
        log.report(Log::ERR_InMemoryWithInputFiles());
    else if (!options.outputFiles.empty() && options.outputFiles.size() != options.inputFiles.size())
        log.report(Log::ERR_SWITCH_O());
    else
        return true;
    return false;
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
    // Ahead of the chip check, so the version can be asked for without naming a chip.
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

    // On this chip the promotion is off whatever the command line says; on others the |= keeps the
    // switch as it was given.
    options.noSlotAllPromo |= options.chipVersion->isKT7310();
    AsmPlatform platform = makePlatform(*options.chipVersion, options.forceDelaySlots);
    platform.elfMachine = options.armTarget ? ElfMachine::Arm : options.elfMachine;
    if (inMemory) {
        // The size is read before the move. outSize has to be given whenever outData is.
        std::string object = assembleMemory(log, {inText, inLen}, platform, options);
        *outSize = object.size();
        *outData = storeResultBuffer(std::move(object));
    } else {
        assembleFiles(log, platform, options);
    }
    return log.errorCount();
} catch (const std::exception &exception) {
    // log is a parameter, so it is still alive in this handler, while the locals of the run are
    // gone.
    log.report(Log::ERR_GENERAL_STRING(exception.what()));
    return -1;
}
