#!/usr/bin/env bash
# The batch queues with two ordinary users, one of them hostile, in an installation of the test's own. Takes root.
set -u
[ -n "${TALVEN:-}" ] && [ "$(id -u)" = 0 ] || exit 77
built=$TALVEN count=${BATCH_STORM:-30}
export TALVEN=$(mktemp -d)
work=$TALVEN/work batch=$TALVEN/batch
"$(dirname "$0")/../../install/configuration.sh" "$TALVEN"
chmod 755 "$TALVEN"
cp "$built"/bin/{zorbatch,zorspl,zorcmp,zorpp} "$TALVEN/bin"
echo nobody:5 >> "$TALVEN/lib/zoruser"
install -d -m 777 "$work" && cd "$work" || exit 1
export PATH=$TALVEN/bin:/usr/bin:/bin
cat > "$TALVEN/bin/zorsendmail" <<END
#!/bin/sh
[ ! -e $work/no_mail ] || exit 1
until [ ! -e $work/locked ]; do sleep 0.05; done
{ echo "to \$* as \$(id -un)\${GREETING:+ with \$GREETING}"; [ "\$1" != -b ] || cat "\$2"; cat; } > $work/letter && cat $work/letter >> $work/mail
END
chmod 755 "$TALVEN/bin/zorsendmail"
failed=0

check() { # WHAT GOT WANTED
    [ "$2" = "$3" ] && return
    printf '%s: got "%s", not "%s"\n' "$1" "$2" "$3"
    failed=1
}
ann() { setpriv --reuid nobody --regid nogroup --clear-groups "$@"; }
eve() { setpriv --reuid daemon --regid daemon --clear-groups "$@"; }
queue() { ann zorbatch -q "$@" | awk '/^Job ID/ { print $3 }'; } # gives the job's number
daemons() { for lock in "$batch"/LOCK_?; do [ -f "$lock" ] && [ -O "$lock" ] && tr -d ' -' < "$lock"; done | sort -u | grep -vx 0; }
await() { # CONDITION: the daemons are made to look, in place of their half minute
    for ((turn = 0; turn < 1200; turn++)); do
        eval "$1" && return
        kill -USR1 $(daemons) 2> /dev/null
        sleep 0.1
    done
    echo "never came: $1"; ls -l "$batch"; cat "$batch/error.log"
    exit 1
}
idle='! find "$batch" -type f -name "[SA][A-Z][0-9]??????" | grep -q .'
mailed() { await "grep -qs '^Job finished' mail && $idle"; cat mail; rm mail; }
trap 'touch "$work/go"; kill $(daemons) 2> /dev/null; rm -rf "$TALVEN"' EXIT
waits='until [ -e go ] || [ ! -e "$PWD" ]; do sleep 0.05; done'

# --- before there is a daemon
check 'root queues nothing' "$(zorbatch -q c true; echo $?)" $'Sorry, super user jobs can not be run in batch\n255'
check 'a stranger queues nothing' "$(eve zorbatch -q c true; echo $?)" \
    $'Sorry, user is not registered in the system - daemon\n255'
for time in 2400 1260 123 12345 1200310227 1200011327; do
    check "hold time $time" "$(ann zorbatch -q c -t $time true | head -n 1)" "Hold time of '$time' is invalid."
done
# Eve takes the names and numbers that a job could get next.
eve sh -c "cd $batch && for number in \$(seq -f %06.0f $(($$ % 996000)) $(($$ % 996000 + 3000))); do
    : > Tmp\$number; echo 4000000000 > HA1\$number; done; chmod 1600 HA1*; mkdir \$(seq -f KEY_nobody.%.0f 0 999)"
check 'a name for each job' "$(ann zorbatch -q c true | grep -c '^Job ID')" 1
ann sh -c "rm $batch/SA1*"
rm -r "$batch"/Tmp* "$batch"/HA1* "$batch"/KEY_nobody.{0..999}
check 'a time gone by' "$(ann zorbatch -q c -t 1200010120 true)" "Hold time of '1200010120' is less than current time"
check 'a line feed' "$(ann zorbatch -q c echo $'a\nb' > /dev/null; echo $?)" 255
check 'no daemon' "$(ann zorbatch -q c -p 2 -o log sh -c 'echo low >> order' | tail -n 1)" \
    'WARNING: Batch queue 0 is not active at present'
