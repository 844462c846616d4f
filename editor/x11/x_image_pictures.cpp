// The image formats `jpeg' and `gif'. Both are decoded into indices of a table of at most 256
// colours, so that screens with few colours can show them.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/quit.hpp"
#include "core/services.hpp"

#include "x11/x_device.hpp"
#include "x11/x_image.hpp"
#include "x11/x_lost_display.hpp"

#include <algorithm>
#include <bit>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <gif_lib.h>
#include <jpeglib.h>
#include <string>
#include <utility>
#include <vector>

static Lisp_Object file_to_data_normalize(Lisp_Object instantiator, Lisp_Object format)
{
    Lisp_Object file = x_file_to_read(instantiator, image_keywords.file, image_keywords.data,
                                      "Opening pixmap file");
    if (file == nil)
        return instantiator;
    Lisp_Object alist = instantiator_to_alist(instantiator);
    gc_protect guard(file, alist);
    Lisp_Object contents = read_image_file_contents(file);
    return alist_to_instantiator(
        format, x_with_file(alist, image_keywords.file, file, image_keywords.data, contents));
}

// ---- From pixels to an image

static void check_wanted_type(Lisp_Object instantiator, int mask)
{
    x_choose_image_type(instantiator, mask, {image_type::color_pixmap});
}

namespace {
// A pixmap that is filled row by row, from the top. Only a band of rows is kept in memory. If the
// server has no room for the picture, the constructor signals an error before anything is decoded.
class pixmap_in_bands {
    static constexpr int largest_side = 32767; // coordinates in drawing requests have 16 bits
    static constexpr int band_size = 1 << 18;  // bytes

    Display* display;
    Pixmap pixmap;
    GC gc;
    XImage* band;
    int width, height, depth;
    int first_row = 0, rows = 0; // the rows of the picture that are in the band

    void send_band()
    {
        XPutImage(display, pixmap, gc, band, 0, 0, 0, first_row, unsigned(width), unsigned(rows));
        first_row += rows;
        rows = 0;
    }

public:
    pixmap_in_bands(Display* display, int width, int height, Lisp_Object instantiator)
        : display(display), width(width), height(height)
    {
        int screen = DefaultScreen(display);
        depth = DefaultDepth(display, screen);
        if (width > largest_side || height > largest_side)
            signal_error_with_object("Unable to create pixmap", instantiator);
        x_error_capture capture(display);
        pixmap = XCreatePixmap(display, DefaultRootWindow(display), unsigned(width),
                               unsigned(height), unsigned(depth));
        capture.signal_failure("Unable to create pixmap", instantiator);
        gc = XCreateGC(display, pixmap, 0, nullptr);
        int padding = depth > 16 ? 32 : depth > 8 ? 16 : 8;
        band = XCreateImage(display, DefaultVisual(display, screen), unsigned(depth), ZPixmap, 0,
                            nullptr, unsigned(width), 1, padding, 0);
        if (!band) {
            free_server_side();
            signal_error_with_object("Unable to create X image struct", instantiator);
        }
        band->height = std::clamp(band_size / std::max(band->bytes_per_line, 1), 1, height);
        // The X library frees this with `free'.
        band->data =
            static_cast<char*>(std::malloc(size_t(band->bytes_per_line) * size_t(band->height)));
        if (!band->data) {
            XDestroyImage(band);
            free_server_side();
            signal_memory_exhausted();
        }
    }
    ~pixmap_in_bands()
    {
        x_loss_scope scope(loss_mode::ignore);
        XDestroyImage(band);
        free_server_side();
    }
    pixmap_in_bands(const pixmap_in_bands&) = delete;
    pixmap_in_bands& operator=(const pixmap_in_bands&) = delete;

    void free_server_side()
    {
        XFreeGC(display, gc);
        if (pixmap)
            XFreePixmap(display, pixmap);
    }

    void put_next_row(const unsigned char* samples, const unsigned long* table)
    {
        constexpr int own_order = std::endian::native == std::endian::little ? LSBFirst : MSBFirst;
        if (band->bits_per_pixel == 32 && band->byte_order == own_order) {
            auto* row =
                reinterpret_cast<uint32_t*>(band->data + ptrdiff_t(rows) * band->bytes_per_line);
            for (int x = 0; x < width; ++x)
                row[x] = uint32_t(table[samples[x]]);
        } else {
            for (int x = 0; x < width; ++x)
                XPutPixel(band, x, rows, table[samples[x]]);
        }
        if (++rows == band->height || first_row + rows == height)
            send_band();
    }

