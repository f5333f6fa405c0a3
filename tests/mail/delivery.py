"""The tests of delivery_runs.sh. MAIL_STORM is the number of messages for each of three senders."""
import email, email.policy, fcntl, mailbox, os, random, re, shutil, signal, socket, struct, subprocess, tempfile, time
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

BUILT = Path(os.environ["TALVEN"])
PROGRAMS = "zormail zorsendmail zornotify zorbatch zorspl zorcmp zorpp zorprint".split()
USERS = {"ann": 61001, "bob": 61002, "carl": 61003, "beeper": 61004}
ROOT = Path(tempfile.mkdtemp())
SITE, WORK, BOXES = ROOT / "site", ROOT / "work", ROOT / "mail"


def mount(*arguments):
    subprocess.run(["mount", *map(str, arguments)], check=True)


def script(path, text):
    path.write_text("#!/bin/sh\n" + text + "\n")
    path.chmod(0o755)


def setUpModule():
    os.umask(0o022)
    mount("-t", "tmpfs", "-o", "mode=755", "none", ROOT)
    subprocess.run([Path(__file__).parent / "../../install/configuration.sh", SITE], check=True)
    for program in PROGRAMS:
        shutil.copy(BUILT / "bin" / program, SITE / "bin")
    (SITE / "bin/zornotify").chmod(0o4755)
    (SITE / "lib/zoruser").write_text("root:9\nann:5:::Ann Archer\nbob:5\nbeeper:5:::pager\nfar:5::::::away\n")
    (ROOT / "passwd").write_text("root:x:0:0::/none:/bin/sh\n" + "".join(
        f"{name}:x:{number}:{number}::{WORK}:/bin/sh\n" for name, number in USERS.items()))
    (ROOT / "hosts").write_text("127.0.0.1 localhost\n127.0.0.2 away\n")
    for name in ("passwd", "hosts"):
        mount("--bind", ROOT / name, "/etc/" + name)
    for program in ("/usr/lib/sendmail", "/bin/mail"):
        if os.path.isfile(program) and not os.path.islink(program):
            mount("--bind", "/bin/false", program)
    mount("-t", "tmpfs", "-o", "mode=755", "none", "/usr/sbin")
    set_interface_flags, up = 0x8914, 1
    with socket.socket() as control:
        fcntl.ioctl(control, set_interface_flags, struct.pack("16sH22x", b"lo", up))


def tearDownModule():
    subprocess.run(["umount", "-l", ROOT])
    ROOT.rmdir()


def start(user, *command, **options):
    number = USERS.get(user, 0)
    environment = dict(TALVEN=SITE, PATH=f"{SITE}/bin:/usr/bin:/bin", MAIL=BOXES / user, HOME=WORK)
    return subprocess.Popen(command, cwd=WORK, env=environment, user=number, group=number, extra_groups=[], **options)


