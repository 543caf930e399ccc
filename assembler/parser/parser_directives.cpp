/*
 * Turns the text of a directive, leading dot included, into the Directive value that the parser
 * acts on. The work is a lookup in a table fixed at compile time, so no state is shared and no
 * call has to come first. Several spellings may lead to one value, as ".int", ".long" and ".word"
 * do, and code behind the lookup can't tell which of them was written.
 */
#include "assembler/parser/parser_directives.h"

#include "assembler/text/name_table.h"

namespace {

// The 54 is the number of rows and has to change together with them. A new spelling of an old
// directive needs only a row here, a new directive also a value in the enum.
constexpr NameTable<Directive, 54> directiveTable({
    {".abort", Directive::Abort},
    {".ascii", Directive::Ascii},
    {".asciiz", Directive::AsciiZ},
    {".align", Directive::Align},
    {".alias", Directive::Alias},
    {".lalign", Directive::Lalign},
    {".code", Directive::Code},
    {".csr", Directive::CodeSizeReset},
    {".data", Directive::Data},
    {".debug", Directive::Debug},
    {".err", Directive::Error},
    {".fill", Directive::Fill},
    {".file", Directive::File},
    {".incbin", Directive::Incbin},
    {".int", Directive::Word},
    {".linkonce", Directive::Linkonce},
    {".list", Directive::List},
    {".loc", Directive::Loc},
    {".long", Directive::Word},
    {".nowarn", Directive::NoWarn},
    {".nowarnend", Directive::NoWarnEnd},
    {".nolist", Directive::NoList},
    {".print", Directive::Print},
    {".section", Directive::Section},
    {".short", Directive::Short},
    {".single", Directive::Float32},
    {".size", Directive::Size},
    {".string", Directive::AsciiZ},
    {".float", Directive::Float32},
    {".float32", Directive::Float32},
    {".float16", Directive::Float16},
    {".hword", Directive::Short},
    {".type", Directive::Type},
    {".version", Directive::Version},
    {".weak", Directive::Weak},
    {".word", Directive::Word},
    {".128", Directive::Block128},
    {".64", Directive::Block64},
    {".endb", Directive::EndBlock},
    {".global", Directive::Global},
    {".globl", Directive::Global},
    {".local", Directive::Local},
    {".label", Directive::Label},
    {".salign", Directive::Salign},
    {".ESC_DBRK", Directive::Break},
    {".byte", Directive::Byte},
    {".longlong", Directive::LongLong},
    {".noload", Directive::NoBits},
    {".bss", Directive::NoBits},
    {".cfi_startproc", Directive::CfiStartproc},
    {".cfi_endproc", Directive::CfiEndproc},
    {".cfi_def_cfa_offset", Directive::CfiDefCfaOffset},
    {".cfi_offset", Directive::CfiOffset},
    {".cfi_sections", Directive::CfiSections},
});

} // namespace

// The table answers with a pointer to the row, null if there is none; the value is copied out, so
// no caller holds on to the table.
std::optional<Directive> findParserDirective(std::string_view word) {
    const auto *found = directiveTable.find(word);
    return found ? std::optional(found->value) : std::nullopt;
}
