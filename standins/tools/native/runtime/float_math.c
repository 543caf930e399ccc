/* exp2, log2, sine and cosine of a float, and of eight at once for loops over threads. They have no branch,
 * so that the eight are worked out side by side. In double the largest relative error is about 2^-51, so that
 * nearly every result is the nearest float. */
typedef unsigned long long word;

/* Added to a number and taken away again it leaves a whole one, whose last bits are the sum's last bits. */
static const double rounding = 0x1.8p52;

static word bitsOf(double number) {
    union {
        double number;
        word bits;
    } value = {number};
    return value.bits;
}

static double numberOf(word bits) {
    union {
        word bits;
        double number;
    } value = {bits};
    return value.number;
}

/* The first coefficient is that of the highest power. */
static inline double polynomial(const double *coefficients, int count, double x) {
    double sum = coefficients[0];
    for (int i = 1; i < count; ++i)
        sum = sum * x + coefficients[i];
    return sum;
}
#define POLYNOMIAL(x, ...) polynomial((const double[]){__VA_ARGS__}, sizeof((double[]){__VA_ARGS__}) / 8, x)

/* 2 to the part behind the point, and the whole part added to the exponent. */
static inline float powerOfTwo(float x) {
    /* Beyond every result, and no comparison holds for what isn't a number. */
    const double limited = x > 130 ? 130 : x < -160 ? -160 : x;
    const double whole = limited + rounding;
    const double power = POLYNOMIAL(limited - (whole - rounding), 7.111684942906863e-09,
                                    1.0210505450558475e-07, 1.3215236067933436e-06, 1.5252647753191909e-05,
                                    0.00015403530799956822, 0.001333355824647073, 0.00961812910738136,
                                    0.05550410866434665, 0.24022650695910472, 0.6931471805599516, 1);
    return numberOf(bitsOf(power) + (bitsOf(whole) << 52));
}

/* The exponent, and the logarithm of a number between the roots of 1/2 and 2, which is a series in
 * (x - 1) / (x + 1). */
static inline float logarithm(float x) {
    const word one = bitsOf(1), root = bitsOf(0.70710678118654752);
    const word exponent = (bitsOf(x) - root + one) >> 52;
    const double number = numberOf(bitsOf(x) - (exponent << 52) + one);
    const double ratio = (number - 1) / (number + 1);
    const double series =
        POLYNOMIAL(ratio * ratio, 0.24265107973978506, 0.2614695588688984, 0.3206154596012439,
                   0.41219841836129145, 0.5770780171076846, 0.9617966939248336, 2.8853900817779268);
    const float result = ratio * series + (numberOf(bitsOf(0x1p52) | exponent) - (0x1p52 + 1023));
    const float ofOthers = x == 0 ? -__builtin_inff() : x < 0 ? __builtin_nanf("") : x;
    return x > 0 && x < __builtin_inff() ? result : ofOthers;
}

/* 1 / pi as a sum of two. What it leaves out for large numbers would give whole multiples of 2. */
static const struct {
    double from, first, second;
} inversePi[] = {
    {0, 0x1.45f306dc9c883p-2, -0x1.6b01ec5417056p-56},
    {0x1p48, 0x1.6e4e441529fc2p-25, 0x1.d5f47d4d37703p-79},
    {0x1p68, 0x1.054a7f09d5f48p-47, -0x1.596447e493ad5p-102},
    {0x1p88, 0x1.fc2757d1f534ep-65, -0x1.1f924eb53361ep-120},
    {0x1p108, 0x1.7d1f534ddc0dbp-85, 0x1.8a5664f10e410p-139},
};

/* The sine of |x| - shift * pi, by way of its distance from the nearest multiple of pi. */
static inline double shiftedSine(float x, double shift) {
    const double size = __builtin_fabsf(x);
    double first = inversePi[0].first, second = inversePi[0].second;
    for (int i = 1; i < 5; ++i)
        if (size >= inversePi[i].from) {
            first = inversePi[i].first;
            second = inversePi[i].second;
        }
    const double turns = size * first;
    const double cutOff = size * second + __builtin_fma(size, first, -turns);
    const double whole = turns - shift + rounding;
    const double distance = turns - shift - (whole - rounding) + cutOff;
    const double sine =
        distance * POLYNOMIAL(distance * distance, -2.1130640311111336e-05, 0.0004659849007363496,
                              -0.0073703638352452016, 0.08214587879108819, -0.599264528831113,
                              2.550164039862721, -5.167712780049821, 3.1415926535897932);
    return numberOf(bitsOf(sine) ^ bitsOf(whole) << 63);
}

static inline float sine(float x) {
    return __builtin_copysign(1, x) * shiftedSine(x, 0);
}

static inline float cosine(float x) {
    return -shiftedSine(x, 0.5);
}

typedef float floats __attribute__((vector_size(32)));

#define DEFINE(name, function)                                                                               \
    float name##f(float x) {                                                                                 \
        return function(x);                                                                                  \
    }                                                                                                        \
    floats name##Of8Floats(floats x) {                                                                       \
        union {                                                                                              \
            floats together;                                                                                 \
            float each[8];                                                                                   \
        } values = {x};                                                                                      \
        for (int i = 0; i < 8; ++i)                                                                          \
            values.each[i] = function(values.each[i]);                                                       \
        return values.together;                                                                              \
    }
DEFINE(exp2, powerOfTwo)
DEFINE(log2, logarithm)
DEFINE(sin, sine)
DEFINE(cos, cosine)

/* Both of one argument, where a shader asks for both. */
void sincosf(float x, float *s, float *c) {
    *s = sine(x);
    *c = cosine(x);
}
