// Maps, scan orders and colour curves, without a display.

#include <gtest/gtest.h> // before the macros of X

#include "drawing.hpp"
#include "engine.hpp"
#include "scan.hpp"

#include <cfloat>
#include <cmath>

TEST(Maps, DerivativesAreThoseOfTheMaps)
{
    delta = 1e-6;
    for (const map_entry& map : Maps) {
        int compared = 0;
        for (double x = 0.13; x < 1; x += 0.17)
            for (double y = 0.11; y < 1; y += 0.19) {
                const point exact = map.deriv(x, y, map.defparms);
                const point rough = dnumeric(map.map, x, y, map.defparms);
                if (std::fabs(rough.x) > 1e4 || std::fabs(rough.y) > 1e4)
                    continue; // the map jumps here
                EXPECT_NEAR(exact.x, rough.x, 1e-3 * (1 + std::fabs(rough.x))) << map.name;
                EXPECT_NEAR(exact.y, rough.y, 1e-3 * (1 + std::fabs(rough.y))) << map.name;
                ++compared;
            }
        EXPECT_GT(compared, 15) << map.name;
    }
    delta = 0.001;
}

TEST(Maps, Images)
{
    const double pi = 3.141592653589793;
    const struct {
        int map;
        parameters params;
        point from, to;
    } cases[] = {
        {0, {2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}, {0.5, 0.25}, {0.6875, 0.4375}},
        {1, {-0.5}, {0.5, 0.25}, {0.5, 0.25}}, // a division by 0 does not move the point
        {2, {3, 5, 0, 7}, {2, 4}, {26, 14}},
        {7, {0.3, 0}, {1, 2}, {1, 2}},
        {8, {2, 0}, {0, 1}, {1, 0}},
        {10, {0.5, 0.25}, {0.5, 0.25}, {0.625, 0.5625}},
        {14, {0.5, 0.25, 0, 0}, {2, 1}, {3.5, 4.25}},
        {16, {2, -6, 3}, {2, 1}, {2, 2}},          // secant method for 3x - 6, at its root
        {16, {3, 1, 0, 1}, {2, -2}, {DBL_MAX, 2}}, // x^2 + 1 is 5 at 2 and at -2: a division by 0
        {16, {2, -6, 3}, {4, 3}, {2, 4}},
        {19, {1, 0, 0, 0, 2, 3}, {3, 4}, {3 - 8, 4 + 6}}, // (1 + 2i) z
        {19, {0, 0, 0, 1, 0, 3}, {1, 2}, {-3, -4}},       // the conjugate's square
        {19, {0, 0, 0, 1, 0, 1}, {0, 0}, {1, 0}},         // zero to the power of zero
        {24, {1, 2, 3, 4, 5}, {2, 1}, {7, 46}},
    };
    for (const auto& [map, params, from, to] : cases) {
        const point image = Maps[map].map(from.x, from.y, params);
        EXPECT_NEAR(image.x, to.x, 1e-9) << Maps[map].name;
        EXPECT_NEAR(image.y, to.y, 1e-9) << Maps[map].name;
    }
    EXPECT_EQ(Maps[7].deriv(1, 2, {0.3, 0}).x, DBL_MAX);

    const double turns[][4] = {{7, 0, 2 * pi, 7 - 2 * pi},
                               {-0.5, 0, 1, 0.5},
                               {1, 0, 1, 1},
                               {3.5, -pi, pi, 3.5 - 2 * pi},
                               {1e9 + 0.25, 0, 1, 0.25}};
    for (auto [value, low, high, expected] : turns)
        EXPECT_NEAR(wrap(value, low, high), expected, 1e-6);
    EXPECT_LE(wrap(1e300, 0, 1), 1);
}

static std::string visited(int order, int width, int height)
{
    Qflag = order;
    main_area = {0, 0, 1, 1, width, height};
    start_scan();
    std::string points;
    for (scan_event event = scan_event::none; event != scan_event::picture_end; event = advance()) {
        if (event == scan_event::pass_end)
            points += "| ";
        points += std::to_string(raster.p) + std::to_string(raster.q) + " ";
    }
    return points;
}

TEST(Scan, Orders)
{
    EXPECT_EQ(visited(0, 4, 3), "00 10 20 30 01 11 21 31 02 12 22 32 ");
    EXPECT_EQ(visited(1, 4, 4), "00 11 22 33 ");
    EXPECT_EQ(visited(2, 4, 3), "00 10 20 21 22 01 11 12 02 ");
    EXPECT_EQ(visited(3, 4, 3), "00 01 11 21 31 10 20 30 20 30 ");
    EXPECT_EQ(visited(4, 8, 4), "00 20 40 60 01 21 41 61 02 22 42 62 03 23 43 63 | "
                                "00 10 20 30 40 50 60 70 01 11 21 31 41 51 61 71 "
                                "02 12 22 32 42 52 62 72 03 13 23 33 43 53 63 73 ");
    // A diagonal that misses the picture.
    Qflag = 1;
    main_area = {2, 0, 1, 1, 4, 4};
    start_scan();
    EXPECT_EQ(run, 0);
    Qflag = 0;
}

TEST(Colors, CurveOfTheHistogram)
{
    numcolors = 101;
    start_color = 0;
    const struct {
        int kind;
        double share;
        int color;
    } cases[] = {{0, 0.3, 96}, {0, 0.025, 42}, {0, 1, 100},  {1, 0.05, 85},
                 {2, 0, 100},  {2, 1, 1},      {3, 0.5, 50}, {4, 0.5, 7},
                 {-1, 1, 99},  {-2, 0.5, 50},  {-3, 0, 100}, {-4, 0.25, 25}};
    for (auto [kind, share, color] : cases) {
        histex = kind;
        EXPECT_EQ(get_hist_index(share), color) << "curve " << kind << " at " << share;
    }
    histex = 0;
    for (auto [color, share] : {std::pair{0, 0.0}, {50, 0.03}, {85, 0.05}, {100, 1.0}})
        EXPECT_NEAR(share_of_color(color), share, 0.001) << color;
    sea_level = 0.2;
    sky_level = 0.8;
    EXPECT_EQ(get_hist_index(0.1), 0);
    EXPECT_EQ(get_hist_index(0.9), 0);
}

TEST(Exponents, OfTwoLogarithms)
{
    EXPECT_EQ(set_lyapunov(0.25, 1), 0.5);
    EXPECT_EQ(set_lyapunov(1, 1), 1);
    EXPECT_EQ(set_lyapunov(0, 3), 3);
}
