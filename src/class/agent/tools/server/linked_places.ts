/**
 * Parts of scripts that find out where links below a folder lead. Searches don't follow them, because the
 * person's yes is to a path. The model is told of these places, and can look there itself.
 */

/**
 * Prints the files and folders outside `$path` that links below it lead to, each once, with the system's own
 * last. A link into a closed folder is named itself, as whoever opens it hears the reason. The script ends
 * when nobody reads on, since following all links of a whole disk would take long.
 */
export const LINKED_PLACES = `[ "$path" = / ] || find "$path" -xdev -type l -print0 | xargs -0 -r -n 50 realpath 2>&1 | {
told='
'
system=
while IFS= read -r place; do
case $place in
realpath:*': Permission denied')
place=\${place#realpath: }; place=\${place%: *}
place=\${place#\\'}; place=\${place%\\'} ;;
"\${path%/}"/* | realpath:*) continue ;;
*) [ -f "$place" ] || [ -d "$place" ] || continue ;;
esac
case $told in *"
$place
"*) continue ;; esac
told="$told$place
"
case $place in
/usr/local/*) ;;
/usr/* | /lib/* | /lib64/* | /proc/*) system="$system$place
"; continue ;;
esac
printf '%s\\n' "$place"
done
printf %s "$system"
}`;

/**
 * Prints the links below `$path` that lead to a folder outside it, each ended by a NUL. `tests` limit where
 * they are looked for.
 */
export const linkedFolders = (tests: string) =>
  `find -H "$path" ${tests} -type l -xtype d -exec sh -c 'root=$(cd -P -- "$1" && pwd)
shift
for link; do
case $(cd -P -- "$link" && pwd)/ in "\${root%/}"/*) ;; *) printf "%s\\\\0" "$link" ;; esac
done' sh "$path" {} +`;
