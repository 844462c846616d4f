// How the letters of a text came and went.
//
// The records of `buffer-undo-list' name places in the text as it was right behind each change. So
// the list is gone through from its oldest record on, with all letters that ever were there in one
// order. To undo a change is a matter of its own letters then, wherever they are by now.

#include "core/allocate.hpp"
#include "core/collector.hpp"
#include "core/lists.hpp"
#include "text/buffer.hpp"
#include "text/extent.hpp"
#include "text/letter_order.hpp"
#include "text/start_up_steps.hpp"
#include "text/text.hpp"
#include "text/undo.hpp"

#include <cstdlib>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>

namespace {

// What a change did to letters that were one stretch then.
struct part {
    int stretch, size;
    int old_look, look;
};

// A place in the text: behind the letters of a part, or before them. Without a part, its beginning.
struct side {
    part letters{none, 0, none, none};
    bool behind = true;
};

// Letters that are here, one behind the other.
struct shown_letters {
    int first, size, look;
    bool operator==(const shown_letters&) const = default;
};

enum class change_kind { boundary, insertion, deletion, replacement, point, extent, saved_state };

struct change {
    change_kind kind;
    Lisp_Object record;
    bool by_program;
    bool wanted;   // it is to be undone
    int start = 0; // where text was deleted
    std::vector<part> parts{};
};

// A part of the text that there is goes, or one of a deleted text comes back to START, or both.
struct edit {
    int start, end;
    int deletion = none, offset = 0, size = 0;
};

class history {
    const buffer* b;
    std::vector<change> changes;                 // the oldest first
    std::unordered_map<uint32_t, int> deletions; // their numbers, by their records
    letter_order order;
    int command = none; // the last boundary while they are gone through
    // Where wanted changes tell of places, by their numbers.
    std::map<int, std::pair<side, side>> places;
    std::optional<std::vector<shown_letters>> saved; // the text of the file

    std::vector<stretch> now;  // the letters before anything is undone
    std::optional<side> point; // where it is to be then
    std::vector<int> wanted_extents;
    std::vector<int> row; // all stretches in the order of the text
    std::vector<edit> edits;

public:
    explicit history(const buffer* b) : b(b) {}
    void read(Lisp_Object from, Lisp_Object to, Lisp_Object saved_state, bool up_to_saved_state);
    void replay();
    void undo();
    int size() const;
    bool knows_saved_text() const { return saved.has_value(); }
    Lisp_Object records(Lisp_Object saved_state) const;

private:
    void put_deletions_first();
    template <class Visit> void visit_stretches(const part& p, Visit visit) const;

    side side_at(int position);
    void replay_deletion(int number);
    void replay_insertion(int number);
    bool bring_back(int number, int start, Lisp_Object piece);
    void add_new(int number, int start, int size);
    void move_to(int start, int s);
    std::vector<shown_letters> shown() const;

