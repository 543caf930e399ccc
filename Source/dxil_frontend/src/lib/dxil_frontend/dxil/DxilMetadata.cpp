/*
 * Turns the named metadata of a DXIL module into plain records. Tuple wraps one metadata node and
 * reads its operands by position; the read functions know which position belongs to which field,
 * and readList applies one of them to the entries of a list. Texts, values and nested tuples may
 * be missing and then come back empty, while a missing number throws. An absent tuple acts as an
 * empty list, so nested lists can be followed without a test at each level.
 */
#include "dxil_frontend/dxil/DxilMetadata.h"

#include "dxil_frontend/passes/LoweringReport.h"

#include <llvm/ADT/StringExtras.h>
#include <llvm/IR/Constants.h>
#include <llvm/IR/Metadata.h>
#include <llvm/Support/raw_ostream.h>

namespace {

// The operands of one tuple, by position.
class Tuple {
public:
    explicit Tuple(const llvm::MDNode *node) : node_(node) {}

    explicit operator bool() const { return node_ != nullptr; }
    unsigned size() const { return node_ ? node_->getNumOperands() : 0; }
    // A node can hold null operands, so a position within the size may still be empty.
    bool has(unsigned index) const { return index < size() && node_->getOperand(index); }

    uint64_t number(unsigned index) const {
        // Takes the lowest 64 bits without extending the sign: an i32 of -1 gives 0xFFFFFFFF,
        // which becomes -1 again in an int32_t field. Narrower fields keep the low bits only.
        return constant<llvm::ConstantInt>(index).getValue().getRawData()[0];
    }
    float real(unsigned index) const {
        // convertToFloat expects single precision, so constants of other widths are converted
        // first; a double is rounded to the nearest float.
        llvm::APFloat value = constant<llvm::ConstantFP>(index).getValueAPF();
        bool losesInfo;
        value.convert(llvm::APFloat::IEEEsingle(), llvm::APFloat::rmNearestTiesToEven, &losesInfo);
        return value.convertToFloat();
    }
    llvm::StringRef text(unsigned index) const {
        if (!has(index))
            return {};
        if (const auto *text = llvm::dyn_cast<llvm::MDString>(node_->getOperand(index)))
            return text->getString();
        fail(index, "a text");
    }
    llvm::Value *value(unsigned index) const {
        if (!has(index))
            return nullptr;
        if (const auto *value = llvm::dyn_cast<llvm::ValueAsMetadata>(node_->getOperand(index)))
            return value->getValue();
        fail(index, "a value");
    }
    Tuple tuple(unsigned index) const {
        if (!has(index))
            return Tuple(nullptr);
        if (const auto *node = llvm::dyn_cast<llvm::MDNode>(node_->getOperand(index)))
            return Tuple(node);
        fail(index, "a list");
    }

private:
    // Unlike in text, value and tuple, a missing operand fails here. It is tested first because
    // dyn_extract needs metadata that isn't null.
    template <typename Constant>
    const Constant &constant(unsigned index) const {
        if (has(index))
            if (auto *found = llvm::mdconst::dyn_extract<Constant>(node_->getOperand(index)))
                return *found;
        fail(index, "a number");
    }
    // Shows the whole tuple, since it has a number only in the shader's text.
    [[noreturn]] void fail(unsigned index, const char *expected) const {
        // For !{!"cs", i32 6, null} and index 2 the message is: operand 2 should be a number in
        // !{!"cs", i32 6, null}. The node is read here, so number and real may be called only on a
        // tuple that exists.
        std::string message;
        llvm::raw_string_ostream stream(message);
        stream << "operand " << index << " should be " << expected << " in !{";
        llvm::ListSeparator comma;
        for (const llvm::Metadata *operand : node_->operands()) {
            stream << comma;
            if (!operand)
                stream << "null";
            else if (llvm::isa<llvm::MDNode>(operand))
                stream << "!{...}";
            else
                operand->printAsOperand(stream);
        }
        throw LoweringError(stream.str() + "}");
    }

