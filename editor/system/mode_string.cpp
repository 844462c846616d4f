// The permissions of a file, as directory listings show them.

#include "system/files.hpp"

static char type_letter(mode_t mode)
{
    switch (mode & S_IFMT) {
    case S_IFBLK:
        return 'b';
    case S_IFCHR:
        return 'c';
    case S_IFDIR:
        return 'd';
    case S_IFREG:
        return '-';
    case S_IFIFO:
        return 'p';
    case S_IFLNK:
        return 'l';
    default:
        return '?';
    }
}

void file_mode_string(const struct stat& status, char* ten_characters)
{
    mode_t mode = status.st_mode;
    ten_characters[0] = type_letter(mode);
    for (int i = 0; i < 9; ++i)
        ten_characters[i + 1] = mode & (0400 >> i) ? "rwx"[i % 3] : '-';
    // A small letter means that the execute permission is set, too.
    auto mark = [&](mode_t bit, int place, char letter) {
        if (mode & bit)
            ten_characters[place] =
                ten_characters[place] == 'x' ? letter : char(letter - 'a' + 'A');
    };
    mark(S_ISUID, 3, 's');
    mark(S_ISGID, 6, 's');
    mark(S_ISVTX, 9, 't');
}