    void give_to(image_instance* image, Lisp_Object instantiator, x_color_table& colors)
    {
        x_image_data* data = x_begin_image(image, image_type::color_pixmap);
        data->pixmap = std::exchange(pixmap, None);
        colors.give_to(data);
        auto& p = image->pixmap;
        p.file_name = instantiator_keyword_value(instantiator, image_keywords.file);
        p.width = width;
        p.height = height;
        p.depth = depth;
    }
};
} // namespace

// ---- JPEG

namespace {
// The library reports errors with longjmp, so every call must be inside of `attempt'.
struct jpeg_decoder : jpeg_decompress_struct {
    jpeg_error_mgr error_manager;
    jpeg_source_mgr source;
    jpeg_progress_mgr progress_manager;
    std::string bytes; // a copy, because a garbage collection may move the Lisp string
    std::jmp_buf failed;
    char message[JMSG_LENGTH_MAX];
    std::exception_ptr quit;

    explicit jpeg_decoder(Lisp_Object data)
        : jpeg_decompress_struct{}, bytes(as_string(data).data, size_t(as_string(data).size))
    {
        err = jpeg_std_error(&error_manager);
        error_manager.error_exit = [](j_common_ptr state) {
            auto* decoder = static_cast<jpeg_decoder*>(reinterpret_cast<j_decompress_ptr>(state));
            state->err->format_message(state, decoder->message);
            std::longjmp(decoder->failed, 1);
        };
        error_manager.output_message = [](j_common_ptr) {}; // ignores warnings
        progress_manager = {};
        progress_manager.progress_monitor = [](j_common_ptr state) {
            auto* decoder = static_cast<jpeg_decoder*>(reinterpret_cast<j_decompress_ptr>(state));
            try {
                quit_check();
                return;
            } catch (...) { // rethrown after leaving the library's functions
                decoder->quit = std::current_exception();
            }
            std::longjmp(decoder->failed, 1);
        };
        source = {};
        source.next_input_byte = reinterpret_cast<const JOCTET*>(bytes.data());
        source.bytes_in_buffer = bytes.size();
        source.init_source = source.term_source = [](j_decompress_ptr) {};
        source.fill_input_buffer = [](j_decompress_ptr decoder) -> boolean {
            static const JOCTET end_of_image[] = {0xff, JPEG_EOI};
            decoder->src->next_input_byte = end_of_image;
            decoder->src->bytes_in_buffer = sizeof end_of_image;
            return TRUE;
        };
        source.skip_input_data = [](j_decompress_ptr decoder, long count) {
            size_t skipped = std::min(size_t(std::max(count, 0L)), decoder->src->bytes_in_buffer);
            decoder->src->next_input_byte += skipped;
            decoder->src->bytes_in_buffer -= skipped;
        };
        source.resync_to_restart = jpeg_resync_to_restart;
    }
    ~jpeg_decoder() { jpeg_destroy_decompress(this); }
    jpeg_decoder(const jpeg_decoder&) = delete;
    jpeg_decoder& operator=(const jpeg_decoder&) = delete;

    // BODY must not need destructors, because longjmp skips them.
    template <class Body> void attempt(Lisp_Object instantiator, Body body)
    {
        if (setjmp(failed) == 0) {
            body();
            return;
        }
        if (quit)
            std::rethrow_exception(std::exchange(quit, nullptr));
        signal_condition_noreturn(errors.error,
                                  list_of_three(string_from_message_text("JPEG decoding error"),
                                                string_from_external_text(message), instantiator));
    }
};
} // namespace

