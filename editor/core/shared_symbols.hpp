// Symbols for all modules, each interned once.
#pragma once

#include "core/define.hpp"

extern constinit struct shared_symbols {
    symbol_global dash{"-"}, actually_requested{"actually-requested"}, after{"after"}, all{"all"},
        assoc{"assoc"}, at{"at"}, autodetect{"autodetect"}, bad_variable{"bad-variable"},
        before{"before"}, binary{"binary"}, black{"black"}, boolean{"boolean"}, bottom{"bottom"},
        buffer{"buffer"}, button{"button"}, case_{"case"}, category{"category"}, channel{"channel"},
        char_{"char"}, character{"character"}, chars{"chars"}, char_table{"char-table"},
        color{"color"}, columns{"columns"}, command{"command"}, console{"console"},
        critical{"critical"}, data{"data"}, dead{"dead"}, default_{"default"}, delete_{"delete"},
        delq{"delq"}, device{"device"}, dimension{"dimension"}, display{"display"},
        doc_string{"doc-string"}, dynarr_overhead{"dynarr-overhead"}, eq{"eq"}, equal{"equal"},
        eql{"eql"}, eval{"eval"}, extents{"extents"}, face{"face"}, font{"font"}, frame{"frame"},
        function{"function"}, gap_overhead{"gap-overhead"}, generic{"generic"},
        geometry{"geometry"}, global{"global"}, height{"height"}, highlight{"highlight"}, id{"id"},
        image{"image"}, info{"info"}, integer{"integer"}, inherit{"inherit"}, internal{"internal"},
        key{"key"}, key_assoc{"key-assoc"}, keyboard{"keyboard"}, keymap{"keymap"}, left{"left"},
        list{"list"}, magic{"magic"}, malloc_overhead{"malloc-overhead"}, markers{"markers"},
        max{"max"}, memory{"memory"}, menubar{"menubar"}, message{"message"},
        modifiers{"modifiers"}, motion{"motion"}, name{"name"}, none{"none"}, nothing{"nothing"},
        notice{"notice"}, object{"object"}, only{"only"}, other{"other"}, path{"path"},
        pointer{"pointer"}, print{"print"}, process{"process"}, provide{"provide"},
        rassoc{"rassoc"}, rassq{"rassq"}, require{"require"}, return_{"return"}, reverse{"reverse"},
        right{"right"}, search{"search"}, simple{"simple"}, space{"space"}, specifier{"specifier"},
        stream{"stream"}, string{"string"}, symbol{"symbol"}, syntax{"syntax"}, text{"text"},
        timeout{"timeout"}, timestamp{"timestamp"}, toolbar{"toolbar"}, top{"top"}, tty{"tty"},
        type{"type"}, undefined{"undefined"}, unimplemented{"unimplemented"},
        value_assoc{"value-assoc"}, vector{"vector"}, warning{"warning"}, white{"white"},
        width{"width"}, window{"window"}, window_system{"window-system"}, x{"x"}, y{"y"};
} shared;
