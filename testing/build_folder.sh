# What ./run and ./check share; they source this file from the top of the tree.

# Waits for other runs of them, which work in build/, too, until release_build or the end.
lock_build() {
    mkdir -p build && touch build/lock || {
        echo "build/ has to be yours: if another user has made it, remove it" >&2
        exit 1
    }
    trap release_build EXIT
    # By itself dash would end without the other trap, and bash go on when a builder has caught the signal.
    trap 'exit 130' HUP INT
    exec 9>build/lock
    flock -n 9 || {
        echo "Waiting for another build ..." >&2
        flock 9
    }
    # In a folder that was moved or copied, CMake would fail, or go on with the sources of the old place.
    home=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' build/CMakeCache.txt 2>/dev/null || :)
    [ -z "$home" ] || [ "$home" -ef . ] || find build -mindepth 1 ! -path build/lock -delete
}

# What root has built can be built on by the folder's owner.
release_build() {
    [ "$(id -u)" -ne 0 ] || chown -R --reference=. build
    exec 9>&-
}

# Installs the Debian packages of packages.txt that are missing. A copy of the list in build/ tells
# that all of them were there, so that this takes no time later.
install_packages() {
    cmp -s packages.txt build/packages.installed && return
    missing=
    for package in $(sed 's/#.*//' packages.txt | awk 'NF {print $1}'); do
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q ' installed$' ||
            missing="$missing $package"
    done
    if [ -n "$missing" ]; then
        as_root=
        if [ "$(id -u)" -ne 0 ]; then
            command -v sudo >/dev/null || {
                echo "Run this once as root, or install sudo" >&2
                exit 1
            }
            as_root=sudo
        fi
        echo "Fetching $(echo "$missing" | wc -w) Debian packages, up to 920 MB; the first time takes minutes ..." >&2
        {
            $as_root apt-get update &&
                $as_root env DEBIAN_FRONTEND=noninteractive \
                    apt-get install -y --no-install-recommends $missing
        } >build/packages.log 2>&1 || {
            cat build/packages.log >&2
            echo "These packages could not be installed:$missing" >&2
            exit 1
        }
    fi
    cp packages.txt build/packages.installed
}
