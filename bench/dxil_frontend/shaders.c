// What shaping_bench runs. With BY_HAND the shader without barriers becomes a kernel whose loops over groups
// and threads are written here: a shaped kernel has to keep up with them.

typedef unsigned uint;
// The same number stands in shaping.cpp, where it sizes the buffers and is given to the shaped
// kernels.
enum { groupSize = 64 };

// The benchmark puts the buffers' addresses in.
extern float *const numbers;
extern uint *const words;
extern float *const results;

// A polynomial by Horner's rule with the coefficients 0 to 15. For x = 1 it is their sum, 120.
static void shade(uint index) {
    float x = numbers[index], sum = 0;
    for (uint power = 0; power < 16; ++power)
        sum = sum * x + (float)power;
    results[index] = sum;
}

#ifdef BY_HAND

// The layout is fixed by the order of the fields: groups at byte 4, heap at 16, group at 24,
// complete at 36. The empty root takes no space.
struct __attribute__((packed)) Payload {
    uint cores, groups[3];
    unsigned long long heap;
    uint root[0], group[3], complete;
};
extern struct Payload payload __asm__("__PAYLOAD_DATA");
struct Payload payload = {1};

void shadeAll(void) __asm__("main");
void shadeAll(void) {
    const uint cores = payload.cores, width = payload.groups[0], plane = width * payload.groups[1];
    const uint end = plane * payload.groups[2];
    uint *group = payload.group;
    // Groups are numbered along x, then y, then z, and a core takes each cores-th one from its own
    // start. With groups of 4 by 2 and two cores, a core that starts at 1 goes on to 3, 5 and 7,
    // and 5 becomes x = 1, y = 1.
    for (uint index = group[0] + width * group[1] + plane * group[2]; index < end;) {
        for (uint thread = 0; thread < groupSize; ++thread)
            shade(group[0] * groupSize + thread);
        index += cores;
        group[0] = index % plane % width;
        group[1] = index % plane / width;
        group[2] = index / plane;
    }
    payload.complete = 1;
}

#else

uint threadIdInGroup(uint, uint) __asm__("dx.op.threadIdInGroup.i32") __attribute__((const));
uint groupId(uint, uint) __asm__("dx.op.groupId.i32") __attribute__((const));
// The attributes keep the optimiser from copying a barrier or making it depend on a new condition,
// so the threads of a group still meet at the same one.
void waitForGroup(uint, uint) __asm__("dx.op.barrier") __attribute__((convergent, noduplicate));

#ifdef REDUCE
extern __attribute__((address_space(3))) uint shared[groupSize];

void reduce(void) __asm__("main");
void reduce(void) {
    const uint thread = threadIdInGroup(95, 0), group = groupId(94, 0);
    shared[thread] = words[group * groupSize + thread];
    for (uint half = groupSize / 2; half > 0; half /= 2) {
        // The partner's sum from the round before has to be written before it is read below.
        waitForGroup(80, 9);
        if (thread < half)
            shared[thread] += shared[thread + half];
    }
    waitForGroup(80, 9);
    // The sum replaces the group's first input, so another run starts from changed words.
    if (thread == 0)
        words[group * groupSize] = shared[0];
}
#else
void shadeOne(void) __asm__("main");
void shadeOne(void) {
    shade(groupId(94, 0) * groupSize + threadIdInGroup(95, 0));
}
#endif

#endif
