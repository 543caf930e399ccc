/*
 * Builds the text of two linker scripts. The first is written line by line through a ScriptWriter
 * and gathers input sections by kind into output sections whose names mostly start with "S."; the
 * second picks such names up by pattern and lays them out as one block of code and one of data. A
 * name changed in one script may therefore need the same change in the other. Only the second
 * depends on the device, through the addresses that loadAddresses picks.
 */
#include "zqvfcl/LinkerScripts.h"

#include "dxil_common/CompilerOptions.h"

#include <string_view>

namespace {

// The text of one output section: a statement to a line.
class ScriptWriter {
public:
    void line(const std::string &text) { script_ += text + "\n"; }

    // Sections start at 0 because the first link is relocatable; real addresses come with the
    // second script. A close has to follow before the next open.
    void open(const std::string &section) { line(section + " 0 : {"); }
    void close() { line("}"); }

    void section(const std::string &name, const std::string &inputs) {
        open(name);
        line(inputs);
        close();
    }

    // Input sections of one kind are sorted by the size of their elements: ".rodata16" first, ".rodata" last.
    void familyMember(const std::string &family, const std::string &size) {
        // "rodata" and "16" give *(.rodata16 .rodata16.* .gnu.linkonce.rodata16.*). The dot before
        // the star keeps the sizes apart: .rodata.* doesn't match .rodata16.
        const std::string name = family + size;
        line("*(." + name + " ." + name + ".* .gnu.linkonce." + name + ".*)");
    }

    void family(const std::string &name) {
        for (const char *size : {"16", "8", "4", "2", "1", ""})
            familyMember(name, size);
    }

    void familySection(const std::string &name) {
        open("S." + name);
        family(name);
        close();
    }

