// The bell is the only sound. For each sound name, `sound-alist' gives the volume, pitch and duration of the bell.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "core/quit.hpp"
#include "core/variables.hpp"
#include "system/files.hpp"
#include "system/start_up_steps.hpp"

#include <fcntl.h>

static int bell_volume;
static Lisp_Object sound_alist;
static bool synchronous_sounds, native_sound_only_on_console;

static constinit struct {
    symbol_global volume{":volume"}, pitch{":pitch"}, duration{":duration"}, sound{":sound"},
        default_{"default"}, visible_bell{"visible-bell"},
        executing_kbd_macro{"executing-kbd-macro"};
} symbols;

static bool is_number(Lisp_Object x)
{
    return is_integer(x) || is_float(x);
}
static bool is_name(Lisp_Object x)
{
    return is_symbol(x) || is_string(x);
}

struct sound_description {
    Lisp_Object volume = nil, pitch = nil, duration = nil, sound = nil;
};

static void read_properties(Lisp_Object list, sound_description& result)
{
    for (; is_cons(list) && is_cons(cdr_of(list)); list = cdr_of(cdr_of(list))) {
        quit_check(); // the list may be circular
        Lisp_Object key = car_of(list), value = car_of(cdr_of(list));
        if (key == symbols.volume && is_number(value))
            result.volume = value;
        if (key == symbols.pitch || key == symbols.duration) {
            if (is_number(value))
                (key == symbols.pitch ? result.pitch : result.duration) = value;
            if (result.sound == nil)
                result.sound = t;
        }
        if (key == symbols.sound && is_name(value))
            result.sound = value;
    }
}

// X is (SOUND), (VOLUME . SOUND), (VOLUME SOUND), (SOUND . VOLUME) or a list of properties.
static sound_description read_description(Lisp_Object x)
{
    sound_description result;
    if (!is_cons(x))
        return result;
    Lisp_Object first = car_of(x), rest = cdr_of(x);
    if (is_number(first) && is_cons(rest) && cdr_of(rest) == nil)
        rest = car_of(rest);
    if (is_number(first) && is_name(rest)) {
        result.volume = first;
        result.sound = rest;
    } else if (is_name(first) && (rest == nil || is_number(rest))) {
        result.sound = first;
        result.volume = rest;
    } else {
        read_properties(x, result);
    }
    return result;
}

static int to_int(Lisp_Object number, int otherwise)
{
    if (is_integer(number))
        return unbox_int(number);
    return is_float(number) ? int(float_value(number)) : otherwise;
}

// (play-sound SOUND &optional VOLUME DEVICE)
// Ring the bell of DEVICE as `sound-alist' describes SOUND, a symbol.
// SOUND can also be a description itself. VOLUME takes precedence over the
// volume that is described.
static Lisp_Object play_sound(Lisp_Object sound, Lisp_Object volume, Lisp_Object device)
{
    ::device* d = resolve_device_arg(device);
    sound_description found;
    bool tried_default = false;
    // A description may name another sound. The limit ends circles of names.
    for (int names = 0; names <= 500; ++names) {
        if (is_symbol(sound))
            sound = cdr(assq_unchecked(sound, sound_alist));
        found = read_description(sound);
        sound = found.sound;
        if (volume == nil)
            volume = found.volume;
        if (sound == t || is_string(sound) || (sound == nil && tried_default))
            break;
        if (sound == nil) {
            tried_default = true;
            sound = symbols.default_;
        }
    }
    ring_device_bell(d, to_int(volume, bell_volume), to_int(found.pitch, -1),
                     to_int(found.duration, -1));
    return nil;
}

// (play-sound-file FILE &optional VOLUME DEVICE)
// Check that the sound file FILE can be read.
// The editor cannot play it.
static Lisp_Object play_sound_file(Lisp_Object file, Lisp_Object volume, Lisp_Object)
{
    check_string(file);
    if (volume != nil)
        check_integer(volume);
    file = expand_file_name(file);
    gc_protect guard(file);
    if (file_readable_p(file) == nil)
        signal_error_formatted(file_exists_p(file) == nil ? "file does not exist."
                                                          : "file is unreadable.");
    return nil;
}

// (ding &optional ARG SOUND DEVICE)
// Ring the bell of DEVICE, or flash its screen if `visible-bell' is non-nil and DEVICE can do so.
// SOUND is a symbol that says why; see `sound-alist'. Unless ARG is non-nil, this
// ends a running keyboard macro.
Lisp_Object ding(Lisp_Object argument, Lisp_Object sound, Lisp_Object device)
{
    ::device* d = resolve_device_arg(device);
    if (argument == nil && symbol_value_or_nil(symbols.executing_kbd_macro) != nil)
        signal_error_formatted("Keyboard macro terminated by a command ringing the bell");
    if (symbol_value_or_nil(symbols.visible_bell) != nil && flash_device(d))
        return nil;
    return play_sound(sound, nil, device);
}

// (device-sound-enabled-p &optional DEVICE)
// Return t if DEVICE can play sounds other than its bell.
// No device can.
static Lisp_Object device_sound_enabled_p(Lisp_Object device)
{
    resolve_device_arg(device);
    return nil;
}

// (wait-for-sounds &optional DEVICE)
// Return nil. The bell is the only sound, and there is no need to wait for it.
static Lisp_Object wait_for_sounds(Lisp_Object)
{
    return nil;
}

// (connected-to-nas-p &optional DEVICE)
// Return nil: no server on the network plays sounds.
static Lisp_Object connected_to_nas_p(Lisp_Object)
{
    return nil;
}

constinit primitive sound_primitives[] = {
    {"play-sound", play_sound, required(1)},
    {"play-sound-file", play_sound_file, required(1), interactive("fSound file name: ")},
    {"ding", ding, required(0)},
    {"device-sound-enabled-p", device_sound_enabled_p, required(0)},
    {"wait-for-sounds", wait_for_sounds, required(0)},
    {"connected-to-nas-p", connected_to_nas_p, required(0)},
};

constinit forwarded_variable sound_variables[] = {
    // *The volume of the bell, from 0 to 100, if `sound-alist' gives none.
    {"bell-volume", bell_volume},
    // *The sounds of the bell: ((NAME . DESCRIPTION) ...).
    // NAME says when it rings. A DESCRIPTION is a list of the properties :volume,
    // :pitch, :duration and :sound. If :sound names another sound, the pitch and
    // duration come from that one, and so does the volume if there is no :volume.
    // (VOLUME . SOUND) is short for :volume and :sound. The entry `default' is for
    // all names without an entry.
    {"sound-alist", sound_alist},
    // Non-nil means to wait for each sound to end.
    // This variable has no effect: the editor plays no sounds, it only rings the bell.
    {"synchronous-sounds", synchronous_sounds},
    // Non-nil means to play sounds only if the display is on this machine.
    // This variable has no effect: the editor plays no sounds, it only rings the bell.
    {"native-sound-only-on-console", native_sound_only_on_console},
};

void register_symbols_sound()
{
    define_symbol_globals(symbols);
    define_primitives(sound_primitives);
}

void register_variables_sound()
{
    bell_volume = 50;
    sound_alist = nil;
    synchronous_sounds = false;
    native_sound_only_on_console = true;
    define_forwarded_variables(sound_variables);
}
