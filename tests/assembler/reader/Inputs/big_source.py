"""Writes half a million bytes and more of plain code, with everything in between that looks back at it or ahead,
and beside it the bytes that the code has to become when all labels are aligned."""

import sys

source = open(sys.argv[1], "w")
bundles = []  # a label's name, or the header and the word of an instruction alone in its bundle


def write(line):
    print(line, file=source)


def label(name):
    write(f"{name}:")
    bundles.append(name)


def add(target, first, number):
    write(f"IAU.ADD I{target}, I{first}, {number}")
    bundles.append((0xC6, 1 << 31 | number << 23 | target << 18 | first << 13))


def code(lines):
    for number in range(lines):
        if number % 9:
            add(number % 31, number % 7, number % 200)
        else:
            label(f".L{code.labels}")
        code.labels += 1


code.labels = 0
write(".code .text")
code(20000)
write("/* a comment\n over lines */ .set COUNT 3")
code(3000)
write(".unset COUNT")
label("function")
write(".macro call number\nLSU0.LDIL I1, \\number\n.endm")
code(9000)
write("call 7\n.purgem call\n.rept 2")
bundles.append((0x82, 7 << 16 | 1 << 11 | 2 << 8))
added = []
for number in range(9000):
    write(f"SAU.ADD.F32 I{number % 31}, I2, I3")
    added.append((0x3C, 1 << 29 | 3 << 23 | number % 31 << 18 | 2 << 13))
bundles += 2 * added
write(".endr\n\n\n.lalign")
code(15000)
write("IAU.ADD I1, I2, I3\n|| LSU0.LD.32 I4, I5")
write(".data .data\n.word .L18-.L9, .L23027-function")

# The layout for all units, the only one that can be padded, has a place for the size of each unit's word.
size_bits = {0xC6: 18, 0x3C: 16}
text = bytearray()
labels = {}
for bundle, following in zip(bundles, bundles[1:] + [None]):
    if isinstance(bundle, str):
        labels[bundle] = len(text)
        continue
    header, word = bundle
    padding = -(len(text) + 6) % 16
    if isinstance(following, str) and (len(text) + 4) % 16:
        text += (0xF | padding << 4 | 3 << size_bits[header]).to_bytes(3, "little")
        text += (word >> 8).to_bytes(3, "little") + bytes(padding)
    else:
        text += bytes([header]) + (word >> 8).to_bytes(3, "little")
text += bytes.fromhex("EA 4D 0A 01 40 84 01")
open(sys.argv[2], "wb").write(text)
distances = labels[".L18"] - labels[".L9"], labels[".L23027"] - labels["function"]
open(sys.argv[3], "wb").write(b"".join(distance.to_bytes(4, "little") for distance in distances))