    const llvm::MDNode *node_;
};

// Named metadata that is missing or has no operands gives an absent tuple, at which the callers
// leave their record alone.
Tuple firstOperand(const llvm::Module &module, llvm::StringRef name) {
    const llvm::NamedMDNode *named = module.getNamedMetadata(name);
    return Tuple(named && named->getNumOperands() > 0 ? named->getOperand(0) : nullptr);
}

template <typename Record, typename Read>
std::vector<Record> readList(const Tuple &list, Read read) {
    // Sized up front so that records keep the list's positions: the entries a, null, b give three
    // records, the middle one with its defaults.
    std::vector<Record> records(list.size());
    for (unsigned i = 0; i < list.size(); ++i)
        if (Tuple tuple = list.tuple(i))
            read(tuple, records[i]);
    return records;
}

void readSignatureElement(const Tuple &tuple, SignatureElement &element) {
    element.id = tuple.number(0);
    element.name = tuple.text(1);
    element.componentType = tuple.number(2);
    element.semanticKind = tuple.number(3);
    const Tuple indices = tuple.tuple(4);
    for (unsigned i = 0; i < indices.size(); ++i)
        element.semanticIndices.push_back(indices.number(i));
    element.interpolationMode = tuple.number(5);
    element.rows = tuple.number(6);
    element.columns = tuple.number(7);
    element.startRow = tuple.number(8);
    element.startColumn = tuple.number(9);
    // Only the first tag and its value are kept. A list with a tag but no value throws.
    if (const Tuple extended = tuple.tuple(10); extended.size() > 0) {
        element.extendedTag = extended.number(0);
        element.extendedValue = extended.number(1);
    }
}

// The first six positions are common to the four kinds of resource. The tag list comes after the
// kind's own fields, so its position is passed in.
void readResource(const Tuple &tuple, ShaderResource &resource, unsigned tagList) {
    resource.id = tuple.number(0);
    resource.variable = tuple.value(1);
    resource.name = tuple.text(2);
    resource.space = tuple.number(3);
    resource.lowerBound = tuple.number(4);
    resource.rangeSize = tuple.number(5);
    const Tuple tags = tuple.tuple(tagList);
    // Tags and values alternate; a last tag without a value is ignored.
    for (unsigned i = 0; i + 1 < tags.size(); i += 2) {
        const int32_t tag = tags.number(i);
        // Other tags are skipped before their value is read, so that value may be of any kind. Of
        // an element type only the low byte is kept: 0x105 becomes 5.
        if (tag == ShaderResource::elementType)
            resource.tags.emplace_back(tag, tags.number(i + 1) & 0xFF);
        else if (tag == ShaderResource::structureStride)
            resource.tags.emplace_back(tag, tags.number(i + 1));
    }
}

void readShaderResourceView(const Tuple &tuple, ShaderResource &resource) {
    readResource(tuple, resource, 8);
    resource.shape = tuple.number(6);
    resource.sampleCount = tuple.number(7);
}

void readUnorderedAccessView(const Tuple &tuple, ShaderResource &resource) {
    readResource(tuple, resource, 10);
    resource.shape = tuple.number(6);
    resource.globallyCoherent = tuple.number(7) != 0;
    resource.hasCounter = tuple.number(8) != 0;
    resource.rasterizerOrdered = tuple.number(9) != 0;
}

void readConstantBuffer(const Tuple &tuple, ShaderResource &resource) {
    readResource(tuple, resource, 7);
    resource.bufferSize = tuple.number(6);
}

void readSampler(const Tuple &tuple, ShaderResource &resource) {
    readResource(tuple, resource, 7);
    resource.samplerKind = tuple.number(6);
}

std::vector<EntryProperty> readProperties(const Tuple &list) {
    std::vector<EntryProperty> properties;
    for (unsigned i = 0; i + 1 < list.size(); i += 2) {
        EntryProperty property;
        property.tag = list.number(i);
        // Copies count numbers, starting at position first, to the front of values, which has room
        // for five. Without a list the values stay zero; a list that is too short throws.
        auto readValues = [&](unsigned first, unsigned count) {
            if (const Tuple values = list.tuple(i + 1))
                for (unsigned j = 0; j < count; ++j)
                    property.values[j] = values.number(first + j);
        };
        switch (property.tag) {
        case EntryProperty::shaderFlags:
            property.values[0] = list.number(i + 1);
            break;
        case EntryProperty::geometryState:
            readValues(0, 5);
            break;
        case EntryProperty::domainState:
            readValues(0, 2);
            break;
        case EntryProperty::hullState:
            // The function is at position 0, so the numbers at 1 to 5 go to values 0 to 4, and the
            // factor follows at 6.
            readValues(1, 5);
            if (const Tuple values = list.tuple(i + 1)) {
                property.patchConstantFunction = values.value(0);
                property.maxTessellationFactor = values.real(6);
            }
            break;
        case EntryProperty::groupSize:
            readValues(0, 3);
            break;
        default:
            // Continues the loop, not the switch: properties with other tags are left out, and
            // their values aren't looked at.
            continue;
        }
        properties.push_back(property);
    }
    return properties;
}

void readEntryPoint(const Tuple &tuple, EntryPointRecord &entry) {
    // An entry may lack a function, and the field then stays null; a value of another kind is
    // refused.
    if (llvm::Value *function = tuple.value(0)) {
        entry.function = llvm::dyn_cast<llvm::Function>(function);
        if (!entry.function)
            throw LoweringError("The shader's entry point isn't a function");
    }
    entry.name = tuple.text(1);
    const Tuple signatures = tuple.tuple(2);
    entry.inputSignature = readList<SignatureElement>(signatures.tuple(0), readSignatureElement);
    entry.outputSignature = readList<SignatureElement>(signatures.tuple(1), readSignatureElement);
    entry.patchConstantSignature = readList<SignatureElement>(signatures.tuple(2), readSignatureElement);
    const Tuple resources = tuple.tuple(3);
    entry.shaderResourceViews = readList<ShaderResource>(resources.tuple(0), readShaderResourceView);
    entry.unorderedAccessViews = readList<ShaderResource>(resources.tuple(1), readUnorderedAccessView);
    entry.constantBuffers = readList<ShaderResource>(resources.tuple(2), readConstantBuffer);
    entry.samplers = readList<ShaderResource>(resources.tuple(3), readSampler);
    entry.properties = readProperties(tuple.tuple(4));
}

} // namespace

void ReadShaderModel(const llvm::Module &module, ShaderModel &model) {
    if (const Tuple tuple = firstOperand(module, "dx.shaderModel"))
        model = {tuple.text(0), static_cast<uint32_t>(tuple.number(1)),
                 static_cast<uint32_t>(tuple.number(2))};
}

void ReadDxilVersion(const llvm::Module &module, DxilVersion &version) {
    if (const Tuple tuple = firstOperand(module, "dx.version"))
        version = {static_cast<uint32_t>(tuple.number(0)), static_cast<uint32_t>(tuple.number(1))};
}

void ReadEntryPoints(const llvm::Module &module, std::vector<EntryPointRecord> &entries) {
    const llvm::NamedMDNode *named = module.getNamedMetadata("dx.entryPoints");
    if (!named)
        return;
    // Replaces whatever the vector held. If an entry throws, those after it stay at their
    // defaults.
    entries.assign(named->getNumOperands(), {});
    for (unsigned i = 0; i < entries.size(); ++i)
        readEntryPoint(Tuple(named->getOperand(i)), entries[i]);
}