high=$(queue c -o log sh -c 'echo high >> order')
held=$(queue c -b 1 -t "$(date -d '3 hours' +%H%M)" -o log sh -c 'echo held >> order')
gone=$(queue c -o log sh -c 'echo cancelled >> order')
check 'managing' "$(ann zorbatch -p 5 "$high"; ann zorbatch -b 0 "$held" 1234567; ann zorbatch -c "$gone"; eve zorbatch -c "$high")" \
    "Job '$high' now has a priority of 5
Job '$held' moved to batch queue 0
Job '1234567' does not exist
Job '$gone' cancelled
You must own or be super user to access job '$high'"
refusals() {
    for option in '-c' '-p 3' '-b 0' '-t 0'; do "$1" zorbatch $option "$2" > /dev/null; printf '%s ' $?; done
}
check 'a refusal is no success' "$(refusals eve "$high"; refusals ann 999999)" \
    '255 255 255 255 255 255 255 255 '
later=$(date -d '4 hours' +%H%M)
ann zorbatch -t "$later" "$held" > /dev/null
check 'held still longer' "$(ann zorbatch -l 0 | grep -c "Held until.* ${later%??}:${later#??}")" 1
check 'the list' "$(ann zorbatch -l 0 | cut -c 15-25,39- | head -n 4)" \
    'STATUS     PRI USER      TYPE     COMMAND
Waiting     5  nobody    Command  sh -c echo high >> order
Waiting     2  nobody    Command  sh -c echo low >> order
Held until  1  nobody    Command  sh -c echo held >> order'
check 'what others see of it' "$(eve zorbatch -l 0 | grep -cE '(Waiting .*[25]|Held until  *1)  nobody    Unknown$')" 3

cp -al "$batch" backup # jobs run all the same
echo daemon:5 >> "$TALVEN/lib/zoruser"
own=$(eve zorbatch -q c true | awk '/^Job ID/ { print $3 }') mark=$(sed -n 3p "$batch"/SA1$(printf %06d "$own"))
eve zorbatch -c "$own" > /dev/null

# --- what a hostile user leaves for the daemon
cp /bin/sleep zorbatch
./zorbatch 600 & stranger=$!
printf '%10d\n' $stranger > "$batch/LOCK_D" && touch -d yesterday "$batch/LOCK_D" # of a daemon that had that id
echo untouched > "$TALVEN/lib/roots"
eve mkdir -m 700 "$batch/KEY_"$'\033]0;owned\nQueues stopped: say zorbatch -r\n.0'
job="$work\n$mark\n0,42,1,\ngroups\nc\n2\nid\n-G\nPATH=/usr/bin\n"
ann sh -c "umask 077 && printf '0\n${job/groups/stolen}' > log_with_lines_of_eves"
eve sh -c "mv log_with_lines_of_eves $batch/SA9000006 && cd $batch && ln -s ../lib/roots error.log && printf '%10d\n' $stranger > LOCK_A && mkdir LOCK_B PID_A SA9000001 &&
    cp LOCK_A PID_B && mkfifo LOCK_C SA9000002 && ln -s /etc/shadow SA9000003 && mkdir AA5$(printf %06d "$high") &&
    printf '0\n$job' > SB1000004 && : > SA9000005 && printf '0\n../${job#/}' > SA9000007 && printf '0\n/\nKEY_eve.0 x\n\n' > SA9000008 && truncate -s 16M SA9000008 && chmod 1600 S??00000[4578]"
zorbatch -s > /dev/null
check 'only root runs a daemon' "$(ann zorbatch -d; echo $?)" $'ERROR: TALVEN batch daemon must run as super user\n255'
check 'the daemon starts' "$(zorbatch -d; echo $?)" 0
await "$idle"
check 'by priority, and not what is held' "$(cat order)" $'high\nlow'
check 'only groups that the owner has' "$(cat groups)" 1
check "a colleague's file that was moved to the jobs" "$(ls stolen 2>&1)" "ls: cannot access 'stolen': No such file or directory"
check "root's file" "$(cat "$TALVEN/lib/roots")" untouched
check 'a foreign process' "$(kill $stranger; echo $?)" 0
check "a folder's name in the log" "$(grep -a owned "$batch/error.log")" \
    "'KEY_?]0;owned?Queues stopped: say zorbatch -r?.0' was made by 'daemon': removed"
check 'false jobs are logged' "$(grep -c A900000 "$batch/error.log")" 6
check 'only the start of a false one is read' "$(grep -c "^'AA9000008' is no job of its owner's" "$batch/error.log")" 1
ln "$batch/error.log" backup # the log goes on
check 'a second daemon' "$(zorbatch -d 0)" $'Daemon already present for batch 0\r\nNo batch queues activated - aborting\r'
ann zorbatch -t 0 "$held" > /dev/null
await 'grep -q held order'

# --- output
mkdir -m 777 sub
job=$(umask 027; GREETING=Grüße ZORBATCHHTML=y queue c -h sub sh -c 'echo $GREETING $(id -un) $PWD $(umask); echo "<12.xml>" >&2; kill $$')
letter=$(mailed)
for line in "The following is the output of batched job $(printf %06d "$job"):" 'Command      : sh -c' "Grüße nobody $work/sub 0027" 'nobody as nobody with Grüße' \
    '*** Job terminated by signal 15 ***' \
    "&lt;<a href=\"talven:%22$work/sub%22%20zorprint%20%2212.xml%22%20%22%22%20%22%22\">12.xml</a>&gt;"; do
    grep -qF "$line" <<< "$letter" || check 'the mail' "$letter" "$line"
done
echo 'PROCEDURE main PARAMETERS n PIC 99 MESSAGE "month " n END-PROCEDURE' > 100.spl
echo 'PROCEDURE main CALL "100" BATCHED PARAMETERS 12 END-PROCEDURE' > later.spl
zorcmp -ln 100 > /dev/null && zorcmp -ln later > /dev/null && chmod a+r ./*.op6
ann zorspl -b later > /dev/null
check 'a 4GL program' "$(mailed | grep -cE '^(to nobody as nobody|Program      : 100 12|month 12)$')" 3
queue c -o failed sh -c 'echo begun; exit 3' > /dev/null
queue c -o killed sh -c 'kill $$' > /dev/null
queue c sh -c 'echo begun; exit 4' > /dev/null
check 'a job that fails' "$(mailed | grep -c '^\*\*\* Job ended with status 4 \*\*\*$') $(cat failed killed | tr -s '\n' ' ')" \
    '1 begun *** Job ended with status 3 *** *** Job terminated by signal 15 *** '
queue c -o /no/where true > /dev/null
check 'an output that fails' "$(mailed | grep -c "^Could not open output log file '/no/where' (errno=2)")" 1
touch locked
queue c sh -c 'truncate -s 1T /proc/$$/fd/1' > /dev/null
queue c -b 1 -o log touch others > /dev/null
await '[ -e others ]' # while the mailer waits for a mailbox
rm locked
kept=$(mailed | sed -n "s/.*The whole output is in '\(.*\)'.*/\1/p")
check 'an endless output' "$(stat -c %s "$kept")" 1099511627776
rm "$kept"
touch no_mail
queue c sh -c 'echo precious; exit 3' > /dev/null
await 'grep -q "stays in" "$batch/error.log"'
kept=$(sed -n "s/.*stays in '\(.*\)'/\1/p" "$batch/error.log")
check 'output that could not be mailed' "$(stat -c '%U %a' "$kept") $(tail -n 3 "$kept" | tr -s '\n' ' ')" \
    'nobody 600 precious *** Job ended with status 3 *** '
check 'the log, of which a backup keeps a link' "$(grep -c A900000 "$batch/error.log")" 6
rm no_mail "$kept"

# --- a job that runs is cancelled from a terminal
job=$(queue c sh -c 'touch begun; exec sleep 600')
await '[ -e begun ]'
eve install -m 1600 /dev/null "$batch/AA1000006"
cancel() { echo y | script -qc "zorbatch -c $1" /dev/null | tr -d '\r' | tail -n 1; }
check 'a file that poses as the running job' "$(cancel 6)" "Don't know process group ID of job - can't kill"
check 'the running job' "$(cancel "$job")" "Job '$job' terminated"
check 'its mail' "$(mailed | grep -c 'terminated by signal 15')" 1

# --- a queue is stopped, and its daemon killed, while a job runs
long=$(queue c sh -c "echo long >> runs; $waits; echo done")
await '[ -e runs ]'
queue c -o log sh -c 'echo next >> runs' > /dev/null
check 'a command line that lacks its job' "$(zorbatch -c > /dev/null; echo $?)" 255
check 'an active job' "$(ann zorbatch -b 1 "$long" || ann zorbatch -c "$long" || echo refused)" \
    "Sorry, job '$long' is already active"$'\n'"Active job '$long' not killed"$'\nrefused'
check 'stop and restart' "$(zorbatch -s 0 1; zorbatch -s 0; zorbatch -l 0 | tail -n 1; zorbatch -r 0 2)" \
    $'Batch 0 stopped\nBatch 1 stopped\nBatch 0 has already been stopped\nBatch queue 0 is currently stopped\nBatch 0 restarted\nBatch 2 is already active'
stopped=$(queue c -b 1 -o log touch ran)
queue c -b 2 -o log touch other > /dev/null
await '[ -e other ]'
check 'a stopped queue' "$(ls ran 2> /dev/null; ann zorbatch -c "$stopped")" "Job '$stopped' cancelled"
zorbatch -s 0 > /dev/null
kill -KILL "$(daemons)"
until zorbatch -l 2 | grep -q 'No daemon'; do sleep 0.05; done
check 'two new daemons' "$(zorbatch -d 0 2 3 | sed -n 1p; zorbatch -r 1)" \
    $'Batch 0 is currently stopped\r\nBatch 1 started'
queue c -b 2 -o log touch another > /dev/null
await '[ -e another ]'
touch go
await 'grep -qs "^Job finished" mail'
zorbatch -r 0 > /dev/null
check 'the new daemon mails the output' "$(mailed | grep -cx done)" 1
check 'and runs the job once' "$(cat runs)" $'long\nnext'

zorbatch -s 1 > /dev/null
queue c -b 1 -o log touch waited > /dev/null
mv "$TALVEN/lib/zoruser" users # an editor may do so while it writes the new one
zorbatch -r 1 > /dev/null
await 'grep -q "waits: lib/zoruser is missing" "$batch/error.log"'
mv users "$TALVEN/lib/zoruser"
await '[ -e waited ]'

other=$TALVEN/other # an installation whose own daemon had that number
"$(dirname "$0")/../../install/configuration.sh" "$other"
for queue in A B C D; do printf '%10d\n' "$(daemons | head -n 1)" > "$other/batch/LOCK_$queue"; done
TALVEN=$other zorbatch -s > /dev/null
queue c -b 2 -o log touch unharmed > /dev/null
await '[ -e unharmed ]'

# --- all is stopped and started again while two jobs of one daemon run
end_all() { zorbatch -s > /dev/null; until [ -z "$(daemons 2> /dev/null)" ]; do sleep 0.05; done; }
end_all
zorbatch -d > /dev/null
rm go
for queue in 0 1; do queue c -b $queue -o log sh -c "touch busy$queue; $waits" > /dev/null; done
await '[ -e busy0 ] && [ -e busy1 ]'
check 'the end of all but two' "$(zorbatch -s)" \
    $'Batch 0 ends behind its running job\nBatch 1 ends behind its running job\nAll batch daemons stopped'
until zorbatch -l 2 | grep -q 'No daemon'; do sleep 0.05; done
check 'a new daemon beside the old one' "$(zorbatch -d | sed -n 1p)" $'Batch 0 is currently stopped\r'
queue c -b 2 -o log touch beside > /dev/null
await '[ -e beside ]'
queue c -o log touch behind > /dev/null
queue c -b 1 -o log touch next > /dev/null
check 'the old one goes on' "$(zorbatch -r 1)" 'Batch 1 restarted'
touch go
until [ -e next ] && ! zorbatch -l 0 | grep -q busy0; do sleep 0.05; done  # nobody makes it look at its requests
sleep 0.2
check 'a queue that was not restarted' "$([ -e behind ] && echo runs)" ''
zorbatch -r 0 > /dev/null
await '[ -e behind ]'

# --- jobs are moved between the queues of two daemons
end_all
zorbatch -d 0 > /dev/null
zorbatch -d > /dev/null
zorbatch -s 0 1 > /dev/null
jobs=$(for ((i = 0; i < count; i++)); do queue c -b $((i % 2)) -o /dev/null sh -c "echo $i >> moved" & done; wait)
check 'every job has a number of its own' "$(sort -u <<< "$jobs" | wc -l)" "$count"
zorbatch -r 0 1 > /dev/null
await "{ ann zorbatch -b 0 \$jobs; ann zorbatch -b 1 \$jobs; } > /dev/null; $idle"
check 'each runs once' "$(sort -n moved)" "$(seq 0 $((count - 1)))"

zorbatch -s 1 > /dev/null
check 'the end' "$(zorbatch -s)" 'All batch daemons stopped'
await '[ -z "$(daemons)" ]'
check 'a stopped queue stays so' "$(cat "$batch/LOCK_B"; ls "$batch/LOCK_A" 2> /dev/null)" '         0'
check 'sanitizers' "$(grep -c 'Sanitizer' "$batch/error.log")" 0
exit $failed
