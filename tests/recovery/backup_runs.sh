#!/usr/bin/env bash
# examples/backup, killed at any of its steps, leaves a database that the next run restores whole. TALVEN names the
# installation.
set -eu
[ -x "${TALVEN:-}/bin/zorspl" ] || exit 77
backup="$(cd "$(dirname "$0")/../../examples" && pwd)/backup"
work=$(mktemp -d /var/tmp/backup.XXXXXX)  # zorroll passes over /tmp
trap 'rm -rf "$work"' EXIT
unset TMPDIR
export HOME="$work/Zoë's home" PATH="$TALVEN/bin:$PATH"
log=$work/log
mkdir -p "$HOME" "$work/steps" "$work/data of Zoë"
cd "$work/data of Zoë"
chmod 2770 .
: > "$log"
printf 'logfile=%s\nlogging=yes\n' "$log" > .zor_db
cat > "$work/store.spl" <<'end'
FIELD k PIC 9(9)
OBJECT numbers TYPE INDEXED FILE "numbers" RECORD k END-RECORD KEY k
PROCEDURE main
  OPEN numbers CREATE PERMANENT
  SET k = param-count INSERT numbers
END-PROCEDURE
end
(cd "$work" && zorcmp -ln store)

# Before the program number KILL_AT that the script starts, all are killed.
cat > "$work/steps/step" <<'end'
#!/usr/bin/env bash
[ "$KILL_AT" -gt "$(wc -l < "$STEPS")" ] || kill -9 0
echo "${0##*/}" >> "$STEPS"
PATH=${PATH#*:} exec "${0##*/}" "$@"
end
chmod +x "$work/steps/step"
for program in chmod cp mv tar sed zorroll; do ln -s step "$work/steps/$program"; done
ln -s "$(command -v true)" "$work/steps/sync"
export STEPS=$work/done
killed() { # N COMMAND...: fails when the command ends before
    : > "$STEPS"
    ! { KILL_AT=$1 PATH=$work/steps:$PATH setsid -w "${@:2}"; } > "$work/said" 2>&1
}
restored() { # AFTER-WHAT
    "$backup" -r > "$work/said" 2>&1 && cmp numbers.dat "$work/wanted" && [ "$(stat -c %a .)" = 2770 ] && return
    echo "$1, before step $step ($(tail -n 1 "$STEPS")):"
    cat "$work/said"
    ls -laR . "$HOME"
    exit 1
}
zorspl -b ../store
"$backup" "$log"
for ((step = 1; step < 50; ++step)); do
    zorspl -b ../store
    killed $step "$backup" "$log" || break
    zorspl -b ../store
    cp numbers.dat "$work/wanted"
    restored "a killed backup"
done
[ $step -gt 7 ] && [ $step -lt 50 ]
for ((step = 1; step < 50; ++step)); do
    zorspl -b ../store
    cp numbers.dat "$work/wanted"
    killed $step "$backup" -r || break
    restored "a killed restore"
done
[ $step -gt 7 ] && [ $step -lt 50 ]

# A program that is in a transaction can still take it back.
export backup log
echo '"$backup" "$log" 2> ../said' > "$work/try"
sed 's/  SET.*/  BEGIN WORK & COMMAND "sh" PARAMETERS "..\/try" ROLLBACK WORK/' "$work/store.spl" > "$work/undo.spl"
(cd "$work" && zorcmp -ln undo)
zorspl -b ../undo
cp numbers.dat "$work/wanted"
grep -q "transaction is open (.*process" "$work/said"
restored "a backup in a transaction"

# A form that stays open may go on behind the backup.
sed 's/  SET.*/  SET k = 7001 INSERT numbers COMMAND "sh" PARAMETERS "..\/try" SET k = 7002 INSERT numbers/' \
    "$work/store.spl" > "$work/form.spl"
(cd "$work" && zorcmp -ln form)
zorspl -b ../form
cp numbers.dat "$work/wanted"
[ ! -s "$work/said" ]
restored "a backup under an open form"

# What a program does from elsewhere would be missing.
mkdir "$work/elsewhere"
sed 's/"numbers"/"..\/data of Zoë\/numbers"/; s/SET k = 7002.*//; s/7001/7003/' "$work/form.spl" > "$work/far.spl"
echo 'cd "../data of Zoë" && "$backup" "$log" 2> ../said' > "$work/try"
(cd "$work" && zorcmp -ln far && cd elsewhere && zorspl -b ../far)
grep -q "numbers' is changed from another directory" "$work/said"
cp numbers.dat "$work/wanted"

# Folders come back with those below, but no link, and new files with their modes whatever the umask is.
mkdir -p reports/deep
echo mine > "$HOME/secret"
ln -s "$HOME/secret" reports/deep/.zor_db
ln -s "$HOME" reports/letters
sed 's/"numbers"/"reports\/deep\/.new"/' "$work/store.spl" > "$work/deep.spl"
sed 's/"numbers"/"late"/' "$work/store.spl" > "$work/late.spl"
(cd "$work" && zorcmp -ln deep && zorcmp -ln late)
zorspl -b ../deep
"$backup" "$log" reports/
zorspl -b ../deep 1
(umask 007 && zorspl -b ../late)
cp reports/deep/.new.dat "$work/wanted_deep"
(umask 077 && restored "a backup of folders")
cmp reports/deep/.new.dat "$work/wanted_deep"
[ "$(cat "$HOME/secret")" = mine ]
[ ! -e reports/letters ] && [ ! -e reports/deep/.zor_db ]
[ "$(stat -c %a late.dat)" = 660 ]

# A log that was emptied doesn't fit.
: > "$log"
zorspl -b ../store
if "$backup" -r 2> "$work/said"; then exit 1; fi
grep -q "was emptied" "$work/said"
"$backup" "$log" reports
zorspl -b ../store
cp numbers.dat "$work/wanted"
restored "a new log"

# A restore that was killed before it changed anything is not in the way of a backup.
ln -s "$HOME" .restoring-2026-01-01-
killed 2 "$backup" -r
[ "$(stat -c %a .)" = 2700 ]
"$backup" "$log" reports
[ "$(stat -c %a .)" = 2770 ]
restored "a killed restore and a backup"
[ -z "$(ls -d .restoring-*)" ] && [ -e "$HOME/secret" ]

# Nobody may go on changing the files that it moves away.
if flock numbers.idx "$backup" -r 2> "$work/said"; then exit 1; fi
grep -q "numbers.idx is open" "$work/said"

# Nor does it lose what somebody stores while it copies.
mkdir "$work/busy"
printf '#!/usr/bin/env bash\nPATH=${PATH#*:}\ntar "$@" && zorspl -b ../store\n' > "$work/busy/tar"
chmod +x "$work/busy/tar"
if PATH=$work/busy:$PATH "$backup" "$log" 2> "$work/said"; then exit 1; fi
grep -q "somebody has changed data" "$work/said"
cp numbers.dat "$work/wanted"
restored "a backup at work"

# A program that comes while the files are moved away would go on changing the old one.
rm "$work/busy/tar"
cat > "$work/busy/mv" <<'end'
#!/usr/bin/env bash
PATH=${PATH#*:}
if [ -e numbers.idx ] && exec 8< numbers.idx && flock -n 8; then sleep 10 > /dev/null 2>&1 & fi
mv "$@"
end
chmod +x "$work/busy/mv"
if PATH=$work/busy:$PATH "$backup" -r > "$work/said" 2>&1; then exit 1; fi
grep -q "numbers.idx is open" "$work/said"
restored "a program during a restore"
