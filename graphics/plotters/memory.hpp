// Tables with a value for each pixel of a window.
#pragma once

#include <climits>
#include <cstdlib>
#include <memory>

template <class T> using memory = std::unique_ptr<T[], decltype(&std::free)>;

// All values are zero. Returns null if there is no memory or the size is impossible.
template <class T> memory<T> allocate(int width, int height)
{
    bool possible = width > 0 && height > 0 && width <= SHRT_MAX && height <= SHRT_MAX;
    return {possible ? static_cast<T*>(std::calloc(size_t(width) * size_t(height), sizeof(T)))
                     : nullptr,
            std::free};
}
