/* What the compiler calls for sine, cosine, exp2 and log2 of a double, for a remainder, and to make a half of
 * a double. All but the last are the processor's own functions of 80 bits, rounded once. Those of angles are
 * good for arguments up to 2^63. */
typedef long double real;

static real sine(real x) {
    __asm__("fsin" : "+t"(x));
    return x;
}

static real cosine(real x) {
    __asm__("fcos" : "+t"(x));
    return x;
}

static real scale(real x, real exponent) {
    __asm__("fscale" : "+t"(x) : "u"(exponent));
    return x;
}

static real power(real x) {
    real whole = x, part;
    /* Beyond every result, and infinity minus infinity isn't a number. */
    if (x > 20000)
        x = whole = 20000;
    if (x < -20000)
        x = whole = -20000;
    __asm__("frndint" : "+t"(whole));
    part = x - whole;
    __asm__("f2xm1" : "+t"(part));
    return scale(part + 1, whole);
}

static real logarithm(real x) {
    real one = 1;
    __asm__("fyl2x" : "+t"(x) : "u"(one) : "st(1)");
    return x;
}

static real remainder_(real x, real y) {
    unsigned short status;
    do
        __asm__("fprem\n\tfnstsw %1" : "+t"(x), "=a"(status) : "u"(y));
    while (status & 0x400);
    return x;
}

float fmodf(float x, float y) {
    return remainder_(x, y);
}

double sin(double x) {
    return sine(x);
}
double cos(double x) {
    return cosine(x);
}
double exp2(double x) {
    return power(x);
}
double log2(double x) {
    return logarithm(x);
}
double fmod(double x, double y) {
    return remainder_(x, y);
}

/* Both of one argument, where a shader asks for both. */
void sincos(double x, double *s, double *c) {
    *s = sine(x);
    *c = cosine(x);
}

/* By way of a float, whose last bit says whether anything was cut off: what is no tie doesn't become one. The
 * result is the half's bits. */
unsigned short __truncdfhf2(double x) {
    union {
        float value;
        unsigned bits;
    } narrow = {(float)x};
    union {
        __fp16 value;
        unsigned short bits;
    } half;
    if (narrow.value != x && x == x) {
        narrow.bits -= __builtin_fabsf(narrow.value) > __builtin_fabs(x);
        narrow.bits |= 1;
    }
    half.value = narrow.value;
    return half.bits;
}
