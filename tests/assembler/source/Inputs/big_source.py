"""Half a million bytes and more of plain code, with everything in between that looks back at it or ahead."""


def code(lines):
    for number in range(lines):
        print(f"IAU.ADD I{number % 31}, I{number % 7}, {number % 200}" if number % 9 else f".L{code.labels}:")
        code.labels += 1


code.labels = 0
print(".code .text")
code(20000)
print("/* a comment\n over lines */ .set COUNT 3")
code(3000)
print(".unset COUNT\nfunction:\n.macro call number\nLSU0.LDIL I1, \\number\n.endm")
code(9000)
print("call 7\n.purgem call\n.rept 2")
for number in range(9000):
    print(f"SAU.ADD.F32 I{number % 31}, I2, I3")
print(".endr\n\n\n.lalign")
code(15000)
print("IAU.ADD I1, I2, I3\n|| LSU0.LD.32 I4, I5")
print(".data .data\n.word function, .L18-.L9, .L23009")
