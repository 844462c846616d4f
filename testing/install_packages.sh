# install_packages, which ./run and ./check share; they source this file from the top of the tree.

# Installs the Debian packages of packages.txt that are missing. A copy of the list in build/ tells
# that all of them were there, so that this takes no time later.
install_packages() {
    cmp -s packages.txt build/packages.installed && return
    mkdir -p build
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
