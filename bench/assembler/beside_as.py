#!/usr/bin/env python3
"""Assembles sources of growing size with orvaAsm and with the system's own assembler, one after the other on one
core, and prints lines a second and memory for each line. Both get the same number of instruction lines.

    beside_as.py <folder of orvaAsm>
"""
import os
import subprocess
import sys
import tempfile

VEXLA = ["LSU0.LD.32 I{a}, I{b}", "IAU.ADD I{a}, I{b}, {c}", "SAU.ADD.F32 I{a}, I{b}, I{c}",
         "VAU.ADD.I16 V{a}, V{b}, V{c}", "CMU.CMII.I32 I{a}, I{b}", "LSU1.ST.32 I{a}, I{b}",
         "IAU.SUB I{a}, I{b}, I{c}", "LSU0.LDIL I{a}, {c}"]
X86 = ["movl (%r{b}), %r{a}d", "addl ${c}, %r{a}d", "addss %xmm{b}, %xmm{a}", "paddw %xmm{b}, %xmm{a}",
       "cmpl %r{b}d, %r{a}d", "movl %r{a}d, (%r{b})", "subl %r{b}d, %r{a}d", "movl ${c}, %r{a}d"]


def instructions(templates, count, registers):
    low, span = registers
    for index in range(count):
        yield templates[index % 8].format(a=low + index % span, b=low + index // 3 % span, c=index % 31) + "\n"


def plain(templates, registers, count):
    yield ".code .text\n" if templates is VEXLA else ".text\n"
    yield from instructions(templates, count, registers)


def with_symbols(templates, registers, count):
    for index, line in enumerate(plain(templates, registers, count)):
        if index % 10 == 1:
            yield f"symbol{index}:\n"
        yield line


def with_sections(templates, registers, count):
    for index, line in enumerate(instructions(templates, count, registers)):
        if index % 10 == 0:
            yield f'.section .text.{index}, "ax", @progbits\n'
        yield line


def measure(command):
    """Seconds of processor time and peak kilobytes."""
    process = subprocess.Popen(command, preexec_fn=lambda: os.sched_setaffinity(0, {0}))
    _, status, usage = os.wait4(process.pid, 0)
    if status != 0:
        sys.exit(f"{command[0]} failed")
    return usage.ru_utime + usage.ru_stime, usage.ru_maxrss


def best(command, runs=3):
    results = [measure(command) for _ in range(runs)]
    return min(seconds for seconds, _ in results), min(memory for _, memory in results)


def main():
    tool = os.path.join(sys.argv[1], "orvaAsm")
    cases = [("instructions", plain, 10_000), ("instructions", plain, 100_000), ("instructions", plain, 1_000_000),
             ("100,000 symbols", with_symbols, 1_000_000), ("6,000 sections", with_sections, 60_000),
             ("60,000 sections", with_sections, 600_000)]
    print(f"{'source':<18}{'lines':>10}{'orvaAsm':>12}{'as':>12}{'times':>8}{'B/line':>9}{'as':>7}")
    with tempfile.TemporaryDirectory() as folder:
        path = {name: os.path.join(folder, name) for name in ("a.s", "b.s", "a.o", "b.o")}
        for name, source, count in cases:
            with open(path["a.s"], "w") as file:
                file.writelines(source(VEXLA, (0, 31), count))
            with open(path["b.s"], "w") as file:
                file.writelines(source(X86, (8, 7), count))
            ours = best([tool, "--cv", "6540xx", "-a", path["a.s"], "-o", path["a.o"]])
            theirs = best(["as", "--64", path["b.s"], "-o", path["b.o"]])
            speed = [count / seconds for seconds, _ in (ours, theirs)]
            memory = [kilobytes * 1024 / count for _, kilobytes in (ours, theirs)]
            print(f"{name:<18}{count:>10,}{speed[0]:>10,.0f}/s{speed[1]:>10,.0f}/s{speed[0] / speed[1]:>8.1f}"
                  f"{memory[0]:>9.0f}{memory[1]:>7.0f}", flush=True)


main()