    void undo_wanted_changes();
    bool undo_insertion(const change& c);
    bool undo_deletion(int number);
    void keep_lines_whole();
    void find_edits();
    Lisp_Object records_of_text(Lisp_Object rest) const;
    Lisp_Object records_of_places(Lisp_Object rest) const;
};

int first_of(Lisp_Object range)
{
    return std::max(1, unbox_int(car_of(range)));
}
int size_of(Lisp_Object range)
{
    return std::max(0, unbox_int(cdr_of(range)) - first_of(range));
}
int place_of(Lisp_Object deletion)
{
    return std::max(1, std::abs(unbox_int(cdr_of(deletion))));
}

bool has_two_integers(Lisp_Object list)
{
    return is_cons(list) && is_integer(car_of(list)) && is_cons(cdr_of(list)) &&
           is_integer(car_of(cdr_of(list)));
}

bool kind_of(Lisp_Object record, change_kind* kind)
{
    if (record == nil)
        *kind = change_kind::boundary;
    else if (is_integer(record))
        *kind = change_kind::point;
    else if (is<extent>(record))
        *kind = change_kind::extent;
    else if (!is_cons(record))
        return false;
    else if (car_of(record) == t && is_cons(cdr_of(record)))
        *kind = change_kind::saved_state;
    else if (is_string(car_of(record)) && is_integer(cdr_of(record)))
        *kind = change_kind::deletion;
    else if (is_integer(car_of(record)) && is_integer(cdr_of(record)))
        *kind = change_kind::insertion;
    else if (is<extent>(car_of(record)) && has_two_integers(cdr_of(record)))
        *kind = change_kind::extent;
    else
        return false;
    return true;
}

// Take the changes from the buffer's list; those from the cell FROM to the cell TO are to be undone.
// Older ones matter only if something that they have deleted was brought back since, or for the text
// that the cell SAVED_STATE tells of.
void history::read(Lisp_Object from, Lisp_Object to, Lisp_Object saved_state,
                   bool up_to_saved_state)
{
    int64_t size = b->text->end_char - 1;
    bool wanted = false, enough = false;
    std::unordered_set<uint32_t> awaited;
    Lisp_Object cell = b->undo_list;
    for (int left = unbox_int(safe_length(cell)); left > 0; --left, cell = cdr_of(cell)) {
        if (cell == from)
            wanted = true;
        if (cell == to) {
            wanted = false;
            enough = true;
        }
        if (enough && car_of(cell) == nil && awaited.empty() && !up_to_saved_state)
            break;
        if (cell == saved_state)
            up_to_saved_state = false;
        change c{change_kind::boundary, car_of(cell), false, wanted};
        if (c.record == undo_program_mark() || !kind_of(c.record, &c.kind))
            continue;
        if (c.kind == change_kind::saved_state)
            c.wanted = cell == saved_state;
        Lisp_Object older = cdr_of(cell);
        c.by_program = is_cons(older) && car_of(older) == undo_program_mark();
        if (c.kind == change_kind::insertion) {
            size -= size_of(c.record);
            for (Lisp_Object pieces = undo_origin(c.record); is_cons(pieces);
                 pieces = cdr_of(pieces))
                awaited.insert(car_of(car_of(pieces)).word);
        } else if (c.kind == change_kind::deletion) {
            c.start = place_of(c.record);
            size += as_string(car_of(c.record)).size;
            awaited.erase(c.record.word);
        }
        changes.push_back(std::move(c));
    }
    std::reverse(changes.begin(), changes.end());
    put_deletions_first();
    if (size > 0)
        order.add(int(size), none, order.behind(0));
}

// Where a letter is overwritten, or that is undone, one comes before the other goes. The other way
// round is the same, and as in all other commands then.
void history::put_deletions_first()
{
    for (size_t n = 1; n < changes.size(); ++n) {
        change &insertion = changes[n - 1], &deletion = changes[n];
        if (insertion.kind != change_kind::insertion || deletion.kind != change_kind::deletion ||
            insertion.by_program != deletion.by_program || undo_origin(insertion.record) == t ||
            first_of(insertion.record) + size_of(insertion.record) != deletion.start ||
            (n + 1 < changes.size() && changes[n + 1].kind == change_kind::insertion &&
             undo_origin(changes[n + 1].record) == t)) // a replacement
            continue;
        deletion.start = first_of(insertion.record);
        std::swap(insertion, deletion);
    }
}

// ---- Going through the changes

// VISIT gets each stretch that the letters of P are by now, and how many of them are before it.
template <class Visit> void history::visit_stretches(const part& p, Visit visit) const
{
    for (int s = p.stretch, passed = 0; passed < p.size && s != none; s = order.all[s].rest) {
        visit(s, passed);
        passed += order.all[s].size;
    }
}

side history::side_at(int position)
{
    int s = order.before(order.behind(position - 1));
    return s == none ? side{} : side{{s, order.all[s].size, none, none}, true};
}

void history::replay()
{
    for (int n = 0; n < int(changes.size()); ++n) {
        change& c = changes[n];
        if (c.kind == change_kind::deletion) {
            replay_deletion(n);
        } else if (c.kind == change_kind::insertion) {
            replay_insertion(n);
        } else if (c.kind == change_kind::boundary) {
            command = n;
        } else if (!c.wanted) {
            continue;
        } else if (c.kind == change_kind::point) {
            places[n].first = side_at(unbox_int(c.record));
        } else if (c.kind == change_kind::extent && is_cons(c.record)) {
            Lisp_Object ends = cdr_of(c.record);
            places[n] = {side_at(unbox_int(car_of(ends))),
                         side_at(unbox_int(car_of(cdr_of(ends))))};
        } else if (c.kind == change_kind::saved_state) {
            saved = shown();
        }
    }
}

void history::replay_deletion(int number)
{
    change& c = changes[number];
    int start = c.start, size = as_string(car_of(c.record)).size;
    if (number + 1 < int(changes.size())) {
        const change& next = changes[number + 1];
        if (next.kind == change_kind::insertion && undo_origin(next.record) == t &&
            first_of(next.record) == start && size_of(next.record) == size)
            c.kind = change_kind::replacement;
    }
    deletions[c.record.word] = number;
    order.behind(start - 1 + size);
    letter_order::place place = order.behind(start - 1);
    int passed = 0;
    for (int s; passed < size && (s = order.here_at(place)) != none; ++place.index) {
        stretch& letters = order.all[s];
        int old_look = letters.look;
        if (c.kind == change_kind::replacement) {
            letters.look = number;
        } else {
            order.set_here(s, false);
            letters.deletion = number;
            letters.offset = passed;
        }
        c.parts.push_back({s, letters.size, old_look, letters.look});
        passed += letters.size;
    }
}

void history::replay_insertion(int number)
{
    const change& c = changes[number];
    int start = first_of(c.record), end = start + size_of(c.record);
    if (start == end || (number > 0 && changes[number - 1].kind == change_kind::replacement))
        return;
    std::vector<Lisp_Object> pieces; // the last ones first
    for (Lisp_Object rest = undo_origin(c.record); is_cons(rest); rest = cdr_of(rest))
        pieces.push_back(car_of(rest));
    for (; !pieces.empty(); pieces.pop_back()) {
        int size = unbox_int(cdr_of(cdr_of(pieces.back())));
        if (!bring_back(number, start, pieces.back()))
            add_new(number, start, size);
        start += size;
    }
    if (start < end)
        add_new(number, start, end - start);
}

void history::add_new(int number, int start, int size)
{
    std::vector<part>& parts = changes[number].parts;
    letter_order::place place = order.behind(start - 1);
    // What a command has put in the place of a text stands behind that.
    if (const change* last = number > 0 ? &changes[number - 1] : nullptr;
        last && last->kind == change_kind::deletion && last->start == start &&
        !last->parts.empty() && parts.empty()) {
        place = order.place_of(last->parts.back().stretch);
        ++place.index;
    }
    parts.push_back({order.add(size, number, place), size, none, none});
}

// Text that comes back to START may have been moved there (keep_lines_whole), together with what was
// gone in front of it.
void history::move_to(int start, int s)
{
    letter_order::place place = order.behind(start - 1);
    if (order.at(place) == s)
        return;
    int before = order.letters_before(s);
    if (before == start - 1)
        return;
    std::vector<int> moved;
    for (int other = s; other != none && !order.all[other].here &&
                        (other == s || order.all[other].deletion < command);
         other = order.before(order.place_of(other)))
        moved.push_back(other);
    for (int other : moved)
        order.take_out(other);
    place = order.behind(start - 1);
    if (before >= start)
        for (int other; (other = order.at(place)) != none && !order.all[other].here;)
            ++place.index;
    for (int other : moved)
        order.put(other, place); // each one in front of the last
}

// Let letters be here again that the insertion has brought back, as PIECE of its origin tells. False:
// nothing is known of them any more.
bool history::bring_back(int number, int start, Lisp_Object piece)
{
    auto found = deletions.find(car_of(piece).word);
    if (found == deletions.end())
        return false;
    int from = unbox_int(car_of(cdr_of(piece))), to = from + unbox_int(cdr_of(cdr_of(piece))),
        passed = 0;
    std::vector<part> back;
    for (const part& p : changes[found->second].parts)
        for (int s = p.stretch, end = passed + p.size; passed < end && passed < to;
             passed += order.all[s].size, s = order.all[s].rest) {
            for (int border : {from - passed, to - passed})
                if (0 < border && border < order.all[s].size)
                    order.split(s, border);
            if (passed < from)
                continue;
            if (order.all[s].here)
                return false;
            back.push_back({s, order.all[s].size, order.all[s].look, p.old_look});
        }
    if (passed < to)
        return false;
    for (const part& p : back) {
        move_to(start, p.stretch);
        order.set_here(p.stretch, true);
        order.all[p.stretch].look = p.look;
        start += p.size;
        changes[number].parts.push_back(p);
    }
    return true;
}

std::vector<shown_letters> history::shown() const
{
    std::vector<shown_letters> result;
    for (int s : row.empty() ? order.in_a_row() : row) {
        const stretch& letters = order.all[s];
        if (!letters.here)
            continue;
        if (!result.empty() && result.back().look == letters.look &&
            result.back().first + result.back().size == letters.first)
            result.back().size += letters.size;
        else
            result.push_back({letters.first, letters.size, letters.look});
    }
    return result;
}

// ---- Undoing

// False: none of its letters are here.
bool history::undo_insertion(const change& c)
{
    bool undone = false;
    for (const part& p : c.parts)
        visit_stretches(p, [&](int s, int) {
            stretch& letters = order.all[s];
            if (letters.look == p.look)
                letters.look = p.old_look;
            undone |= letters.here;
            letters.here = false;
            if (now[s].here)
                letters.deletion = none;
        });
    return undone;
}

// False: its letters are here, or a program has deleted them.
bool history::undo_deletion(int number)
{
    const change& c = changes[number];
    bool replaced = c.kind == change_kind::replacement, undone = false;
    int passed = 0;
    for (const part& p : c.parts) {
        visit_stretches(p, [&](int s, int offset) {
            stretch& letters = order.all[s];
            if (replaced ? !letters.here || letters.look != p.look
                         : letters.here ||
                               (letters.deletion != none && changes[letters.deletion].by_program))
                return;
            if (replaced)
                letters.look = p.old_look;
            if (letters.look == p.old_look) {
                letters.deletion = number;
                letters.offset = passed + offset;
            }
            letters.here = undone = true;
        });
        passed += p.size;
    }
    return undone;
}

void history::undo_wanted_changes()
{
    bool own = false;
    for (int n = int(changes.size()) - 1; n >= 0; --n) {
        const change& c = changes[n];
        if (!c.wanted)
            continue;
        if (c.kind == change_kind::point) { // it belongs to the change behind it
            if (own)
                point = places[n].first;
            continue;
        }
        if (c.kind == change_kind::boundary || c.kind == change_kind::saved_state)
            continue;
        own = !c.by_program;
        if (!own)
            continue;
        if (c.kind == change_kind::extent) {
            wanted_extents.push_back(n);
        } else if (c.kind == change_kind::insertion) {
            if (undo_insertion(c))
                point = side{c.parts.front(), false};
        } else if (undo_deletion(n)) {
            bool behind = unbox_int(cdr_of(c.record)) < 0;
            point = side{behind ? c.parts.back() : c.parts.front(), behind};
        }
    }
}

// Text that comes back stands behind what programs have written in its place, but not between a line
// and its end.
void history::keep_lines_whole()
{
    std::vector<int> starts(order.all.size());
    int place = 1;
    for (int s : row) {
        starts[s] = place;
        place += now[s].here ? now[s].size : 0;
    }
    auto ends_line = [&](int s) {
        const stretch& letters = order.all[s];
        if (int end = starts[s] + letters.size; now[s].here) // what was not recorded may be missing
            return end <= b->text->end_char && text_byte(b, end - 1) == '\n';
        const lisp_string& text = as_string(car_of(changes[letters.deletion].record));
        return text.data[letters.offset + letters.size - 1] == '\n';
    };
    auto last_here = [&](size_t start, size_t end) {
        while (end > start && !order.all[row[end - 1]].here)
            --end;
        return end > start ? row[end - 1] : none;
    };
    for (size_t start = 0, end; start < row.size(); start = end + 1) {
        bool comes_back = false;
        int gone = none;
        for (end = start; end < row.size() && !now[row[end]].here; ++end) {
            comes_back |= order.all[row[end]].here;
            gone = std::max(gone, now[row[end]].deletion);
        }
        if (!comes_back)
            continue;
        size_t written = start;
        while (written > 0 && now[row[written - 1]].born > gone)
            --written;
        int last = last_here(written, start);
        if (last == none || !ends_line(last))
            continue;
        int earlier = last_here(0, written);
        if (earlier != none && !ends_line(earlier))
            std::rotate(row.begin() + std::ptrdiff_t(written), row.begin() + std::ptrdiff_t(start),
                        row.begin() + std::ptrdiff_t(end));
    }
}

// From the beginning of the text to its end, all in places of the text that there is.
void history::find_edits()
{
    int place = 1;
    for (int s : row) {
        const stretch &letters = order.all[s], &old = now[s];
        bool changes_look =
            letters.here && old.here && letters.look != old.look && letters.deletion != none;
        edit* last = edits.empty() ? nullptr : &edits.back();
        if (letters.here && (!old.here || changes_look)) {
            if (last && last->start == place && last->deletion == letters.deletion &&
                last->offset + last->size == letters.offset)
                last->size += letters.size;
            else
                edits.push_back({place, place, letters.deletion, letters.offset, letters.size});
            last = &edits.back();
        }
        if (old.here && (!letters.here || changes_look)) {
            if (last && last->end == place && (last->deletion == none || last->start == place))
                last->end += letters.size;
            else
                edits.push_back({place, place + letters.size});
        }
        place += old.here ? letters.size : 0;
    }
}

// In front of REST, and the last one first: so the others find their places. Text comes back before
// the one in its place goes: who is right behind that, as in the next column of a table, stays there.
Lisp_Object history::records_of_text(Lisp_Object rest) const
{
    Lisp_Object deletions = nil; // to be kept: copying properties may run Lisp
    gc_protect guard(rest, deletions);
    for (const edit& e : edits)
        if (e.deletion != none)
            deletions = cons(changes[e.deletion].record, deletions);
    for (const edit& e : edits) {
        if (e.start < e.end)
            rest = cons(cons(box_int(e.start + e.size), box_int(e.end + e.size)), rest);
        if (e.deletion == none)
            continue;
        Lisp_Object deletion = changes[e.deletion].record, text = car_of(deletion);
        if (e.size != as_string(text).size)
            text = substring(text, box_int(e.offset), box_int(e.offset + e.size));
        rest = cons(cons(text, box_int(e.start)), rest);
        undo_set_origin(car_of(rest),
                        list_of_one(cons(deletion, cons(box_int(e.offset), box_int(e.size)))));
    }
    return rest;
}

// Where extents and point are to be once the text has changed.
Lisp_Object history::records_of_places(Lisp_Object rest) const
{
    std::vector<int> starts(order.all.size());
    int end = 1;
    for (int s : row) {
        starts[s] = end;
        end += order.all[s].here ? order.all[s].size : 0;
    }
    auto place_of_side = [&](const side& wanted) {
        int place = wanted.letters.stretch == none ? 1 : starts[wanted.letters.stretch];
        if (wanted.behind)
            visit_stretches(wanted.letters, [&](int s, int) {
                place = starts[s] + (order.all[s].here ? order.all[s].size : 0);
            });
        return box_int(place);
    };
    if (point)
        rest = cons(place_of_side(*point), rest);
    for (auto n = wanted_extents.rbegin(); n != wanted_extents.rend(); ++n) {
        Lisp_Object record = changes[*n].record;
        if (is_cons(record))
            record = list_of_three(car_of(record), place_of_side(places.at(*n).first),
                                   place_of_side(places.at(*n).second));
        rest = cons(record, rest);
    }
    return rest;
}

void history::undo()
{
    now = order.all;
    undo_wanted_changes();
    row = order.in_a_row();
    keep_lines_whole();
    find_edits();
}

// That of the text once the changes are undone.
int history::size() const
{
    int size = b->text->end_char - 1;
    for (const edit& e : edits)
        size += e.size - (e.end - e.start);
    return size;
}

Lisp_Object history::records(Lisp_Object saved_state) const
{
    if (edits.empty() && wanted_extents.empty())
        return nil;
    bool is_saved = saved_state != nil && saved == shown();
    return records_of_text(records_of_places(is_saved ? list_of_one(car_of(saved_state)) : nil));
}

// The cell of B's list that tells of the text of its file, and how many letters that had.
std::pair<Lisp_Object, int64_t> find_saved_state(const buffer* b)
{
    int64_t size = b->text->end_char - 1;
    Lisp_Object cell = b->undo_list;
    for (int left = unbox_int(safe_length(cell)); left > 0; --left, cell = cdr_of(cell)) {
        change_kind kind;
        Lisp_Object record = car_of(cell);
        if (!kind_of(record, &kind))
            continue;
        if (kind == change_kind::insertion)
            size -= size_of(record);
        else if (kind == change_kind::deletion)
            size += as_string(car_of(record)).size;
        else if (kind == change_kind::saved_state && undo_tells_of_file(b, record))
            return {cell, size};
    }
    return {nil, 0};
}

} // namespace

// (changes-to-undo RECORDS END)
// Return the records for `primitive-undo' that take back a part of `buffer-undo-list'.
// That part begins with RECORDS and ends before END. What programs have changed in it stays.
// Return nil if nothing is left to be taken back.
static Lisp_Object changes_to_undo(Lisp_Object records, Lisp_Object end)
{
    const buffer* b = current_buffer_record;
    auto [saved_state, saved_size] = find_saved_state(b);
    for (bool up_to_saved_state : {false, true}) {
        history changes(b);
        changes.read(records, end, saved_state, up_to_saved_state);
        changes.replay();
        changes.undo();
        // Programs may have taken back what they had changed since the text was saved.
        if (up_to_saved_state || saved_state == nil || changes.knows_saved_text() ||
            changes.size() != saved_size)
            return changes.records(saved_state);
    }
    return nil;
}

constinit primitive letter_history_primitives[] = {
    {"changes-to-undo", changes_to_undo},
};

void define_letter_history_primitives()
{
    define_primitives(letter_history_primitives);
}
