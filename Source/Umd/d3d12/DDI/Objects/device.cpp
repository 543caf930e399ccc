#include "Source/Umd/d3d12/DDI/Objects/device.h"

namespace D3D12 {
namespace {

// Never destroyed: a host may still unregister its memory while its own statics go.
union Lasting {
    Generation generation;

    Lasting(const char *name, bool makesPlans) : generation{name, makesPlans, {}, {}, {}, {}} {}
    ~Lasting() {}
};

} // namespace

Generation *generation(VpuGeneration value) {
    static Lasting hdw("HDW", false), jrp("JRP", true), wfn("WFN", false);
    switch (value) {
    case VPU_HDW:
        return &hdw.generation;
    case VPU_JRP:
        return &jrp.generation;
    case VPU_WFN:
    case VPU_QMX:
        return &wfn.generation;
    }
    return nullptr;
}

} // namespace D3D12
