#include "old_bitcode.h"

#include <llvm/Bitcode/LLVMBitCodes.h>
#include <llvm/Bitstream/BitstreamWriter.h>

using namespace llvm;

namespace {

using Record = SmallVector<uint64_t, 16>;

class Writer {
public:
    std::string write(StringRef dataLayout) {
        for (unsigned byte : {0x42, 0x43, 0xC0, 0xDE})
            stream_.Emit(byte, 8);
        stream_.EnterSubblock(bitc::MODULE_BLOCK_ID, 3);
        emit(bitc::MODULE_CODE_VERSION, {1}); // operands count back from the instruction
        writeTypes();
        emit(bitc::MODULE_CODE_TRIPLE, text("dxil-ms-dx"));
        emit(bitc::MODULE_CODE_DATALAYOUT, text(dataLayout));
        // Type, calling convention, is a declaration, linkage, and eleven that don't matter.
        emit(bitc::MODULE_CODE_FUNCTION, {functionType, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
        emit(bitc::MODULE_CODE_FUNCTION, {operationType, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
        writeConstants();
        writeMetadata();
        writeNames();
        writeBody();
        stream_.ExitBlock();
        return std::string(buffer_.data(), buffer_.size());
    }

private:
    enum Types : uint64_t { voidType, intType, functionType, operationType, pointerType };
    // Functions are numbered first, then constants, then instructions.
    enum Values : uint64_t { entry, threadId, four, one, six, zero, threadIdOpcode, firstInstruction };

    void emit(unsigned code, Record values) { stream_.EmitRecord(code, values); }
    static Record text(StringRef text) { return Record(text.begin(), text.end()); }

    void writeTypes() {
        stream_.EnterSubblock(bitc::TYPE_BLOCK_ID_NEW, 3);
        emit(bitc::TYPE_CODE_NUMENTRY, {5});
        emit(bitc::TYPE_CODE_VOID, {});
        emit(bitc::TYPE_CODE_INTEGER, {32});
        emit(bitc::TYPE_CODE_FUNCTION, {0, voidType});
        emit(bitc::TYPE_CODE_FUNCTION, {0, intType, intType, intType});
        emit(bitc::TYPE_CODE_POINTER, {functionType, 0});
        stream_.ExitBlock();
    }

    void writeConstants() {
        stream_.EnterSubblock(bitc::CONSTANTS_BLOCK_ID, 3);
        emit(bitc::CST_CODE_SETTYPE, {intType});
        for (uint64_t value : {4, 1, 6, 0, 93})
            emit(bitc::CST_CODE_INTEGER, {value << 1});
        stream_.ExitBlock();
    }

    // Each record has the next number; a node names its operands by their numbers plus 1.
    uint64_t number(uint64_t value) {
        emit(bitc::METADATA_VALUE, {intType, value});
        return ++metadataCount_;
    }
    uint64_t string(StringRef value) {
        emit(bitc::METADATA_STRING_OLD, text(value));
        return ++metadataCount_;
    }
    uint64_t node(Record operands) {
        emit(bitc::METADATA_NODE, std::move(operands));
        return ++metadataCount_;
    }
    void name(StringRef name, uint64_t node) {
        emit(bitc::METADATA_NAME, text(name));
        emit(bitc::METADATA_NAMED_NODE, {node - 1});
    }

    void writeMetadata() {
        stream_.EnterSubblock(bitc::METADATA_BLOCK_ID, 3);
        emit(bitc::METADATA_VALUE, {pointerType, entry});
        const uint64_t function = ++metadataCount_;
        const uint64_t entryName = string("main"), kind = string("cs");
        const uint64_t four_ = number(four), one_ = number(one), six_ = number(six), zero_ = number(zero);
        const uint64_t size = node({one_, one_, one_});
        const uint64_t properties = node({four_, size});
        name("dx.version", node({one_, zero_}));
        name("dx.shaderModel", node({kind, six_, zero_}));
        name("dx.entryPoints", node({function, entryName, 0, 0, properties}));
        stream_.ExitBlock();
    }

    void writeNames() {
        stream_.EnterSubblock(bitc::VALUE_SYMTAB_BLOCK_ID, 3);
        const auto add = [&](uint64_t value, StringRef name) {
            Record record = {value};
            record.append(name.begin(), name.end());
            emit(bitc::VST_CODE_ENTRY, record);
        };
        add(entry, "main");
        add(threadId, "dx.op.threadId.i32");
        stream_.ExitBlock();
    }

    void writeBody() {
        stream_.EnterSubblock(bitc::FUNCTION_BLOCK_ID, 3);
        emit(bitc::FUNC_CODE_DECLAREBLOCKS, {1});
        const auto back = [](uint64_t value) { return firstInstruction - value; };
        emit(bitc::FUNC_CODE_INST_CALL, {0, 1 << bitc::CALL_EXPLICIT_TYPE, operationType, back(threadId),
                                         back(threadIdOpcode), back(zero)});
        emit(bitc::FUNC_CODE_INST_RET, {});
        stream_.ExitBlock();
    }

    SmallVector<char, 0> buffer_;
    BitstreamWriter stream_{buffer_};
    uint64_t metadataCount_ = 0;
};

} // namespace

std::string writeOldBitcode(const std::string &dataLayout) {
    return Writer().write(dataLayout);
}
