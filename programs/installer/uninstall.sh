#!/bin/sh
# Takes this installation away, with its settings and what it told desktops and other programs. Users keep their
# own files.
root=lib/quorel/reader
tree=$(dirname "$(readlink -f "$0")")
prefix=${tree%/"$root"}
[ "$prefix/$root" = "$tree" ] && [ -f "$tree/files" ] || { echo "$tree 不是安装目录。" >&2 && exit 1; }
if [ "$(id -u)" != 0 ] && ! [ -w "$tree" ]; then
    command -v pkexec >/dev/null || { echo "无法改动 $prefix，请由管理员执行。" >&2 && exit 1; }
    exec pkexec sh "$tree/uninstall"
fi
exec 9<"$prefix/lib/quorel" && flock 9 || exit 1
cd "$prefix" || exit 1

files=$(cat "$tree/files")
rm -rf "$tree" "$prefix"/lib/quorel/.new-*
echo "$files" | while IFS= read -r file; do
    rm -f "$file"
done
update-desktop-database share/applications 2>/dev/null
update-mime-database share/mime 2>/dev/null
gtk-update-icon-cache --quiet --ignore-theme-index share/icons/hicolor 2>/dev/null

# Indexes of nothing, and folders that are empty now.
[ "$(ls -A share/applications 2>/dev/null)" = mimeinfo.cache ] && rm share/applications/mimeinfo.cache
[ -d share/mime ] && [ -z "$(ls -A share/mime/packages 2>/dev/null)" ] && rm -rf share/mime
[ -z "$(find share/icons/hicolor -type f ! -name icon-theme.cache 2>/dev/null)" ] &&
    rm -f share/icons/hicolor/icon-theme.cache
rmdir lib/quorel
echo "$files" | sed -n 's|^\([^/]*\)/\(.*\)/[^/]*$|\1 \2|p' | sort -u | while read -r top folder; do
    (cd "$top" && rmdir -p "$folder") 2>/dev/null # a prefix keeps its bin/ and share/
done
exit 0