static void add_jpeg_colors(const jpeg_decoder& decoder, x_color_table& colors)
{
    // The colour map of a grey picture has only one row.
    auto part = [&](int row, int i) -> int {
        return decoder.colormap[decoder.out_color_components > row ? row : 0][i];
    };
    // The values of CMYK pictures are amounts of ink. With Adobe's marker, they are inverted.
    auto light = [&](int row, int i) {
        int ink = part(row, i), black = part(3, i);
        return decoder.saw_Adobe_marker ? ink * black / 255 : (255 - ink) * (255 - black) / 255;
    };
    bool has_inks = decoder.out_color_space == JCS_CMYK;
    for (int i = 0; i < decoder.actual_number_of_colors; ++i)
        if (has_inks)
            colors.add(light(0, i), light(1, i), light(2, i));
        else
            colors.add(part(0, i), part(1, i), part(2, i));
}

static void jpeg_make_instance(Lisp_Object instance, Lisp_Object instantiator, Lisp_Object,
                               Lisp_Object, int mask)
{
    image_instance* image = as<image_instance>(instance);
    Display* display = x_image_display(image);
    check_wanted_type(instantiator, mask);
    jpeg_decoder decoder(instantiator_keyword_value(instantiator, image_keywords.data));
    gc_protect guard(instance, instantiator);
    decoder.attempt(instantiator, [&] {
        jpeg_create_decompress(&decoder);
        decoder.src = &decoder.source;
        decoder.progress = &decoder.progress_manager;
        jpeg_read_header(&decoder, TRUE);
    });
    pixmap_in_bands pixmap(display, int(decoder.image_width), int(decoder.image_height),
                           instantiator);
    decoder.attempt(instantiator, [&] {
        decoder.quantize_colors = TRUE;
        // Two passes choose better colours, but need memory for the whole picture.
        constexpr uint64_t most_pixels = 1 << 26;
        decoder.two_pass_quantize =
            uint64_t(decoder.image_width) * decoder.image_height <= most_pixels;
        decoder.colormap = nullptr;
        jpeg_start_decompress(&decoder);
    });
    x_color_table colors(display);
    add_jpeg_colors(decoder, colors);
    std::vector<JSAMPLE> samples(size_t(decoder.output_width) * size_t(decoder.output_components));
    decoder.attempt(instantiator, [&] {
        while (decoder.output_scanline < decoder.output_height) {
            JSAMPROW row = samples.data();
            jpeg_read_scanlines(&decoder, &row, 1);
            pixmap.put_next_row(samples.data(), colors.pixels);
        }
        jpeg_finish_decompress(&decoder);
    });
    pixmap.give_to(image, instantiator, colors);
}

// ---- GIF

namespace {
class gif_decoder {
    const lisp_string& bytes;
    int position = 0;
    Lisp_Object instantiator;
    GifFileType* file;

    [[noreturn]] void fail(int error) const
    {
        const char* message = GifErrorString(error);
        signal_error_with_object("Unable to decode GIF",
                                 string_from_external_text(message ? message : "unknown error"));
    }
    void check(int result) const
    {
        if (result != GIF_OK)
            fail(file->Error);
    }

    void skip_extension()
    {
        int code;
        GifByteType* block;
        for (check(DGifGetExtension(file, &code, &block)); block;)
            check(DGifGetExtensionNext(file, &block));
    }

public:
    gif_decoder(Lisp_Object data, Lisp_Object instantiator)
        : bytes(as_string(data)), instantiator(instantiator)
    {
        auto read = [](GifFileType* file, GifByteType* to, int count) {
            auto* decoder = static_cast<gif_decoder*>(file->UserData);
            count = std::clamp(decoder->bytes.size - decoder->position, 0, count);
            std::memcpy(to, decoder->bytes.data + decoder->position, size_t(count));
            decoder->position += count;
            return count;
        };
        int error = 0;
        file = DGifOpen(this, read, &error);
        if (!file)
            fail(error);
    }
    ~gif_decoder() { DGifCloseFile(file, nullptr); }
    gif_decoder(const gif_decoder&) = delete;
    gif_decoder& operator=(const gif_decoder&) = delete;

    int width() const { return file->SWidth; }
    int height() const { return file->SHeight; }

