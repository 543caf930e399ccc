/*
 * Keeps a table from the names that compiled kernels call to host functions. Functions that take
 * pointers get wrappers with 32-bit addresses, which they widen before they call the C library;
 * scalar mathematics goes straight to the host's functions. Vector versions call the scalar
 * function for each element.
 */
#include "standins/accelerator/runtime_library.h"

#include "standins/accelerator/memory.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <map>

namespace accelerator {

namespace {

// Like memcpy, it returns the destination and needs ranges that don't overlap; move is for those
// that may.
Address copy(Address to, Address from, uint32_t size) {
    std::memcpy(pointerTo<void>(to), pointerTo<void>(from), size);
    return to;
}
Address move(Address to, Address from, uint32_t size) {
    std::memmove(pointerTo<void>(to), pointerTo<void>(from), size);
    return to;
}
Address fill(Address to, int value, uint32_t size) {
    std::memset(pointerTo<void>(to), value, size);
    return to;
}
int compare(Address first, Address second, uint32_t size) {
    return std::memcmp(pointerTo<void>(first), pointerTo<void>(second), size);
}

// The compiler joins a sine and a cosine of the same angle.
template <typename Real>
void sineAndCosine(Real angle, Address sine, Address cosine) {
    *pointerTo<Real>(sine) = std::sin(angle);
    *pointerTo<Real>(cosine) = std::cos(angle);
}

// Loops over threads work out eight results at once.
using Floats [[gnu::vector_size(32)]] = float;
// The 32 bytes of eight floats travel in one AVX register. The target attribute gives this
// function that calling convention, even if the rest is compiled without AVX.
template <float function(float)>
[[gnu::target("avx")]] Floats ofEach(Floats x) {
    for (int i = 0; i < 8; ++i)
        x[i] = function(x[i]);
    return x;
}

// Rounds straight from double to half, as a detour through float could round twice. The bits are
// returned as an integer: 1.0 gives 0x3C00.
uint16_t halfOf(double number) {
    return std::bit_cast<uint16_t>(static_cast<_Float16>(number));
}

// A given template argument picks one overload, so asAddress<OfFloat>(std::sin) means the sine
// that takes a float.
template <typename Function>
void *asAddress(Function *function) {
    return reinterpret_cast<void *>(function);
}

} // namespace

void *findRuntimeFunction(std::string_view name) {
    using OfFloat = float(float);
    using OfFloats = float(float, float);
    using OfDouble = double(double);
    using OfDoubles = double(double, double);
    // Built at the first call. The keys are literals, so the views stay valid.
    static const std::map<std::string_view, void *> functions = {
        {"memcpy", asAddress(copy)},
        {"memmove", asAddress(move)},
        {"memset", asAddress(fill)},
        {"memcmp", asAddress(compare)},
        {"sinf", asAddress<OfFloat>(std::sin)},
        {"cosf", asAddress<OfFloat>(std::cos)},
        {"sincosf", asAddress(sineAndCosine<float>)},
        {"exp2f", asAddress<OfFloat>(std::exp2)},
        {"log2f", asAddress<OfFloat>(std::log2)},
        {"sinOf8Floats", asAddress(ofEach<std::sin>)},
        {"cosOf8Floats", asAddress(ofEach<std::cos>)},
        {"exp2Of8Floats", asAddress(ofEach<std::exp2>)},
        {"log2Of8Floats", asAddress(ofEach<std::log2>)},
        {"fmodf", asAddress<OfFloats>(std::fmod)},
        {"sin", asAddress<OfDouble>(std::sin)},
        {"cos", asAddress<OfDouble>(std::cos)},
        {"sincos", asAddress(sineAndCosine<double>)},
        {"exp2", asAddress<OfDouble>(std::exp2)},
        {"log2", asAddress<OfDouble>(std::log2)},
        {"fmod", asAddress<OfDoubles>(std::fmod)},
        {"__truncdfhf2", asAddress(halfOf)},
    };
    // The name must match exactly, and null tells the caller that there is no such function.
    auto found = functions.find(name);
    return found == functions.end() ? nullptr : found->second;
}

} // namespace accelerator
