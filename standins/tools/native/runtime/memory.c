/* What the code generator calls to copy, to fill and to compare memory. Pointers have 32 bits, registers 64. */
typedef __SIZE_TYPE__ size_t;
typedef unsigned long long word;

static word address(const void *pointer) {
    /* Through 32 bits first, so that the upper half is zero: a direct cast could extend the sign
       of 0x80000000. */
    return (unsigned)pointer;
}

void *memcpy(void *to, const void *from, size_t size) {
    word d = address(to), s = address(from), n = size;
    __asm__ volatile("rep movsb" : "+D"(d), "+S"(s), "+c"(n) : : "memory");
    return to;
}

void *memmove(void *to, const void *from, size_t size) {
    word d = address(to), s = address(from), n = size;
    /* Unsigned, so a target below the source wraps to a huge distance and is copied forwards. With
       s = 100, d = 104 and n = 8 the distance 4 is less than 8, and the copy runs backwards from
       the last byte. Size 0 always leaves here. */
    if (d - s >= n)
        return memcpy(to, from, size);
    d += n - 1;
    s += n - 1;
    /* The direction flag must be clear again afterwards: the calling convention and the other
       copies rely on it. */
    __asm__ volatile("std\n\trep movsb\n\tcld" : "+D"(d), "+S"(s), "+c"(n) : : "memory");
    return to;
}

void *memset(void *to, int value, size_t size) {
    word d = address(to), n = size;
    __asm__ volatile("rep stosb" : "+D"(d), "+c"(n) : "a"(value) : "memory");
    return to;
}

int memcmp(const void *first, const void *second, size_t size) {
    const unsigned char *a = first, *b = second;
    for (; size > 0; --size, ++a, ++b)
        if (*a != *b)
            return *a - *b;
    return 0;
}