    // Go to the first image, which must cover the whole picture. Later images are ignored.
    const ColorMapObject& find_image()
    {
        GifRecordType record = UNDEFINED_RECORD_TYPE;
        while (record != IMAGE_DESC_RECORD_TYPE) {
            check(DGifGetRecordType(file, &record));
            if (record == TERMINATE_RECORD_TYPE)
                fail(D_GIF_ERR_NO_IMAG_DSCR);
            if (record == EXTENSION_RECORD_TYPE)
                skip_extension();
        }
        check(DGifGetImageDesc(file));
        const GifImageDesc& place = file->Image;
        const ColorMapObject* colors = place.ColorMap ? place.ColorMap : file->SColorMap;
        if (!colors)
            fail(D_GIF_ERR_NO_COLOR_MAP);
        if (place.Left != 0 || place.Top != 0 || place.Width != width() || place.Height != height())
            signal_error_with_object("First image in GIF file is not full size", instantiator);
        return *colors;
    }

    bool is_interlaced() const { return file->Image.Interlace; }

    void read_row(GifPixelType* to)
    {
        quit_check();
        check(DGifGetLine(file, to, width()));
    }
};
} // namespace

// The file has every eighth row first, then the rows in the middle between them, and so on.
static void put_interlaced_rows(gif_decoder& decoder, pixmap_in_bands& pixmap,
                                const unsigned long* table)
{
    constexpr int passes[][2] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};
    ptrdiff_t width = decoder.width();
    std::vector<GifPixelType> picture(size_t(width) * size_t(decoder.height()));
    for (auto [first, step] : passes)
        for (int y = first; y < decoder.height(); y += step)
            decoder.read_row(picture.data() + y * width);
    for (int y = 0; y < decoder.height(); ++y)
        pixmap.put_next_row(picture.data() + y * width, table);
}

static void gif_make_instance(Lisp_Object instance, Lisp_Object instantiator, Lisp_Object,
                              Lisp_Object, int mask)
{
    image_instance* image = as<image_instance>(instance);
    Display* display = x_image_display(image);
    check_wanted_type(instantiator, mask);
    gc_protect guard(instance, instantiator);
    gif_decoder decoder(instantiator_keyword_value(instantiator, image_keywords.data),
                        instantiator);
    const ColorMapObject& map = decoder.find_image();
    pixmap_in_bands pixmap(display, decoder.width(), decoder.height(), instantiator);
    x_color_table colors(display);
    for (int i = 0; i < map.ColorCount; ++i)
        colors.add(map.Colors[i].Red, map.Colors[i].Green, map.Colors[i].Blue);
    if (decoder.is_interlaced()) {
        put_interlaced_rows(decoder, pixmap, colors.pixels);
    } else {
        std::vector<GifPixelType> row(size_t(decoder.width()));
        for (int y = 0; y < decoder.height(); ++y) {
            decoder.read_row(row.data());
            pixmap.put_next_row(row.data(), colors.pixels);
        }
    }
    pixmap.give_to(image, instantiator, colors);
}

// ---- The formats

static int gives_color_pixmap()
{
    return type_mask(image_type::color_pixmap);
}

static constinit image_format_keyword jpeg_keywords[] = {{":data", check_string_value},
                                                         {":file", check_string_value}};
static constinit image_format_keyword gif_keywords[] = {{":data", check_string_value},
                                                        {":file", check_string_value}};

constinit image_instantiator_format_methods jpeg_format{
    .image_format_symbol = "jpeg",
    .image_format_keywords = jpeg_keywords,
    .keyword_count = int(std::size(jpeg_keywords)),
    .image_format_validate = instantiator_file_or_data,
    .image_format_normalize =
        [](Lisp_Object instantiator, Lisp_Object) {
            return file_to_data_normalize(instantiator, jpeg_format.image_format_symbol);
        },
    .image_format_possible_dest_types = gives_color_pixmap,
    .image_format_instantiate = error_if_lost<jpeg_make_instance>},
    gif_format{.image_format_symbol = "gif",
               .image_format_keywords = gif_keywords,
               .keyword_count = int(std::size(gif_keywords)),
               .image_format_validate = instantiator_file_or_data,
               .image_format_normalize =
                   [](Lisp_Object instantiator, Lisp_Object) {
                       return file_to_data_normalize(instantiator, gif_format.image_format_symbol);
                   },
               .image_format_possible_dest_types = gives_color_pixmap,
               .image_format_instantiate = error_if_lost<gif_make_instance>};
