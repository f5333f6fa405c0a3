*> The same calls through COBOL's indexed files: indexed_cobol PHASE FIRST STEP COUNT RECORDS, in the current directory.
identification division.
program-id. indexed-cobol.
environment division.
input-output section.
file-control.
    select records-file assign to "records"
        organization indexed access dynamic
        record key rec-number
        alternate record key rec-name with duplicates
        alternate record key rec-group with duplicates
        sharing with all other lock mode manual
        file status file-state.
data division.
file section.
fd records-file.
01 rec.
   05 rec-number pic 9(8).
   05 rec-name pic 9(12).
   05 rec-group pic 9(4).
   05 rec-rest pic x(76).
working-storage section.
01 file-state pic xx.
01 phase pic x(10).
01 argument pic x(12).
01 num binary-double unsigned.
01 step-by binary-double unsigned.
01 how-many binary-double unsigned.
01 total binary-double unsigned.
01 mixed binary-double unsigned.
01 seed binary-double unsigned.
01 done binary-double unsigned.
procedure division.
main-part.
    accept phase from argument-value
    accept argument from argument-value move function numval(argument) to num
    accept argument from argument-value move function numval(argument) to step-by
    accept argument from argument-value move function numval(argument) to how-many
    accept argument from argument-value move function numval(argument) to total
    move num to seed
    if phase = "create"
        open output records-file close records-file stop run
    end-if
    open i-o records-file
    if file-state not = "00" display "open " file-state stop run returning 1 end-if
    if phase = "next" move zeros to rec-number start records-file key not < rec-number end-start end-if
    perform varying done from 0 by 1 until done = how-many
        evaluate phase
        when "insert"
            perform make-record
            write rec
            add step-by to num
        when "next"
            read records-file next record with no lock at end display "end" stop run returning 1 end-read
        when other
            perform pick-number
            read records-file with no lock key is rec-number end-read
            if phase = "rewrite" add 1 to done giving mixed move mixed to rec-rest rewrite rec end-if
        end-evaluate
        if file-state not = "00" and not = "02" display phase file-state stop run returning 1 end-if
    end-perform
    close records-file
    stop run.
make-record.
    move all "x" to rec-rest
    move num to rec-number
    compute mixed = function mod(num * 2654435761, 4294967296)
    compute rec-name = function mod(mixed, 50000)
    compute mixed = function mod(num * 40503, 4294967296)
    compute rec-group = function mod(mixed, 1000).
pick-number.
    compute seed = function mod(seed * 1103515245 + 12345, 2147483648)
    compute rec-number = function mod(seed / 256, total).
