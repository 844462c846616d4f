// Which terminals and displays are used by different people. One person needs a moment to go from one to another, and
// another one back again; two who type side by side come back at once, all the time, and often with no moment between
// their keys.

#include "console/command_loop.hpp"
#include "console/event_source.hpp"
#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/symbols.hpp"

#include <chrono>
#include <utility>

using std::chrono::milliseconds, std::chrono::steady_clock;

constexpr milliseconds shortest_way_there_and_back{500};
constexpr milliseconds shortest_way_there{100}; // to another window on the same screen

struct typed_key {
    Lisp_Object console;
    steady_clock::time_point came;
    uint32_t timestamp; // of its event
};

static constinit typed_key last_key{}, last_key_elsewhere{};
static bool last_typist_came_back; // at once, when he began to type there
static int changes_without_hurry;  // since one took less than the shortest way there
static Lisp_Object consoles_apart;

bool no_terminal_has_keys()
{
    return !tty_key_is_read() && select_input_descriptors(input_descriptor_masks.mask_console) == 0;
}

// Keys of a display may have waited, too, but they tell when they were typed.
static bool comes_back_at_once(const typed_key& key)
{
    return key.console == last_key_elsewhere.console &&
           key.came - last_key_elsewhere.came < shortest_way_there_and_back &&
           milliseconds(key.timestamp - last_key_elsewhere.timestamp) < shortest_way_there_and_back;
}

// A quit here would take the key away that was just read, so this calls nothing that looks for one.
static void note_consoles_apart(Lisp_Object one, Lisp_Object other)
{
    for (Lisp_Object rest = consoles_apart; rest != nil; rest = cdr_of(rest))
        if (car_of(car_of(rest)) == one && cdr_of(car_of(rest)) == other)
            return;
    consoles_apart = cons(cons(one, other), cons(cons(other, one), consoles_apart));
}

// Both have to come back: a connection that hangs may deliver what one person has typed within seconds at one moment.
// Who carries lines from window to window comes back as fast, but none of the three changes can be in a hurry.
void note_typist(const event* e)
{
    if (e->type_code != event_type_code::key_press)
        return;
    typed_key key{event_console_or_default(to_lisp(e)), steady_clock::now(), e->timestamp};
    if (key.console != last_key.console) {
        bool comes_back = comes_back_at_once(key);
        changes_without_hurry =
            key.came - last_key.came < shortest_way_there ? 0 : changes_without_hurry + 1;
        if (std::exchange(last_typist_came_back, comes_back) && comes_back &&
            changes_without_hurry < 3)
            note_consoles_apart(key.console, last_key.console);
        last_key_elsewhere = last_key;
    }
    last_key = key;
}

// ---- Start-up

constinit forwarded_variable typist_variables[] = {
    // Pairs of terminals and displays that two people use, as it has turned out: ((ONE . OTHER) (OTHER . ONE) ...).
    // Those that are gone stay here: what was killed there is still somebody's own.
    {"consoles-apart", read_only(consoles_apart)},
};

void define_typist_variables()
{
    last_key.console = last_key_elsewhere.console = consoles_apart = nil;
    define_forwarded_variables(typist_variables);
    register_static_root(&last_key.console);
    register_static_root(&last_key_elsewhere.console);
}
