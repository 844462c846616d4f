// The maps of the plane with their derivatives.

#include "maps.hpp"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <complex>
#include <initializer_list>

namespace {

constexpr double PI = 3.141592653589793, TWO_PI = 6.283185307179586;

enum letter { A, B, C, D, E, F, G, I, J, K, L, M, a, b, c, d, e, f, g, i, j, k, l, m };

using P = const parameters&;

double square(double v)
{
    return v * v;
}

point jacobian(double xx, double xy, double yx, double yy)
{
    return {xx * yy - xy * yx, xx + yy};
}

double trace(map_function map, double x, double y, P p)
{
    return dnumeric(map, x, y, p).y;
}

template <map_function map> point differences(double x, double y, P p)
{
    return dnumeric(map, x, y, p);
}

// ---- The maps, most with their derivatives, in the order of the table `Maps`

point gaertner(double x, double y, P p)
{
    return {p[A] * x * (p[E] - p[F] * x) + p[B] * y * (p[G] - p[I] * y),
            p[C] * y * (p[J] - p[K] * y) + p[D] * x * (p[L] - p[M] * x)};
}

point dgaertner(double x, double y, P p)
{
    return jacobian(p[A] * (p[E] - 2 * p[F] * x), p[B] * (p[G] - 2 * p[I] * y),
                    p[D] * (p[L] - 2 * p[M] * x), p[C] * (p[J] - 2 * p[K] * y));
}

point goodwin(double x, double y, P p)
{
    if (p[A] + x == 0)
        return {x, y};
    double y1 = (1 / (p[A] + x) - (p[D] + p[E])) * y;
    if (y1 == 1)
        return {x, y};
    return {x * (1 + p[B] * (1 / (1 - y1) - p[C]) - p[D]), y1};
}

point dgoodwin(double x, double y, P p)
{
    double growth = 1 / (p[A] + x) - (p[D] + p[E]), y1 = growth * y;
    if (p[A] + x == 0 || y1 == 1)
        return {DBL_MAX, DBL_MAX};
    double yx = -y / square(p[A] + x), employed = x * p[B] / square(1 - y1);
    double xx = 1 + p[B] * (1 / (1 - y1) - p[C]) - p[D] + employed * yx;
    return {xx * growth - employed * growth * yx, trace(goodwin, x, y, p)};
}

point leslie(double x, double y, P p)
{
    return {(p[A] * x + p[B] * y) * std::exp(-p[C] * (x + y)), p[D] * x};
}

point dleslie(double x, double y, P p)
{
    double decay = std::exp(-p[C] * (x + y)), births = p[A] * x + p[B] * y;
    return jacobian(decay * (p[A] - p[C] * births), decay * (p[B] - p[C] * births), p[D], 0);
}

point circle(double x, double y, P p)
{
    double sin_x = std::sin(TWO_PI * x), sin_y = std::sin(TWO_PI * y);
    return {wrap(p[J] * x + p[E] - p[A] * sin_x + p[K] * y + p[F] - p[B] * sin_y, 0, 1),
            wrap(p[L] * y + p[G] - p[C] * sin_y + p[M] * x + p[I] - p[D] * sin_x, 0, 1)};
}

point dcircle(double x, double y, P p)
{
    double cos_x = TWO_PI * std::cos(TWO_PI * x), cos_y = TWO_PI * std::cos(TWO_PI * y);
    return {
        jacobian(p[J] - p[A] * cos_x, p[K] - p[B] * cos_y, p[M] - p[D] * cos_x, p[L] - p[C] * cos_y)
            .x,
        trace(circle, x, y, p)};
}

point hump(double x, double y, P p)
{
    double sin_x = std::sin(PI * x), sin_y = std::sin(PI * y);
    return {wrap(p[A] * sin_x + p[B] * sin_y, 0, 2), wrap(p[C] * sin_y + p[D] * sin_x, 0, 2)};
}

point dhump(double x, double y, P p)
{
    double cos_x = PI * std::cos(PI * x), cos_y = PI * std::cos(PI * y);
    return {jacobian(p[A] * cos_x, p[B] * cos_y, p[D] * cos_x, p[C] * cos_y).x,
            trace(hump, x, y, p)};
}

point circle2(double x, double y, P p)
{
    double sin_x = std::sin(TWO_PI * x), sin_y = std::sin(TWO_PI * y);
    double cos_x = std::cos(TWO_PI * x), cos_y = std::cos(TWO_PI * y);
    return {wrap(p[J] * x + p[E] - p[A] * sin_x + p[K] * y + p[F] - p[B] * cos_y, 0, 1),
            wrap(p[L] * y + p[G] - p[C] * sin_y + p[M] * x + p[I] - p[D] * cos_x, 0, 1)};
}

point dcircle2(double x, double y, P p)
{
    double sin_x = TWO_PI * std::sin(TWO_PI * x), sin_y = TWO_PI * std::sin(TWO_PI * y);
    double cos_x = TWO_PI * std::cos(TWO_PI * x), cos_y = TWO_PI * std::cos(TWO_PI * y);
    return {
        jacobian(p[J] - p[A] * cos_x, p[K] + p[B] * sin_y, p[M] + p[D] * sin_x, p[L] - p[C] * cos_y)
            .x,
        trace(circle2, x, y, p)};
}

point standard(double x, double y, P p)
{
    double sin_y = std::sin(y);
    return {wrap(x + p[A] * sin_y, 0, TWO_PI), wrap(x + y + p[B] * sin_y, 0, TWO_PI)};
}

point dstandard(double x, double y, P p)
{
    double cos_y = std::cos(y);
    return {jacobian(1, p[A] * cos_y, 1, 1 + p[B] * cos_y).x, trace(standard, x, y, p)};
}

point rotor(double x, double y, P p)
{
    if (p[B] == 0)
        return {x, y};
    double y1 = (y - p[A] * std::sin(wrap(x, 0, TWO_PI))) / p[B];
    double x1 = wrap(x - y1, -PI, PI);
    return {x1, p[B] == 1 ? wrap(y1, -PI, PI) : y1};
}

point drotor(double x, double y, P p)
{
    if (p[B] == 0)
        return {DBL_MAX, DBL_MAX};
    return {1 / p[B], trace(rotor, x, y, p)};
}

point twist(double x, double y, P p)
{
    double u = x - p[B], angle = wrap(PI / p[A] * std::sqrt(u * u + y * y), 0, TWO_PI);
    double sine = std::sin(angle), cosine = std::cos(angle);
    return {-(u * cosine - y * sine + p[B]), -(u * sine + y * cosine)};
}

point dtwist(double x, double y, P p)
{
    double angle = PI / p[A] * std::hypot(x - p[B], y);
    return {1, angle * std::sin(angle) - 2 * std::cos(angle)};
}

point dorband(double x, double y, P p)
{
    return {4 * p[A] * y * (1 - y) + (1 - p[A]) * x, 4 * p[B] * x * (1 - x) + (1 - p[B]) * y};
}

point ddorband(double x, double y, P p)
{
    return jacobian(1 - p[A], 4 * p[A] * (1 - 2 * y), 4 * p[B] * (1 - 2 * x), 1 - p[B]);
}

point logistic(double x, double y, P p)
{
    return {4 * p[A] * x * (1 - x) + (1 - p[A]) * y, 4 * p[B] * y * (1 - y) + (1 - p[B]) * x};
}

point dlogistic(double x, double y, P p)
{
    return jacobian(4 * p[A] * (1 - 2 * x), 1 - p[A], 1 - p[B], 4 * p[B] * (1 - 2 * y));
}

point lorenz(double x, double y, P p)
{
    return {(1 + p[A] * p[B]) * x - p[A] * x * y, (1 - p[A]) * y + p[A] * x * x};
}

point dlorenz(double x, double y, P p)
{
    return jacobian(1 + p[A] * p[B] - p[A] * y, -p[A] * x, 2 * p[A] * x, 1 - p[A]);
}

point mira(double x, double y, P p)
{
    auto phi = [&](double u) { return p[A] * u + 2 * (1 - p[A]) * u * u / (1 + u * u); };
    double x1 = phi(x) + y + p[B] * y * (1 + p[C] * y * y);
    return {x1, phi(x1) - x};
}

point dmira(double x, double y, P p)
{
    return {1 + p[B] * (1 + 3 * p[C] * y * y), trace(mira, x, y, p)};
}

point volterra(double x, double y, P p)
{
    auto prey = [&](double u, double v) { return p[D] * u - p[E] * u * v; };
    auto hunters = [&](double u, double v) { return p[G] * u * v - p[F] * v; };
    double growth = prey(x, y), hunted = hunters(x, y);
    double u = x + p[B] * growth, v = y + p[C] * hunted;
    return {x + p[A] / 2 * (growth + prey(u, v)), y + p[A] / 2 * (hunted + hunters(u, v))};
}

point dvolterra(double x, double y, P p)
{
    struct partial {
        double fx, fy, gx, gy;
    };
    auto partials = [&](double u, double v) -> partial {
        return {p[D] - p[E] * v, -p[E] * u, p[G] * v, p[G] * u - p[F]};
    };
    partial here = partials(x, y);
    partial there =
        partials(x + p[B] * (p[D] * x - p[E] * x * y), y + p[C] * (p[G] * x * y - p[F] * y));
    double ux = 1 + p[B] * here.fx, uy = p[B] * here.fy;
    double vx = p[C] * here.gx, vy = 1 + p[C] * here.gy, half = p[A] / 2;
    return jacobian(1 + half * (here.fx + there.fx * ux + there.fy * vx),
                    half * (here.fy + there.fx * uy + there.fy * vy),
                    half * (here.gx + there.gx * ux + there.gy * vx),
                    1 + half * (here.gy + there.gx * uy + there.gy * vy));
}

point julia(double x, double y, P p)
{
    return {x * x - y * y + p[A] + p[C] * x, 2 * x * y + p[B] + p[D] * p[C] * y};
}

point djulia(double x, double y, P p)
{
    return jacobian(2 * x + p[C], -2 * y, 2 * y, 2 * x + p[D] * p[C]);
}

point brusselator(double x, double y, P p)
{
    return {x + p[A] * (p[C] - p[B] * x + x * x * y - x), y + p[A] * (p[B] * x - x * x * y)};
}

point dbrusselator(double x, double y, P p)
{
    return jacobian(1 + p[A] * (2 * x * y - p[B] - 1), p[A] * x * x, p[A] * (p[B] - 2 * x * y),
                    1 - p[A] * x * x);
}

double dpoly(double u, P p)
{
    double sum = 0, power = 1;
    for (int n = 1; n < p[A] && n < parameter_count - 1; ++n, power *= u)
        sum += n * p[size_t(n) + 1] * power;
    return sum;
}

point secant(double x, double y, P p)
{
    double at_x = poly(x, p), at_y = poly(y, p);
    if (std::fabs(at_x) < delta)
        return {x, x};
    return {at_x == at_y ? DBL_MAX : x - at_x * (x - y) / (at_x - at_y), x};
}

point dsecant(double x, double y, P p)
{
    double at_x = poly(x, p), rise = at_x - poly(y, p);
    double determinant = rise == 0 ? DBL_MAX
                         : std::fabs(at_x) < delta
                             ? 0
                             : at_x * ((x - y) * dpoly(y, p) - rise) / (rise * rise);
    return {determinant, trace(secant, x, y, p)};
}

point alexander(double x, double y, P p)
{
    return {x * x - y * y - x - p[A] * y, 2 * x * y - p[B] * x + y};
}

point dalexander(double x, double y, P p)
{
    return jacobian(2 * x - 1, -2 * y - p[A], 2 * y - p[B], 2 * x + 1);
}

point quilts(double x, double y, P p)
{
    double u = TWO_PI * x, v = TWO_PI * y;
    auto fold = [&](const double* q, double s, double t) {
        return q[0] * std::sin(s) + q[1] * std::sin(s) * std::cos(t) + q[2] * std::sin(2 * s) +
               q[3] * std::sin(3 * s) * std::cos(2 * t) - q[4] * std::sin(t);
    };
    return {p[G] * x + p[F] + fold(&p[A], u, v), p[g] * y + p[f] + fold(&p[a], v, u)};
}

point icons(double x, double y, P p)
{
    std::complex<double> z(x, y);
    double size = std::abs(z), turn = std::arg(z);
    auto power = [&](double angle, double n) { return std::polar(std::pow(size, n), n * angle); };
    double spin = p[G] != 0 && size != 0 ? p[G] * size * std::cos(p[F] * p[I] * turn) : 0;
    double real = p[A] + p[B] * size * size + spin;
    if (p[C] != 0)
        real += p[C] * power(turn, p[F]).real();
    std::complex<double> image = std::complex<double>(real, p[E]) * z;
    if (p[D] != 0)
        image += p[D] * power(-turn, p[F] - 1);
    return {image.real(), image.imag()};
}

double parasites(P p)
{
    return p[D] * p[A] / (1 - std::exp(p[C] * p[A]));
}

point barugola(double x, double y, P p)
{
    double hunted = parasites(p) * y;
    return {x * std::exp(p[A] * (1 - p[B] * x) - hunted), x * (1 - std::exp(-hunted))};
}

point dbarugola(double x, double y, P p)
{
    double n = parasites(p), left = std::exp(-n * y),
           growth = std::exp(p[A] * (1 - p[B] * x)) * left;
    return {jacobian(growth * (1 - p[A] * p[B] * x), -n * x * growth, 1 - left, n * x * left).x,
            trace(barugola, x, y, p)};
}

point quad(double x, double y, P p)
{
    return {p[A] * x + p[C] * y + p[D] + p[E] * x * x + p[F] * y * y + p[G],
            p[I] * x + p[J] * y + p[B] + p[K] * x * x + p[L] * y * y + p[M]};
}

point dquad(double x, double y, P p)
{
    return jacobian(p[A] + 2 * p[E] * x, p[C] + 2 * p[F] * y, p[I] + 2 * p[K] * x,
                    p[J] + 2 * p[L] * y);
}

point agg(double x, double y, P p)
{
    return {p[A] * x + p[C] * y, p[D] * x + p[F] * y + p[E] * x * x + p[B] * x * y};
}

point dagg(double x, double y, P p)
{
    return jacobian(p[A], p[C], p[D] + 2 * p[E] * x + p[B] * y, p[F] + p[B] * x);
}

point narayaninsamy(double x, double y, P p)
{
    return {x * x - y * y + p[A] + p[B] * x, 2 * x * y - 2.5 * p[B] * y};
}

point dnarayaninsamy(double x, double y, P p)
{
    return jacobian(2 * x + p[B], -2 * y, 2 * y, 2 * x - 2.5 * p[B]);
}

point kawakami(double x, double y, P p)
{
    return {p[B] * x + p[C] * y, p[A] * x + p[D] * y + p[E] * x * x * x};
}

point dkawakami(double x, double, P p)
{
    return jacobian(p[B], p[C], p[A] + 3 * p[E] * x * x, p[D]);
}

// ---- Start points

// The critical point (t, 2t) with the largest t up to 0.5. Both logistic maps have the same one.
void start_logistic(P p, point& start)
{
    if (p[A] == 0 || p[B] == 0)
        return;
    double qa = 128 * p[A] * p[B], qb = -96 * p[A] * p[B], qc = 15 * p[A] * p[B] + p[A] + p[B] - 1;
    double root = std::sqrt(qb * qb - 4 * qa * qc);
    double q = -(qb < 0 ? qb - root : qb + root) / 2;
    double larger = std::max(q / qa, qc / q), smaller = std::min(q / qa, qc / q);
    double t = larger > 0.5 ? smaller : larger;
    start = t > 0 && t <= 0.5 ? point{t, 2 * t} : point{0.3, 0.6};
}

void start_leslie(P p, point& start)
{
    if (p[C] != 0 && p[A] + p[B] != 0)
        start.x = start.y = p[B] / ((p[A] + p[B]) * p[C]);
}

void start_julia(P p, point& start)
{
    start = {0, 0};
    if (p[D] < 0 && p[C] != 0)
        start.y = 0.5 * p[C] * std::sqrt(-p[D]);
}

void start_brusselator(P p, point& start)
{
    if (p[A] == 0 || p[A] + 1 == 0)
        return;
    double u = (p[B] + 1 - 1 / p[A]) / (p[A] + 1);
    if (u > 0)
        start.x = start.y = std::sqrt(u);
}

void start_secant(P p, point& start)
{
    start.x = poly(start.y, p);
}

void start_alexander(P p, point& start)
{
    auto excess = [&](double s) { return 1 + p[A] * p[B] - 2 * (p[A] - p[B]) * s - 4 * s * s; };
    while (excess(start.y) < 0 && start.y > 1e-12)
        start.y /= 2;
    if (excess(start.y) >= 0)
        start.x = std::sqrt(excess(start.y)) / 2;
}

// The point where the critical curve crosses the diagonal.
void start_agg(P p, point& start)
{
    if (p[C] == 0 || p[B] == 0)
        return;
    double slope = p[B] * p[C] + 2 * p[C] * p[E] - p[A] * p[B];
    start.x = start.y = slope == 0 ? 0 : (p[A] * p[F] - p[C] * p[D]) / slope;
}

// ---- Rows of parameters with repeated values

struct repeated {
    double value;
    int times = 1;
};

constexpr parameters row(std::initializer_list<repeated> runs)
{
    parameters result = {};
    size_t next = 0;
    for (repeated run : runs)
        for (int n = 0; n < run.times; ++n)
            result[next++] = run.value;
    return result;
}

// Gives the parameters a to m the same values as A to M. There is no H and no h.
constexpr parameters twice(std::initializer_list<repeated> runs)
{
    parameters result = row(runs);
    std::copy_n(result.begin(), 12, result.begin() + 12);
    return result;
}

constexpr parameters zeros = {}, ones = row({{1, 24}});
constexpr parameters circle_parameters =
    twice({{0.3}, {0.1}, {0.2}, {0.1, 5}, {0.8}, {0.2}, {0.8}, {0.2}});

constexpr parameters circle_with(double first, double second)
{
    parameters result = circle_parameters;
    result[A] = first;
    result[B] = second;
    return result;
}

// Parameter A is the number of terms of a polynomial. The others are its coefficients,
// 1 and -1 in turn.
constexpr parameters secant_parameters()
{
    parameters result = {3};
    for (size_t n = 1; n < result.size(); ++n)
        result[n] = n % 2 ? 1 : -1;
    return result;
}

} // namespace

