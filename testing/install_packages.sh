# install_packages, which ./run and ./check share; they source this file from the top of the tree.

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
        echo "Installing Debian packages:$missing" >&2
        as_root=
        [ "$(id -u)" -eq 0 ] || as_root=sudo
        $as_root apt-get update -qq >&2 &&
            $as_root env DEBIAN_FRONTEND=noninteractive \
                apt-get install -y -qq --no-install-recommends $missing >&2 || {
            echo "These packages could not be installed:$missing" >&2
            exit 1
        }
    fi
    mkdir -p build
    cp packages.txt build/packages.installed
}
