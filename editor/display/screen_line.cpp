// The storage of screen lines (screen_line.hpp), and marking for the garbage collector.

#include "display/screen_line.hpp"

constinit screen_lines motion_lines{};

screen_block* display_block_of_kind(screen_line* line, block_kind kind)
{
    if (!line->block_list)
        line->block_list = dynarr_create<screen_block>();
    Dynarr<screen_block>& blocks = *line->block_list;
    for (screen_block& block : blocks)
        if (block.type == kind)
            return &block;
    if (blocks.cur < blocks.high_water) {
        screen_block& block = blocks[blocks.cur++];
        block.type = kind;
        return &block;
    }
    blocks.append({kind, 0, 0, dynarr_create<screen_cell>()});
    return &blocks[blocks.cur - 1];
}

screen_line* line_to_fill(screen_lines* lines, int index)
{
    if (index >= lines->high_water) {
        int length = lines->cur;
        lines->cur = lines->high_water;
        lines->append(screen_line{});
        lines->cur = length;
    }
    return &(*lines)[index];
}

// ---- Freeing

static void free_margin_glyphs(Dynarr<margin_glyph>** glyphs)
{
    if (*glyphs)
        dynarr_destroy(*glyphs);
    *glyphs = nullptr;
}

void free_margin_glyphs(screen_line* line)
{
    free_margin_glyphs(&line->left_margin_glyphs);
    free_margin_glyphs(&line->right_margin_glyphs);
}

void free_display_line_storage(screen_line* line)
{
    if (Dynarr<screen_block>* blocks = line->block_list) {
        for (int i = 0; i < blocks->high_water; ++i)
            dynarr_destroy((*blocks)[i].runes);
        dynarr_destroy(blocks);
        line->block_list = nullptr;
    }
    free_margin_glyphs(line);
}

void free_screen_lines(screen_lines* lines)
{
    if (!lines)
        return;
    for (int i = 0; i < lines->high_water; ++i)
        free_display_line_storage(&(*lines)[i]);
    dynarr_destroy(lines);
}

// ---- Marking

static void mark_margin_glyphs(const Dynarr<margin_glyph>* glyphs, mark_function mark)
{
    if (glyphs)
        for (const margin_glyph& entry : *glyphs) {
            mark(entry.glyph);
            mark(entry.extent);
        }
}

void mark_screen_lines(const screen_lines* lines, mark_function mark)
{
    if (!lines)
        return;
    for (const screen_line& line : *lines) {
        if (line.block_list)
            for (const screen_block& block : *line.block_list)
                for (const screen_cell& cell : *block.runes)
                    if (cell.kind == rune_kind::glyph) {
                        mark(cell.glyph.glyph);
                        mark(cell.glyph.extent);
                    }
        mark_margin_glyphs(line.left_margin_glyphs, mark);
        mark_margin_glyphs(line.right_margin_glyphs, mark);
    }
}
