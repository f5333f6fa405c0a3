#!/usr/bin/env bash
# The log that 4GL programs write is enough to make their files again, byte for byte. TALVEN names the installation.
set -eu
[ -x "${TALVEN:-}/bin/zorspl" ] || exit 77
PATH="$TALVEN/bin:$PATH"
unset TMPDIR
programs="$(cd "$(dirname "$0")/../4gl" && pwd)"
work=$(mktemp -d /var/tmp/logged.XXXXXX)  # zorroll passes over /tmp
trap 'rm -rf "$work"' EXIT
mkdir "$work/programs" "$work/data" "$work/copy"
: > "$work/log"
printf 'logfile=../log\nlogging=yes\n' > "$work/data/.zor_db"
printf 'logfile=../log\nlogging=yes\nlocked=Restoring\n' > "$work/copy/.zor_db"

for name in records keys counters_and_audit; do
    (cd "$work/programs" && cp "$programs/$name.spl" . && zorcmp -ln "$name")
    (cd "$work/data" && zorspl -b "../programs/$name" || true) > "$work/output"
done

cd "$work/copy"
zorroll -Fsd "$(cd ../data && pwd -P)" || { cat zorroll.log; exit 1; }
ls ./*.dat
diff -r -x '*.idx' -x '*.lok' -x .zor_db -x zorroll.log ../data .

# What a program that works in another directory changes is missing there, and a restore says so, also when it has gone on
# behind a backup, which empties the log.
cat > "$work/programs/late.spl" <<'end'
FIELD k PIC 9
OBJECT late TYPE INDEXED FILE "../data/late" RECORD k END-RECORD KEY IS k UNIQUE
PROCEDURE main
  OPEN late CREATE PERMANENT INSERT late
  COMMAND "sh" PARAMETERS "-c" "cp ../data/late.* ../copy && : > ../log"
  SET k = 1 INSERT late
END-PROCEDURE
end
(cd "$work/programs" && zorcmp -ln late && zorspl -b late)
status=0
zorroll -Fsd "$(cd ../data && pwd -P)" || status=$?
[ $status = 1 ]
grep "^\*\*\* Changes of '.*/copy/late' by pid .* are missing in this log" zorroll.log

# So is what one changes after it has gone to another directory with its files open.
cat > "$work/programs/gone.spl" <<'end'
FIELD k PIC 9
OBJECT gone TYPE INDEXED FILE "gone" RECORD k END-RECORD KEY IS k UNIQUE
PROCEDURE main
  OPEN gone CREATE PERMANENT INSERT gone
  IF cd-without-close-all("../programs") SET k = 1 INSERT gone END-IF
END-PROCEDURE
end
(cd "$work/programs" && zorcmp -ln gone && cd ../data && zorspl -b ../programs/gone)
zorroll -Fsd "$(cd ../data && pwd -P)" || true
grep "^\*\*\* Changes of '.*/copy/gone' by pid .* are missing in this log" zorroll.log

# But one that only stays open is there whole, also when a backup has emptied the log meanwhile. A colon names a file on
# this machine.
cat > "$work/programs/open.spl" <<'end'
FIELD k PIC 9
OBJECT open-file TYPE INDEXED FILE "open" RECORD k END-RECORD KEY IS k UNIQUE
OBJECT texts TYPE TEXT FILE ":../data/lines" RECORD k END-RECORD
PROCEDURE back-up
  COMMAND "sh" PARAMETERS "-c" "cp open.dat open.idx lines ../copy && : > ../log"
END-PROCEDURE
PROCEDURE store
  SET k += 1 INSERT open-file INSERT texts
END-PROCEDURE
PROCEDURE main
  OPEN open-file CREATE PERMANENT OPEN texts CREATE
  DO store
  DO back-up
  BEGIN WORK DO store COMMIT WORK
  DO store
END-PROCEDURE
end
(cd "$work/programs" && zorcmp -ln open)
(cd "$work/data" && zorspl -b ../programs/open)
zorroll -Fsd "$(cd ../data && pwd -P)" || { cat zorroll.log; exit 1; }
cmp ../data/open.dat open.dat
cmp ../data/lines lines

# Its answers may come from a pipe.
yes | TERM=vt100 timeout 60 zorroll -b > "$work/output"

# Who empties or removes a file may know it by another name than who adds to it before and behind that.
cat > "$work/programs/names.spl" <<'end'
FIELD k PIC 9
OBJECT one TYPE INDEXED FILE "names" RECORD k END-RECORD KEY IS k UNIQUE
OBJECT other TYPE INDEXED FILE "here/names" RECORD k END-RECORD KEY IS k UNIQUE
OBJECT notes TYPE TEXT FILE "list" RECORD k END-RECORD
OBJECT other-notes TYPE TEXT FILE "here/list" RECORD k END-RECORD
PROCEDURE main
  OPEN one CREATE SET k = 1 INSERT one CLOSE one
  OPEN notes CREATE INSERT notes CLOSE notes
  OPEN other TRUNCATE PERMANENT CLOSE other
  CLOSE other-notes REMOVE OPEN other-notes CREATE CLOSE other-notes
  SET k = 2 INSERT one INSERT notes
END-PROCEDURE
end
: > "$work/log"
for folder in data copy; do ln -s . "$work/$folder/here"; done
(cd "$work/programs" && zorcmp -ln names && cd ../data && zorspl -b ../programs/names)
zorroll -Fsd "$(cd ../data && pwd -P)"
cmp ../data/names.dat names.dat
cmp ../data/list list

# Records of a long file come back behind the others.
cat > "$work/programs/long.spl" <<'end'
FIELD words PIC X(16)
OBJECT journal TYPE SEQUENTIAL FILE "journal" RECORD words END-RECORD
PROCEDURE main
  SET words = "behind 4 GiB" INSERT journal
END-PROCEDURE
end
truncate -s 4G ../data/journal journal
(cd "$work/programs" && zorcmp -ln long && cd ../data && zorspl -b ../programs/long)
zorroll -Fsd "$(cd ../data && pwd -P)"
[ "$(tail -c +4294967297 journal)" = "behind 4 GiB    " ]
