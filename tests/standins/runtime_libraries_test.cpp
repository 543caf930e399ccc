// Whatever the compiler makes of a shader's operations, the archives that kernels are linked with have the
// functions that it calls then.
#include "standins/accelerator/object.h"
#include "standins/codegen/codegen.h"
#include "standins/dxil/program.h"

#include <llvm/IR/LLVMContext.h>
#include <llvm/IR/Module.h>
#include <llvm/Object/ObjectFile.h>

#include <gtest/gtest.h>

#include <set>
#include <span>

namespace {

using Names = std::set<std::string>;

struct Mark {
    std::string name;
    std::vector<std::string> values;
};

std::string replaceAll(std::string text, const std::string &mark, const std::string &value) {
    for (size_t at = 0; (at = text.find(mark, at)) != std::string::npos; at += value.size())
        text.replace(at, mark.size(), value);
    return text;
}

// The text once for every way to give the marks in it their values.
std::string repeat(const std::string &text, std::span<const Mark> marks) {
    if (marks.empty())
        return text;
    const Mark &mark = marks.front();
    if (text.find(mark.name) == std::string::npos)
        return repeat(text, marks.subspan(1));
    std::string all;
    for (const std::string &value : mark.values)
        all += repeat(replaceAll(text, mark.name, value), marks.subspan(1));
    return all;
}

// Operations on a whole number, on one another's results, and joined with one another.
std::string floatingPointOperations() {
    const std::vector<std::string> functions = {"sin",  "cos",   "exp2", "log2",  "sqrt",
                                                "fabs", "floor", "ceil", "trunc", "nearbyint"};
    const Mark marks[] = {{"$type", {"half", "float", "double"}},
                          {"$flags", {"", "fast"}},
                          {"$first", functions},
                          {"$second", functions},
                          {"$operator", {"fadd", "fsub", "fmul", "fdiv", "frem"}},
                          {"$integer", {"i8", "i16", "i32", "i64"}},
                          {"$from", {"sitofp", "uitofp"}},
                          {"$to", {"fptosi", "fptoui"}}};
    std::string text;
    for (const char *pattern : {R"(
declare $type @llvm.$first.$type($type)
)",
                                R"(
define $type @"$flags $type $first $from $integer"($integer %n) {
  %x = $from $integer %n to $type
  %r = call $flags $type @llvm.$first.$type($type %x)
  ret $type %r
}
)",
                                R"(
define $integer @"$flags $type $first $to $integer"($type %x) {
  %y = call $flags $type @llvm.$first.$type($type %x)
  %r = $to $type %y to $integer
  ret $integer %r
}
)",
                                R"(
define $type @"$flags $type $first $second"($type %x) {
  %y = call $flags $type @llvm.$first.$type($type %x)
  %r = call $flags $type @llvm.$second.$type($type %y)
  ret $type %r
}
)",
                                R"(
define $type @"$flags $type $first $operator $second"($type %x) {
  %y = call $flags $type @llvm.$first.$type($type %x)
  %z = call $flags $type @llvm.$second.$type($type %x)
  %r = $operator $flags $type %y, %z
  ret $type %r
}
)",
                                R"(
define void @"many $type $first"($type* %numbers) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %loop ]
  %place = getelementptr $type, $type* %numbers, i32 %i
  %x = load $type, $type* %place
  %y = call $type @llvm.$first.$type($type %x)
  store $type %y, $type* %place
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 1024
  br i1 %more, label %loop, label %end
end:
  ret void
}
)"})
        text += repeat(pattern, marks);
    for (const auto &[type, suffix] :
         {std::pair(".half(", ".f16("), {".float(", ".f32("}, {".double(", ".f64("}})
        text = replaceAll(text, type, suffix);
    return text + R"(
define half @narrow(double %x) {
  %r = fptrunc double %x to half
  ret half %r
}
)";
}

// Copies and fills whose size isn't known, divisions, and two records compared field by field.
std::string otherOperations() {
    const Mark marks[] = {{"$operator", {"mul", "udiv", "sdiv", "urem", "srem"}}};
    std::string text = R"(
declare void @llvm.memcpy.p0i8.p0i8.i32(i8*, i8*, i32, i1)
declare void @llvm.memmove.p0i8.p0i8.i32(i8*, i8*, i32, i1)
declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)
define void @memory(i8* %to, i8* %from, i32 %size) {
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 %size, i1 false)
  call void @llvm.memmove.p0i8.p0i8.i32(i8* %to, i8* %from, i32 %size, i1 false)
  call void @llvm.memset.p0i8.i32(i8* %to, i8 0, i32 %size, i1 false)
  ret void
}
)" + repeat(R"(
define i64 @$operator(i64 %a, i64 %b) {
  %r = $operator i64 %a, %b
  ret i64 %r
}
)",
            marks);

    constexpr int fields = 40;
    std::string types = "i32", ends = "[ true, %block40 ]";
    for (int i = 1; i < fields; ++i)
        types += ", i32";
    text += "%Record = type { " + types +
            " }\n"
            "define i1 @equal(%Record* dereferenceable(160) %a, %Record* dereferenceable(160) %b) {\n"
            "br label %block0\n";
    for (int i = 0; i < fields; ++i) {
        const Mark number[] = {{"$i", {std::to_string(i)}}, {"$next", {std::to_string(i + 1)}}};
        text += repeat(R"(
block$i:
  %pa$i = getelementptr inbounds %Record, %Record* %a, i32 0, i32 $i
  %pb$i = getelementptr inbounds %Record, %Record* %b, i32 0, i32 $i
  %a$i = load i32, i32* %pa$i
  %b$i = load i32, i32* %pb$i
  %c$i = icmp eq i32 %a$i, %b$i
  br i1 %c$i, label %block$next, label %end
)",
                       number);
        ends += repeat(", [ false, %block$i ]", number);
    }
    return text + "block40:\nbr label %end\nend:\n%r = phi i1 " + ends + "\nret i1 %r\n}\n";
}

Names undefinedIn(const std::string &object) {
    Names names;
    const auto file = llvm::cantFail(llvm::object::ObjectFile::createObjectFile({object, "object"}));
    for (const llvm::object::SymbolRef &symbol : file->symbols())
        if (llvm::cantFail(symbol.getFlags()) & llvm::object::SymbolRef::SF_Undefined)
            names.insert(llvm::cantFail(symbol.getName()).str());
    names.erase("");
    return names;
}

TEST(RuntimeLibraries, HaveWhatTheCompilerCalls) {
    const std::string text =
        "target datalayout = \"e-m:e-p:32:32-f64:64-i64:64-v128:64-v64:64-v32:32-v16:16-n8:16:32-S64\"\n" +
        floatingPointOperations() + otherOperations();
    llvm::LLVMContext context;
    const std::string object = codegen::compileToObject(*dxil::parseShader(text, "operations", context));
    const Names called = undefinedIn(object);
    // The compiler's own ideas are among them.
    for (const char *name : {"sincosf", "exp2Of8Floats", "memcmp"})
        EXPECT_TRUE(called.contains(name)) << name;
    accelerator::Memory memory;
    EXPECT_NO_THROW(accelerator::loadObject(memory, object));
}

} // namespace
