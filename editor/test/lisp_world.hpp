// For unit tests of what needs Lisp objects: the world that the start-up steps build, with its first frame.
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
        create_terminal_console();
    }
};
