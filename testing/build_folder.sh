# Shared by ./run and ./check, which source this file from the top of the tree.

# Locks build/ until release_build or the end of the script. Waits while another run has the lock.
lock_build() {
    mkdir -p build && touch build/lock || {
        echo "You cannot write to build/: use your own copy of the tree" >&2
        exit 1
    }
    trap release_build EXIT
    # Without this, dash skips the EXIT trap after a signal, and bash may run the next command.
    # The kill also ends a loop that runs this script: after an exit, the loop would go on.
    trap 'release_build; trap - EXIT INT; kill -INT $$; exit 130' HUP INT
    exec 9>build/lock
    flock -n 9 || {
        echo "Waiting for another build ..." >&2
        flock 9
    }
    # If the tree was moved or copied, this empties build/: its files refer to the old path.
    home=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' build/CMakeCache.txt 2>/dev/null || :)
    [ -z "$home" ] || [ "$home" -ef . ] || find build -mindepth 1 ! -path build/lock -delete
}

# Unlocks build/. If root has built, gives the files to the owner of the tree, who may build next.
release_build() {
    [ "$(id -u)" -ne 0 ] || chown -R --reference=. build
    exec 9>&-
}

# Prints the packages of packages.txt that are missing.
missing_packages() {
    # gcc-multilib would remove cross compilers. The package for one version of gcc does not.
    gcc=$(apt-cache depends gcc 2>/dev/null | sed -n 's/.* \(gcc-[0-9]*\)$/\1/p')
    for package in $(sed "s/#.*//; s/^gcc-multilib/${gcc:-gcc}-multilib/" packages.txt | awk 'NF {print $1}'); do
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q ' installed$' || printf ' %s' "$package"
    done
}

# Installs the missing packages. A copy of the list in build/ records that all of them are
# installed, so that later runs skip this.
install_packages() {
    cmp -s packages.txt build/packages.installed && return
    missing=$(missing_packages)
    if [ -n "$missing" ]; then
        as_root=
        if [ "$(id -u)" -ne 0 ]; then
            command -v sudo >/dev/null || {
                echo "Run this once as root, or install sudo. Missing packages:$missing" >&2
                exit 1
            }
            as_root=sudo
        fi
        echo "Installing missing Debian packages, up to 1 GB; the first time takes minutes ..." >&2
        # A single broken source makes the update fail. The packages may still come from the others.
        $as_root sh -c '. testing/build_folder.sh
            apt-get update
            DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600 \
                install -y --no-install-recommends --no-remove $(missing_packages)' >build/packages.log 2>&1 || {
            cat build/packages.log >&2
            echo "These packages could not be installed:$missing" >&2
            exit 1
        }
    fi
    cp packages.txt build/packages.installed
}