    const std::string &text() const { return script_; }

private:
    std::string script_;
};

// Splits the family so that the start-up and exit tables, aligned to 4, sit between the elements
// of 4 bytes or more and the smaller ones. KEEP holds the tables through a garbage collection of
// sections. PROVIDE defines a boundary symbol only if something refers to it and nothing else
// defines it.
void writeReadOnlyData(ScriptWriter &script) {
    script.open("S.rodata");
    for (const char *size : {"16", "8", "4"})
        script.familyMember("rodata", size);
    for (const char *line :
         {". = ALIGN(4);", "PROVIDE_HIDDEN(__preinit_array_start = .);",
          "KEEP(*(SORT_BY_INIT_PRIORITY(.preinit.*)))", "KEEP(*(.preinit))",
          "PROVIDE_HIDDEN(__preinit_array_end = .);", "PROVIDE(__init_array_start = .);",
          "KEEP(*(SORT_BY_INIT_PRIORITY(.ctors.*)))", "KEEP(*(.ctors))", "PROVIDE(__init_array_end = .);",
          "PROVIDE_HIDDEN(__libc_fini = .);", "PROVIDE(__fini_array_start = .);",
          "KEEP(*(SORT_BY_INIT_PRIORITY(.dtors.*)))", "KEEP(*(.dtors))", "PROVIDE(__fini_array_end = .);"})
        script.line(line);
    for (const char *size : {"2", "1", ""})
        script.familyMember("rodata", size);
    script.close();
}

void writeData(ScriptWriter &script) {
    script.open("S.data");
    script.family("data");
    for (const std::string profile :
         {"__llvm_prf_cnts", "__llvm_prf_data", "__llvm_prf_names", "__llvm_prf_vnds"}) {
        // The linker makes such start and stop symbols by itself only for output sections of that
        // name. These inputs end up inside S.data, so the script supplies them, as in
        // __start___llvm_prf_cnts.
        script.line(". = ALIGN(4);");
        script.line("PROVIDE(__start_" + profile + " = .);");
        script.line("*(" + profile + ")");
        script.line("PROVIDE(__stop_" + profile + " = .);");
    }
    script.close();
}

// The kinds begin with a dot themselves, hence S..iat. Both tables are sorted by name, so entries
// with matching suffixes come in the same order in each. The end marker has its own statement
// after the sorted names, which puts it behind them.
void writeImportTables(ScriptWriter &script) {
    script.open("S..iat");
    script.line(". = ALIGN(4);");
    script.line("KEEP(*(SORT(..iat.*)))");
    script.close();
    script.open("S..iatnames");
    script.line(". = ALIGN(4);");
    script.line("KEEP(*(SORT(..iatnames.*)))");
    script.line("KEEP(*(.gnu.linkonce..iatnamesend))");
    script.close();
    script.section("S..iatstrings", "*(..str..iatstrings)");
}

void writeDebugSections(ScriptWriter &script) {
    for (const std::string name :
         {".debug", ".line", ".debug_srcinfo", ".debug_sfnames", ".debug_aranges", ".debug_pubnames",
          ".debug_info", ".debug_abbrev", ".debug_line", ".debug_frame", ".debug_str", ".debug_loc",
          ".debug_macinfo", ".debug_weaknames", ".debug_funcnames", ".debug_typenames", ".debug_varnames",
          ".debug_pubtypes", ".debug_ranges"}) {
        std::string inputs = name;
        if (name == ".debug_info")
            inputs += " .gnu.linkonce.wi.*";
        if (name == ".debug_line")
            inputs += " .debug_line.* .debug_line_end";
        script.section(name, "*(" + inputs + ")");
    }
    script.section("debug_macro", "*(.debug_macro)");
}

std::string makeFirstLinkerScript() {
    ScriptWriter script;
    // The formats are the default, the one for -EB and the one for -EL, so the little-endian one
    // is used when the linker runs with -EL.
    script.line("OUTPUT_FORMAT(\"elf32-sparc\", \"elf32-sparc\", \"elf32-littlesparc\")");
    script.line("OUTPUT_ARCH(sparc)");
    script.line("SECTIONS {");
    script.section("S.cmx.entry", "*(.entrypoint.stuff*)");
    // Twice, as the device's other tools have it.
    script.familySection("cmx.rodata");
    // An input section goes to the first statement that matches it, so this repetition finds its
    // inputs already taken and adds no contents.
    script.familySection("cmx.rodata");
    script.familySection("ddr.rodata");
    script.section("S.payload.data", "*(.payload.data*)");
    writeReadOnlyData(script);
    script.familySection("cmx.data");
    script.familySection("ddr.data");
    writeData(script);
    script.section("S.bss", "*(.bss .bss.* .gnu.linkonce.bss.*)");
    script.section("S.cmx.text", "*(.cmx.text .cmx.text.* .gnu.linkonce.cmx.text.*)");
    script.section("S.ddr.text", "*(.ddr.text .ddr.text.* .gnu.linkonce.ddr.text.*)");
    // Kept apart from S.text so that the second script can name it first and put it at the head of
    // .dyn.text.
    script.section("S.text.entry", "*(.entrypoint)");
    script.section("S.text", "*(.text .text.* .gnu.linkonce.text.*)");
    writeImportTables(script);
    writeDebugSections(script);
    script.line("/DISCARD/ : { *(.gnu.attributes) }");
    script.line("/DISCARD/ : { *(.note.GNU-stack) *(.gnu_debuglink) *(.gnu.lto_*) }");
    script.line("}");
    return script.text();
}

// Each # is the address of what follows it.
constexpr std::string_view secondLinkerScript = "SECTIONS {\n"
                                                ". = #;\n"
                                                ".dyn.text ALIGN(4) : {\n"
                                                "*(S.text.entry)\n"
                                                "*(S.text*)\n"
                                                "*(S.__TEXT__sect)\n"
                                                "*(S.__MAIN__sect)\n"
                                                "*(S.init*)\n"
                                                "}\n"
                                                ". = #;\n"
                                                ".dyn.data : {\n"
                                                "*(S.payload.data*)\n"
                                                "*(S.data*)\n"
                                                "*(S.rodata*)\n"
                                                "*(S.__DATA__sect*)\n"
                                                "*(S.__STACK__sect*)\n"
                                                "*(S.__static_data*)\n"
                                                "*(S.__HEAP__sect*)\n"
                                                "*(S.__T__*)\n"
                                                "}\n"
                                                "}\n";

struct LoadAddresses {
    std::string_view text;
    std::string_view data;
};

// simCompile overrides the family. For families 1 and 2 the data lies below the text, although the
// script places the text first; the linker lets the address move back between output sections. For
// family 1 that leaves 0x1D000000 - 0x1C000000, or 16 MiB, before the data would run into the
// text.
LoadAddresses loadAddresses(uint32_t productFamily) {
    if (PlexJit::compilerOptions.simCompile)
        return {"0x80000000", "0x70000000"};
    switch (productFamily) {
    case 1:
        return {"0x1D000000", "0x1C000000"};
    case 2:
        return {"0x1F000000", "0x1E000000"};
    case 3:
    case 4:
    case 5: // shares everything with the generation before it
        return {"0x1D000000", "0x1E000000"};
    }
    return {};
}

} // namespace

const std::string &FirstLinkerScript() {
    static const std::string script = makeFirstLinkerScript();
    return script;
}

std::string FillSecondLinkerScript(uint32_t productFamily) {
    const LoadAddresses addresses = loadAddresses(productFamily);
    std::string script(secondLinkerScript);
    // The order counts: this replaces the first #, which stands before .dyn.text, so the next
    // search finds the one before .dyn.data. Family 2 gets ". = 0x1F000000;" and then ". =
    // 0x1E000000;".
    script.replace(script.find('#'), 1, addresses.text);
    script.replace(script.find('#'), 1, addresses.data);
    return script;
}
