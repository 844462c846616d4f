// For unit tests that need Lisp objects: runs the start-up steps, and makes the first frame.
#pragma once

#include "start_up_tables.hpp"

#include <gtest/gtest.h>

struct lisp_world : testing::Test {
    static void SetUpTestSuite()
    {
        for (start_up_step step : first_steps)
            step();
        for (start_up_step step : undumped_steps)
            step();
    }
};
