#include "Source/Umd/d3d12/DDI/Objects/device.h"

namespace D3D12 {

Generation *generation(VpuGeneration value) {
    static Generation hdw{"HDW", false, {}, {}, {}, {}};
    static Generation jrp{"JRP", true, {}, {}, {}, {}};
    static Generation wfn{"WFN", false, {}, {}, {}, {}};
    switch (value) {
    case VPU_HDW:
        return &hdw;
    case VPU_JRP:
        return &jrp;
    case VPU_WFN:
        return &wfn;
    }
    return nullptr;
}

} // namespace D3D12