constinit const map_entry Maps[map_count] = {
    {"Gaertner",
     gaertner,
     dgaertner,
     {"   x(n+1) = A*x(n)*[E - F*x(n)] + B*y(n)*[G - I*y(n)]",
      "   y(n+1) = C*y(n)*[J - K*y(n)] + D*x(n)*[L - M*x(n)]"},
     12,
     twice({{2.55}, {1}, {2.55}, {1, 9}}),
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     twice({{4, 4}, {100}, {4}, {100}, {4}, {100}, {4}, {100}, {4}})},
    {"Goodwin",
     goodwin,
     dgoodwin,
     {"   x(n+1) = x(n) + B*x(n)/[1 - y(n+1)] - BC*x(n) - D*x(n)",
      "   y(n+1) = y(n)/[A + x(n)] - D*y(n) - E*y(n)"},
     5,
     twice({{0.6}, {1.1}, {0.9}, {1}, {-0.25}, {1, 7}}),
     {0, 0, 1, 1, 0.3, 0.7},
     twice({{0, 4}, {-1}, {0, 7}}),
     twice({{2, 4}, {0}, {2, 7}})},
    {"Leslie Matrix",
     leslie,
     dleslie,
     {"   x(n+1) = [A*x(n) + B*y(n)] * exp(-C * [x(n) + y(n)])", "   y(n+1) = D*x(n)"},
     4,
     row({{10, 2}, {0.1}, {1, 9}, {10, 2}, {-0.01}, {1, 9}}),
     {0, 0, 100, 100, 30, 70},
     zeros,
     row({{100, 2}, {1, 10}, {100, 2}, {0}, {1, 9}}),
     start_leslie},
    {"Circle",
     circle,
     dcircle,
     {"   x(n+1) = [E + J*x(n)] - A*sin(2*PI*x(n)) + [E + K*y(n)] - B*sin(2*PI*y(n))",
      "   y(n+1) = [F + L*y(n)] - C*sin(2*PI*y(n)) + [I + M*x(n)] - D*sin(2*PI*(n))"},
     12,
     circle_parameters,
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     ones},
    {"Hump",
     hump,
     dhump,
     {"   x(n+1) = A * sin(PI * x(n))] + [B * sin(PI * y(n))]",
      "   y(n+1) = C * sin(PI * y(n))] + [D * sin(PI * x(n))]"},
     4,
     twice({{0.6}, {0.1}, {0.6}, {0.1}, {1, 8}}),
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     ones},
    {"Circle2",
     circle2,
     dcircle2,
     {"   x(n+1) = [E + J*x(n)] - A*sin(2*PI*x(n)) + [F + K*y(n)] - B*cos(2*PI*y(n))",
      "   y(n+1) = [G + L*y(n)] - C*sin(2*PI*y(n)) + [I + M*x(n)] - D*cos(2*PI*(n))"},
     12,
     circle_parameters,
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     ones},
    {"Standard",
     standard,
     dstandard,
     {"   x(n+1) = x(n) + A*sin(y(n))", "   y(n+1) = y(n) + x(n) + B*sin(y(n))"},
     2,
     twice({{0.8, 2}, {1, 10}}),
     {0, 0, TWO_PI, TWO_PI, 0.3, 0.7},
     zeros,
     ones},
    {"Rotor",
     rotor,
     drotor,
     {"   y(n+1) = (y(n) - rho*sin(x(n)))/C", "   x(n+1) = x(n) - y(n+1)"},
     2,
     circle_with(0.3, 1.1),
     {-PI, -PI, TWO_PI, TWO_PI, 0.3, 0.7},
     row({{0}, {1}, {0, 22}}),
     row({{10, 2}, {1, 22}})},
    {"Twist and Flip",
     twist,
     dtwist,
     {"   x(n+1) = -((x-a)*cos(pi*r/w) - y*sin(pi*r/w) + a)",
      "   y(n+1) = -((x-a)*sin(pi*r/w) + y*cos(pi*r/w))"},
     3,
     circle_with(5.175781, 1.082031),
     {-1, -1, 2, 2, 0, 0},
     row({{5}, {1}, {0, 22}}),
     row({{20}, {4}, {1, 22}})},
    {"Dorband Double Logistic",
     dorband,
     ddorband,
     {"   x(n+1) = 4*A*y(n)*[1 - y(n)] + (1 - A)*x(n)",
      "   y(n+1) = 4*B*x(n)*[1 - x(n)] + (1 - B)*y(n)"},
     2,
     circle_with(0.5, 0.5),
     {0, 0, 1, 1, 0.5, 0.5},
     zeros,
     ones,
     start_logistic},
    {"Double Logistic",
     logistic,
     dlogistic,
     {"   x(n+1) = 4*A*x(n)*[1 - x(n)] + (1 - A)*y(n)",
      "   y(n+1) = 4*B*y(n)*[1 - y(n)] + (1 - B)*x(n)"},
     2,
     circle_with(0.5, 0.5),
     {0, 0, 1, 1, 0.5, 0.5},
     zeros,
     ones,
     start_logistic},
    {"Lorenz",
     lorenz,
     dlorenz,
     {"   x(n+1) = [1 + A*B]*x(n) - A*x(n)*y(n)", "   y(n+1) = [1 - A]*y(n) + A*x(n)*x(n)"},
     2,
     circle_with(1.785, 0.36),
     {-1, -1, 2, 2, 0.5, 0.5},
     row({{1.4}, {0.32}, {0, 22}}),
     row({{2}, {0.6}, {1, 22}})},
    {"Mira 1973",
     mira,
     dmira,
     {"   x(n+1) = y(n) + F(x(n)) + B*y(n)*[1 + C*y(n)*y(n)]",
      "   y(n+1) = -x(n) + F(x(n+1))x(n)*x(n)"},
     3,
     row({{0.6}, {0}, {-0.05}, {0, 21}}),
     {0, 0, 1, 1, 0.5, 0.5},
     row({{-1}, {0}, {-1}, {0, 21}}),
     row({{1, 2}, {0, 22}})},
    {"Volterra-Lotka",
     volterra,
     dvolterra,
     {" x(n+1) = x+A/2(f(x,y)+f(p(x,y),q(x,y)))  f(x,y)=Dx-Exy  g(x,y)=Gxy-Fy",
      " y(n+1) = y+A/2(g(x,y)+g(p(x,y),q(x,y)))  p(x,y)=x+Bf(x,y)  q(x,y)=y+Cg(x,y)"},
     7,
     row({{0.75}, {0.85, 2}, {1, 5}, {0, 16}}),
     {0, 0, 6, 6, 0.5, 0.5},
     row({{0.7}, {0.84, 2}, {0, 21}}),
     row({{0.84}, {1, 7}, {0, 16}})},
    {"Julia-Mandelbrot",
     julia,
     djulia,
     {" x(n+1) = x*x - y*y + A + C*x", " y(n+1) = 2*x*y + B + D*C*y"},
     4,
     row({{0.32}, {0.043}, {0, 22}}),
     {-1.5, -1.5, 3, 3, 0, 0},
     row({{-2.25}, {-1.5}, {0, 22}}),
     row({{0.75}, {1.5}, {0, 22}}),
     start_julia},
    {"Brusselator",
     brusselator,
     dbrusselator,
     {" x(n+1) = x + A(C - B*x + x*x*y - x)", " y(n+1) = y + A(B*x - x*x*y)"},
     3,
     row({{0.5}, {2}, {1}, {0, 21}}),
     {0, 0, 5, 5, 0.5, 0.5},
     zeros,
     row({{2}, {5, 2}, {0, 21}}),
     start_brusselator},
    {"Secant Method",
     secant,
     dsecant,
     {" x(n+1) = x - [f(x) * (x - y)] / [f(x) - f(y)]",
      " y(n+1) = x   where f(x) = Lx^A + Kx^(A-1) + ... + Dx^2 + Cx + B"},
     12,
     secant_parameters(),
     {0, 0, 1, 1, 0.3, 0.5},
     row({{2}, {-10, 23}}),
     row({{23}, {10, 23}}),
     start_secant},
    {"Alexander",
     alexander,
     dalexander,
     {" x(n+1) = x^2 - y^2 - x - Ay", " y(n+1) = 2xy - Bx + y"},
     2,
     row({{1.0287137, 2}, {0, 22}}),
     {-1.8, -2.3, 4.1, 4.1, 0.5, 0.5},
     zeros,
     row({{2, 2}, {0, 22}}),
     start_alexander},
    {"Field and Golubitsky Quilts",
     quilts,
     differences<quilts>,
     {" x(n+1) = Gx+F+Asin(2PIx)+Bsin(2PIx)cos(2PIy)+Csin(4PIx)+Dsin(6PIx)cos(4PIy)-Esin(2PIy)",
      " y(n+1) = gy+f+asin(2PIy)+bsin(2PIy)cos(2PIx)+csin(4PIy)+dsin(6PIy)cos(4PIx)-esin(2PIx)"},
     7,
     twice({{-0.59}, {0.2}, {0.1}, {-0.33}, {0, 2}, {2}, {0, 5}}),
     {-1, -1, 2, 2, 0.5, 0.5},
     twice({{-1, 2}, {0}, {-1}, {0, 2}, {-2}, {0, 5}}),
     twice({{1, 6}, {2}, {0, 5}})},
    {"Field and Golubitsky Icons",
     icons,
     differences<icons>,
     {" z(n+1) = (A+B*z*zbar+C*Re(z^F)+G*Re((z/|z|)^F*I)*|z|+E*i)*z+D*(zbar^(F-1))",
      " where z is a complex number, zbar its conjugate and Re denotes the real part"},
     8,
     row({{-2}, {4.5}, {1.5}, {1}, {0}, {6}, {0, 18}}),
     {-1, -1, 2, 2, 0.5, 0.5},
     row({{-5}, {0, 3}, {-1}, {2}, {-1}, {1}, {0, 16}}),
     row({{5}, {10}, {3}, {2}, {1}, {16}, {1}, {24}, {0, 16}})},
    {"Barugola",
     barugola,
     dbarugola,
     {" x(n+1) = x*exp(A*(1-B*x) - (N * y))",
      " y(n+1) = x*(1-exp(-N*y)) where N=(D*A)/(1-exp(C*A))"},
     4,
     row({{2.55}, {0.1}, {-0.06}, {0.15}, {0, 20}}),
     {0, 0, 1, 1, 0.5, 0.5},
     row({{0}, {0.09}, {-1}, {0, 21}}),
     row({{5}, {0.11}, {1, 2}, {0, 20}})},
    {"Mira Quad (Q1)",
     quad,
     dquad,
     {" x+ = Ax + Cy + D + Ex^2 + Fy^2 + G", " y+ = Ix + Jy + B + Kx^2 + Ly^2 + K"},
     12,
     row({{0.7}, {1, 2}, {0, 6}, {1}, {0, 14}}),
     {0, 0, 1, 1, 0.3, 0.7},
     row({{-1.5}, {0, 23}}),
     row({{1.5}, {1, 23}})},
    {"Mira Agg (Q2)",
     agg,
     dagg,
     {" x+ = Ax + Cy", " y+ = Dx + Ex^2 + Bxy + Fy"},
     6,
     row({{0.5}, {0.1}, {1}, {0.5}, {0.1, 2}, {0, 18}}),
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     row({{1}, {0.2}, {1, 22}}),
     start_agg},
    {"Mira-Narayaninsamy (Q3)",
     narayaninsamy,
     dnarayaninsamy,
     {" x+ = x^2 - y^2 + A + Bx", " y+ = 2xy - 5/2(By)"},
     2,
     row({{0.7}, {1}, {0, 22}}),
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     ones},
    {"Kawakami-Kawasaki (C1)",
     kawakami,
     dkawakami,
     {" x+ = Bx + Cy", " y+ = Ax + Dy + Ex^3"},
     5,
     row({{0.7}, {1, 2}, {0}, {1}, {0, 19}}),
     {0, 0, 1, 1, 0.3, 0.7},
     zeros,
     ones},
};

char parameter_letter(int index)
{
    return "ABCDEFGIJKLMabcdefgijklm"[index];
}

double wrap(double value, double low, double high)
{
    double turn = high - low;
    // Removes many turns at once: a single one may be too small to change a large value.
    if (std::fabs(value - low) > 8 * turn)
        value = low + std::fmod(value - low, turn);
    while (value > high)
        value -= turn;
    while (value < low)
        value += turn;
    return value;
}

point dnumeric(map_function map, double x, double y, const parameters& params)
{
    point here = map(x, y, params), right = map(x + delta, y, params),
          up = map(x, y + delta, params);
    return {((right.x - here.x) * (up.y - here.y) - (up.x - here.x) * (right.y - here.y)) /
                (delta * delta),
            (right.x + up.y - here.x - here.y) / delta};
}

// The polynomial B + C * u + D * u * u + ... with A terms. A, B, C, ... are the parameters.
double poly(double u, const parameters& params)
{
    double sum = 0, power = 1;
    for (int n = 0; n < params[A] && n < parameter_count - 1; ++n, power *= u)
        sum += params[size_t(n) + 1] * power;
    return sum;
}
