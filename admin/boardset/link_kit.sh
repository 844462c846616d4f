#!/bin/sh
# Replaces the kernel configuration commands on a system without them: keeps the files of driver
# modules below /etc/conf, where boardset looks for them, and builds nothing.
#
# boardset-link-kit COMMAND [ARGUMENT...]
# COMMAND is one of idinstall, idcheck, idbuild, idtune, idconfupdate, modadmin and netinfo. IIROOT
# names the root directory of the system.
set -eu
umask 022
kit=${IIROOT%/}/etc/conf
command=$1
shift

# Ends the script if the name of a module or tunable can't be a file name.
check_name() {
    case $1 in
    '' | .* | -* | */*)
        echo "$command: invalid name '$1'" >&2
        exit 2
        ;;
    esac
}

# idinstall [-P PACKAGE] [-a | -u | -d] [-N] [-e] [-k] MODULE: adds or updates the module from the
# files in the current directory, or deletes it.
idinstall() {
    action=add
    while getopts P:audNek option; do
        [ "$option" != d ] || action=delete
    done
    shift $((OPTIND - 1))
    module=${1-}
    check_name "$module"
    rm -rf "$kit/pack.d/$module"
    if [ $action = delete ]; then
        rm -f "$kit/mdevice.d/$module" "$kit/mod.d/$module" "$kit/sdevice.d/$module" \
            "$kit/.sdevice.d/$module"
        return
    fi
    mkdir -p "$kit/mdevice.d" "$kit/sdevice.d" "$kit/.sdevice.d" "$kit/pack.d/$module"
    for piece in *; do
        case $piece in
        Master | System | *.bcfg) ;;
        *) cp -R "$piece" "$kit/pack.d/$module" ;;
        esac
    done
    cp System "$kit/sdevice.d/$module"
    cp System "$kit/.sdevice.d/$module"
    if [ -e Master ]; then cp Master "$kit/mdevice.d/$module"; else : >"$kit/mdevice.d/$module"; fi
}

# idcheck -p | -y MODULE: exits with 1 if there is such a module, else 0.
idcheck() {
    check_name "$2"
    [ ! -e "$kit/mdevice.d/$2" ]
}

# idbuild [-B] [-c] [-M MODULE]...: records that the modules are built.
idbuild() {
    mkdir -p "$kit/mod.d"
    while getopts BcM: option; do
        [ "$option" != M ] || { check_name "$OPTARG" && : >"$kit/mod.d/$OPTARG"; }
    done
}

# idtune -gc NAME: prints the value. idtune -f [-c] NAME VALUE: changes it.
idtune() {
    action=set
    while getopts gfc option; do
        [ "$option" != g ] || action=get
    done
    shift $((OPTIND - 1))
    check_name "${1-}"
    if [ $action = set ]; then
        mkdir -p "$kit/tune.d"
        printf '%s\n' "$2" >"$kit/tune.d/$1"
    elif [ -e "$kit/tune.d/$1" ]; then
        cat "$kit/tune.d/$1"
    else
        echo 0
    fi
}

case $command in
idinstall | idcheck | idbuild | idtune) $command "$@" ;;
idconfupdate | modadmin | netinfo) ;; # nothing to do for these
*)
    echo "$0: unknown command '$command'" >&2
    exit 2
    ;;
esac