def run(user, *command, text=""):
    """Gives the status and the output."""
    child = start(user, *command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
    output = child.communicate(text.encode("latin-1"))[0]
    return child.returncode, output.decode("latin-1")


def messages(user):
    box = mailbox.mbox(BOXES / user)
    found = list(box)
    box.close()
    return found


def subjects(user):
    return [message["Subject"] for message in messages(user)]


def parts(message):
    return [(part.get_content_type(), part.get_filename(), part.get_payload(decode=True))
            for part in message.get_payload()]


def wait_until(condition):
    deadline = time.monotonic() + 120
    while not condition():
        assert time.monotonic() < deadline, "never came"
        time.sleep(0.05)


class Delivery(unittest.TestCase):
    def setUp(self):
        for directory in (WORK, BOXES, SITE / "diary"):
            directory.mkdir(exist_ok=True)
            mount("-t", "tmpfs", "-o", "mode=1777,size=4m", "none", directory)
            self.addCleanup(subprocess.run, ["umount", "-l", directory])
        for user, number in USERS.items():
            (BOXES / user).touch()
            (BOXES / user).chmod(0o666)
            os.chown(BOXES / user, number, number)
        Path("/usr/sbin/sendmail").unlink(missing_ok=True)

    def succeeds(self, user, *command, text=""):
        status, output = run(user, *command, text=text)
        self.assertEqual(status, 0, output)
        return output

    def test_files_arrive_byte_for_byte(self):
        files = {"x.bin": random.Random(1).randbytes(5000), "list.txt": b"\n\none\n.\nFrom here\nno end",
                 "dos.txt": b"a\r\nb\r", "empty": b"", "plain": b"\nStatus: new\ncaf\xe9 au lait, please\n\n",
                 "long": b"x" * 74 + b"From a Mon Mar  1 09:00:00 2021 \n"}
        for name, content in files.items():
            (WORK / name).write_bytes(content)
        self.succeeds("bob", "zormail", *(word for name in files for word in ("-a", name)), "an", text="Hello\nbody\n")
        [message] = messages("ann")
        self.assertEqual((message["Subject"], message["Status"], message["To"]), ("Hello", "N", "ann"))
        self.assertEqual([part[1:] for part in parts(message)], [(None, b"body\n"), *files.items()])
        (WORK / r"up\..\plain").write_bytes(b"its own\n")  # not another file that a colleague means by it
        self.succeeds("bob", "zormail", "-a", r"up\..\plain", "carl", text="Hello\nbody\n")
        self.assertEqual(parts(messages("carl")[0])[1][1:], ("plain", b"its own\n"))

    def test_any_recipient_that_fails_fails_the_sender(self):
        self.assertEqual(run("bob", "zormail", "nemo", "ann", text="a\n"), (255, "User 'nemo' is not found\n"))
        self.assertEqual(run("bob", "zorsendmail", "nemo,ann", text="b\n")[0], 1)
        self.assertEqual(run("bob", "zorsendmail", "-a", "missing", "ann", text="c\n")[0], 1)
        (WORK / "holes").touch()  # longer than the memory, and no room on the disk
        os.truncate(WORK / "holes", 1 << 42)
        self.assertIn("too long", run("bob", "zorsendmail", "-a", "holes", "ann", text="c\n")[1])
        self.assertEqual(run("bob", "zormail", "-a", "missing", "ann", text="d\n")[0], 255)
        self.assertEqual(run("bob", "zormail", "-a", "/proc/self/mem", "ann", text="e\n")[0], 255)  # a read fails
        self.assertEqual(subjects("ann"), ["a", "b", "d", "e"])

    def test_the_sender_of_programs_gives_each_person_one_copy(self):
        script(Path("/usr/sbin/sendmail"), f'echo "$@" >> {WORK}/passed_on; cat > /dev/null')
        (SITE / "diary/Lstaff").write_text("ann\ncarl\nshop\nx@y.org\n")
        (SITE / "diary/Lcarl").write_text("bob\n")
        (SITE / "diary/.internet").write_text("shop:shop@b.org:Y\n")
        body = "Cc: no header\nFrom a Mon Mar  1 09:00:00 2021\n"
        self.succeeds("bob", "zorsendmail", "-g", "ann, staff", "carl shop@b.org", text="subject: Sales\n" + body)
        [message] = messages("ann")
        self.assertEqual((message["Status"], message.get_payload()), ("G", body.replace("From", ">From")))
        self.assertEqual((subjects("carl"), subjects("bob")), (["Sales"], []))
        self.assertEqual((WORK / "passed_on").read_text(), "shop@b.org\nx@y.org\n")

    def test_no_public_name_stands_in_for_an_address_or_for_the_senders_own(self):
        script(Path("/usr/sbin/sendmail"), f'echo "$@" >> {WORK}/passed_on; cat > /dev/null')
        own = SITE / "diary/bob"
        own.mkdir(0o700)
        (own / ".internet").write_text("bank:bank@b.org:Y\n")
        (own / "Lboard").write_text("bank\ndora@b.org\neve@b.org\n")
        os.chown(own, USERS["bob"], USERS["bob"])
        for name in ("bank", "dora@b.org"):
            (SITE / "diary" / f"L{name}").write_text("carl\n")
        (SITE / "diary/.internet").write_text("bank:carl@c.org:Y\ndora@b.org:carl@c.org:Y\neve:b.org:Y\nboard:carl@c.org:Y\n")
        (SITE / "diary/Leve").write_text("carl\n")
        self.succeeds("bob", "zorsendmail", "bank dora@b.org", text="a\n")
        self.succeeds("bob", "zorsendmail", "board", text="a\n")
        self.assertEqual((WORK / "passed_on").read_text().split(), ["bank@b.org", "dora@b.org", "bank@b.org", "dora@b.org", "eve@b.org"])
        self.assertEqual(subjects("carl"), [])

    def test_mail_for_other_programs_says_its_code(self):
        script(Path("/usr/sbin/sendmail"), f"cat > {WORK}/sent")
        for text, charset in (("Grüße aus Köln\nSchöne Grüße\n", "iso-8859-1"), ("Hello\nbody\n", None)):
            self.succeeds("ann", "zorsendmail", "x@y.org", text=text)
            sent = email.message_from_bytes((WORK / "sent").read_bytes(), policy=email.policy.default)
            self.assertEqual((sent["Subject"], sent["Mime-Version"] and sent.get_content_charset()), (text.split("\n")[0], charset))
            self.assertEqual(sent.get_payload(decode=True).decode("latin-1"), text.split("\n", 1)[1])

    def test_who_makes_a_users_folder_before_him_gets_none_of_his_mail(self):
        (SITE / "diary/Lteam").write_text("ann\n")
        self.succeeds("carl", "sh", "-c", f"cd {SITE}/diary; mkdir bob; echo carl > bob/Lteam; echo team:carl@b.org:Y > bob/.internet")
        self.succeeds("bob", "zorsendmail", "team", text="a\n")
        self.assertEqual((subjects("ann"), subjects("carl")), (["a"], []))

    def test_a_closed_mail_directory(self):
        BOXES.chmod(0o755)
        (BOXES / "ann").chmod(0o600)
        (BOXES / "bob").unlink()
        self.succeeds("ann", "zormail", "ann", text="without lock files\n")
        self.succeeds("bob", "zormail", "bob", text="to myself\n")
        self.succeeds("bob", "zormail", "-e")
        self.assertEqual((SITE / "diary/bob/mailbox").stat().st_mode & 0o777, 0o600)
        (BOXES / "bob").touch()  # later the system has a mailbox for him
        os.chown(BOXES / "bob", USERS["bob"], USERS["bob"])
        self.succeeds("bob", "zormail", "-e")
        self.succeeds("bob", "zormail", "-f", "taken")
        self.assertIn("Subject: to myself", (WORK / "taken").read_text())
        self.assertEqual(run("bob", "zormail", "-e")[0], 1)
        status, output = run("bob", "zormail", "ann", text="refused\n")
        self.assertEqual((status, output.splitlines()[-1]), (255, "Error sending mail to 'ann'"))
        script(Path("/usr/sbin/sendmail"), f"cat > {WORK}/$1")
        self.succeeds("bob", "zormail", "ann", text="passed on\n")
        self.assertIn("Subject: passed on", (WORK / "ann").read_text())
        self.assertEqual(subjects("ann"), ["without lock files"])

    def test_each_message_is_taken_or_left_exactly_once(self):
        count = int(os.environ.get("MAIL_STORM", 40))

        def send(first):
            for number in range(first, first + count):
                self.succeeds("bob", "zormail", "ann", text=f"{number}\ntext\n")

        def add(first):
            for number in range(first, first + count):
                box = mailbox.mbox(BOXES / "ann")
                wait_until(lambda: locked(box))
                box.add(f"Subject: {number}\n\ntext\n")
                box.close()

        def locked(box):
            try:
                return box.lock() or True
            except mailbox.ExternalClashError:
                return False

        def take(name):
            while not all(sender.done() for sender in senders):
                if run("ann", "zormail", "-f", name)[0] == 0:
                    taken.append(email.message_from_string((WORK / name).read_text()))

        taken = []
        with ThreadPoolExecutor(5) as pool:
            senders = [pool.submit(send, 0), pool.submit(send, count), pool.submit(add, 2 * count)]
            for loop in senders + [pool.submit(take, name) for name in "ab"]:
                loop.result()
        everything = taken + messages("ann")
        self.assertEqual(sorted(int(message["Subject"]) for message in everything), list(range(3 * count)))
        self.assertEqual({message.get_payload().strip() for message in everything}, {"text"})
        self.assertEqual(sorted(os.listdir(BOXES)), sorted(USERS))

    def test_a_full_disk_costs_no_message(self):
        for subject in "ab":
            self.succeeds("ann", "zormail", "-g", "ann", text=subject + "\n" + "text\n" * 2000)
        before = (BOXES / "ann").read_bytes()
        for directory, command, complaint in ((BOXES, ["ann"], "Error sending mail to 'ann'"),
                                              (WORK, ["-f", "taken"], "Unable to write")):
            subprocess.run(f"cat /dev/zero > {directory}/filler 2> /dev/null", shell=True)
            status, output = run("ann", "zormail", *command, text="c\n" * 5000)
            (directory / "filler").unlink()
            self.assertEqual((status, complaint in output, (BOXES / "ann").read_bytes()), (255, True, before), output)
        subprocess.run(f"cat /dev/zero > {SITE}/diary/filler 2> /dev/null", shell=True)
        self.succeeds("ann", "zormail", "-f", "taken", "a")
        self.assertEqual(subjects("ann"), ["b", "Mail received/read"])

    def test_a_user_of_another_machine_gets_it_through_its_daemon(self):
        def strings(*texts):
            return b"".join(struct.pack(">h", len(text)) + text for text in texts)

        with socket.create_server(("127.0.0.2", 6969)) as daemon, ThreadPoolExecutor() as pool:
            daemon.settimeout(120)
            for answers, status, ending in ((b"\0\0\0\1", 0, ""), (b"\0\0", 255, "Error sending mail to far at away\n")):
                sender = pool.submit(run, "ann", "zormail", "far", text="Hi\nbody\n")
                with daemon.accept()[0] as line, line.makefile("rb") as stream:
                    line.sendall(answers)
                    beginning = stream.read(14)  # by then it knows that somebody holds this end
                    line.shutdown(socket.SHUT_WR)
                    self.assertEqual(beginning + stream.read(), struct.pack(">h", 6969) + strings(
                        b"far", b"ann", b"Subject: Hi\n", b"Status: N\n", b"\n", b"body\n", b"", *[b""][status:]))
                self.assertEqual(sender.result()[0], status)
                self.assertTrue(sender.result()[1].endswith(ending))

    def test_the_pager_is_woken_by_another_user_and_no_stranger_is(self):
        self.assertEqual(run("root", "zormail", "-pbox"), (1, "Zormail - Error 2 starting zoredi\n"))
        script(SITE / "bin/zoredi", 'echo "$@" > page; while IFS= read -r line; do\n'
               f'[ "$line" = "\1" ] && touch {SITE}/lib/p_worked || echo "$line" >> page; done')
        pager = start("root", "zormail", "-Pbox", stdin=subprocess.DEVNULL)
        self.addCleanup(pager.wait)
        self.addCleanup(pager.terminate)
        wait_until(lambda: run("ann", "zornotify", str(pager.pid), "USR2")[0] == 0)
        self.succeeds("ann", "zormail", "beeper", text="Call\nCc: bob\n\nnow\n")
        wait_until(lambda: (BOXES / "beeper").stat().st_size == 0)
        self.assertEqual(messages("ann")[0].get_payload(), ">Pager message sent to beeper\n")
        self.assertRegex((WORK / "page").read_text(), r"(?s)^-mbox -vp\nbeeper\n.*To: beeper\n Call\n\nnow\n$")

        # This process catches both signals and stands in the table, but is no program of the installation.
        for number in (signal.SIGUSR1, signal.SIGUSR2):
            signal.signal(number, lambda *_: None)
        with open(SITE / "lib/zorutab", "ab") as table:
            table.write(struct.pack(">i224x", os.getpid()))
        self.assertEqual(run("ann", "zornotify", str(os.getpid()), "USR1")[0], 1)

        # Nor does it become one in an installation that a stranger builds around a link to zornotify.
        forged, python = ROOT / "forged", Path("/proc/self/exe").resolve()
        shutil.copytree(SITE / "lib", forged / "lib")
        (forged / "bin").mkdir()
        (forged / "bin" / python.name).symlink_to(python)
        os.link(SITE / "bin/zornotify", forged / "bin/zornotify")
        for owner, status in ((0, 0), (USERS["ann"], 1)):
            os.chown(forged / "bin", owner, owner)
            self.assertEqual(run("ann", forged / "bin/zornotify", str(os.getpid()), "USR1")[0], status)

    def compile(self, name, statements, fields=""):
        (WORK / f"{name}.spl").write_text(f"{fields}\nPROCEDURE main\n{statements}\nEND-PROCEDURE\n")
        self.succeeds("ann", "zorcmp", "-ln", name)

    def test_a_program_mails_a_report_to_a_list_and_reads_its_own_mail(self):
        (SITE / "diary/Lstaff").write_text("ann\nbob\n")
        self.compile("report", 'REPORT NO-XML NO-MESSAGE PRINT "due <today>"')
        self.succeeds("ann", "zorspl", "-b", "report")
        self.compile("main", f'''MESSAGE str(mail_start("Debts")) str(mail_add_line("see below"))
            str(mail_attach("{next(WORK.glob('#P*')).name}", "debts", 0, 1, 0)) str(mail_send("staff", 1, 0))
            str(mail()) str(mail_logon(" ", " ")) str(mail_read(0))
            WHILE NOT mail_at_end() MESSAGE mail_read_line() END-WHILE MESSAGE "left " str(mail())''')
        self.assertRegex(self.succeeds("ann", "zorspl", "-b", "main"), r"(?s)^1111111\n.*Subject: Debts\n.*left 0\n")
        text, report = parts(messages("bob")[0])
        self.assertEqual((text[2], report[:2]), (b"see below\n", ("text/html", "debts.html")))
        self.assertIn(b"due &lt;today&gt;", report[2])

    def test_a_message_that_a_program_reads_stays_until_it_is_done(self):
        for subject in "abc":
            self.succeeds("bob", "zormail", "ann", text=subject + "\n")
        read = "WHILE NOT mail_at_end() MESSAGE mail_read_line() END-WHILE"
        self.compile("other", f"IF mail_read(0) {read} END-IF")
        self.compile("failing", f'IF mail_read(0) {read} END-IF COMMAND "zorspl" PARAMETERS "-b" "other" ABORT "no such item"')
        self.compile("killed", f'IF mail_read(0) {read} END-IF COMMAND "sh" PARAMETERS "-c" "kill -9 $PPID"')
        self.compile("last", f'WHILE mail() IF mail_read(0) {read} END-IF END-WHILE MESSAGE "left " str(mail())')
        for program, good, read, left in ("failing", False, "ab", "ac"), ("killed", False, "a", "ac"), ("last", True, "ac", ""):
            status, output = run("ann", "zorspl", "-b", program)
            self.assertEqual((status == 0, re.findall("^Subject: (.)", output, re.M), subjects("ann")),
                             (good, list(read), list(left)), output)
        self.assertEqual(list((SITE / "diary/ann").glob(".in-hand*")), [])

    def test_a_failed_run_reaches_the_administrator(self):
        (SITE / "lib/admin.usr").write_text("bob\n")
        self.addCleanup((SITE / "lib/admin.usr").unlink)
        self.compile("main", 'SET n = 3 SET pair[n] = 1', "FIELD n PIC 9 FIELD pair PIC 9 OCCURS 2")
        self.assertNotEqual(run("ann", "zorspl", "-b", "main")[0], 0)
        [message] = messages("bob")
        self.assertEqual(message["Subject"], "The following error occurred:")
        self.assertIn("main", message.get_payload())

    def test_the_output_of_a_batch_job_reaches_its_owner(self):
        self.succeeds("ann", "zorbatch", "-q", "c", "echo", "all done")
        start("root", "zorbatch", "-d", "0", stdin=subprocess.DEVNULL, stdout=subprocess.DEVNULL).wait()
        self.addCleanup(run, "root", "zorbatch", "-s")
        wait_until(lambda: b"Job finished" in (BOXES / "ann").read_bytes())
        self.assertIn("\nall done\n", messages("ann")[0].get_payload())


unittest.main()
