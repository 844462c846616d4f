// The mean logarithm of many factors. Multiplies while possible, because logarithms are slow.
#pragma once

#include <cfloat>
#include <cmath>

class log_mean {
public:
    void add(double factor)
    {
        if (factor >= FLT_MAX) {
            fold();
            sum += std::log(factor);
            return;
        }
        product *= factor;
        if (product > 1e12 || product < 1e-12)
            fold();
    }

    // The mean logarithm to base 2. count is the number of factors.
    double in_bits(int count)
    {
        fold();
        return sum * (1 / M_LN2) / count;
    }

private:
    double product = 1, sum = 0;

    void fold()
    {
        // Instead of log(0), uses the logarithm of the smallest positive double.
        sum += product == 0 ? -1074 * M_LN2 : std::log(product);
        product = 1;
    }
};
