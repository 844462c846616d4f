// What a buffer knows about its file since it read or wrote it. system/visited_file.cpp compares this with the file.
#pragma once

#include <cstdint>

struct visited_file {
    enum : uint8_t {
        nothing, // so changes by others are not noticed
        no_file, // the file did not exist
        date,    // a Lisp program has set the date; the rest is not known
        status,  // the date, the size and the mode
        text,    // also the digest, a hash of the text
    } known = nothing;
    int64_t seconds = 0, nanoseconds = 0; // since 1970
    int64_t size = 0;
    uint32_t mode = 0;
    uint64_t digest = 0;

    // The date in Lisp and in undo records: 0 means `nothing', and UINT32_MAX means `no_file'.
    uint32_t lisp_date() const
    {
        return known == nothing ? 0 : known == no_file ? UINT32_MAX : uint32_t(seconds);
    }
    static visited_file of_lisp_date(uint32_t seconds)
    {
        return {seconds == 0 ? nothing : seconds == UINT32_MAX ? no_file : date, seconds};
    }
};
