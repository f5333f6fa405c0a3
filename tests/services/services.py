#!/usr/bin/env python3
"""zorapi, zorapimgr and zorapiports with a scripted broker, in an installation of the test's own.

TALVEN names the programs. Other users than the test's own are tried only by root. SERVICE_STORM is the number of
random requests. Arguments name single tests, as in: services.py Manager.test_refuses_to_start
"""
import os, pwd, random, re, shutil, signal, socket, subprocess, sys, tempfile, threading, time, unittest
from pathlib import Path

here = Path(__file__).resolve().parent
built = Path(os.environ.get("TALVEN", "/nowhere")) / "bin"
patience = 120
is_root = os.getuid() == 0
login = pwd.getpwnam("nobody") if is_root else pwd.getpwuid(os.getuid())
other_programs = {
    "parts": """FIELD state-of PIC X(5)
        PROCEDURE library-init SET state-of = "begun" COMMAND "test" PARAMETERS "-e" "refuse"
          IF exit-status = 0 ABORT "not now" END-IF SET state-of = "ready"
          REPORT FILE "journal" NO-XML END-PROCEDURE
        PROCEDURE note EXPORT PARAMETERS what PIC X(10) PRINT what END-PROCEDURE
        PROCEDURE stumble EXPORT ABORT "in a library that is " state-of END-PROCEDURE""",
    "faulty": 'PROCEDURE main ABORT "in a child" END-PROCEDURE',
    "reader": """FIELD nr PIC 9999  FIELD txt PIC X(20)
        OBJECT acc TYPE INDEXED FILE "acc" RECORD nr txt END-RECORD KEY IS nr UNIQUE
        PROCEDURE main EXTRACT acc LOCK MESSAGE str(nr) " " txt END-EXTRACT END-PROCEDURE""",
    "holder": """FIELD nr PIC 9999  FIELD txt PIC X(20)
        OBJECT acc TYPE INDEXED FILE "acc" RECORD nr txt END-RECORD KEY IS nr UNIQUE
        PROCEDURE main GET acc KEY IS 1 LOCK
          COMMAND "sh" PARAMETERS "-c" "touch begun; while [ ! -e go_on ]; do sleep 0.05; done" END-PROCEDURE""",
}


def setUpModule():
    global site
    site = Path(tempfile.mkdtemp())
    unittest.addModuleCleanup(shutil.rmtree, site)
    site.chmod(0o755)
    subprocess.run([here / "../../install/configuration.sh", site], check=True)
    for name in "zorapi zorapimgr zorapiports zorspl zorcmp zorpp zordict zorsql zorlst zorrpt zormail".split():
        shutil.copy(built / name, site / "bin")
    with open(site / "lib/zoruser", "a") as users:
        users.write("nobody:5\n")
    os.environ.update(TALVEN=str(site), ZORPATH=str(site / "lbin"), KVX=str(site / "lbin"), PATH=f"{site}/bin:/usr/bin:/bin")
    os.umask(0)
    for name, source in other_programs.items():
        (site / f"lbin/{name}.spl").write_text(source + "\n")
    for source in here / "shop.spl", here / "../../examples/web_shop.spl", here / "../../examples/files.inc":
        shutil.copy(source, site / "lbin")
    for name in *other_programs, "shop", "web_shop":
        compiler = run("zorcmp", "-ln", name, cwd=site / "lbin")
        assert compiler.returncode == 0, compiler.stdout


def run(*command, **options):
    return subprocess.run(command, stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
                          text=True, timeout=patience, **options)


def refusal(message):
    return f'status=-1,message="{message}"'


def wait_for(condition):
    deadline = time.monotonic() + patience
    while not (result := condition()):
        assert time.monotonic() < deadline, "it never happened"
        time.sleep(0.02)
    return result


def free_ports(count):
    """Below those that the system hands out, or another test's connection could take one meanwhile."""
    ports = set()
    while len(ports) < count:
        port = random.SystemRandom().randrange(10000, 27000)
        try:
            socket.create_server(("127.0.0.1", port)).close()
            ports.add(port)
        except OSError:
            pass
    return list(ports)


def own_processes():
    """Of this installation's programs."""
    found = []
    for process in Path("/proc").glob("[0-9]*"):
        try:
            if (process / "cmdline").read_bytes().startswith(bytes(site / "bin")):
                found.append(int(process.name))
        except OSError:
            pass
    return found


class Peer:
    def __init__(self, connection):
        connection.settimeout(patience)
        connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        self.socket, self.lines = connection, connection.makefile("rb")

    def send(self, text):
        self.socket.sendall(text.encode("latin-1"))

    def line(self):
        """Empty when the other side has hung up."""
        try:
            return self.lines.readline().decode("latin-1").rstrip("\n")
        except ConnectionResetError:
            return ""

    def ask(self, request):
        self.send(request + "\n")
        return self.line()

    def call(self, text):
        reply = self.ask("call " + text)
        assert self.line() == "ready", reply
        return reply

    def close(self):
        self.lines.close()
        self.socket.close()


class Fixture(unittest.TestCase):
    maxDiff = None

    def setUp(self):
        self.data = Path(tempfile.mkdtemp(dir=site, prefix="Data"))
        self.data.chmod(0o777)
        self.broker = socket.create_server(("127.0.0.1", 0))
        self.broker.settimeout(patience)
        self.peers, self.children = [], []
        self.configure()

    def tearDown(self):
        for process in own_processes():
            try:
                os.kill(process, signal.SIGKILL)
            except ProcessLookupError:
                pass
        for child in self.children:
            child.wait()
        for connection in self.broker, *self.peers:
            connection.close()
        self.assertNotIn("Sanitizer", self.messages())

    def configure(self, settings="", services=f'program="shop", parameters="two words", login={login.pw_name}, max=3',
                  broker=""):
        (site / "lib/zorapi.conf").write_text(
            f'[Dataset.firm]\ndata-dir="{self.data}", {settings}\n'
            f"[Broker]\nHost=127.0.0.1, Port={self.broker.getsockname()[1]}{broker}\n[Services]\n{services}\n")

    def start(self, program, *arguments, **options):
        with open(self.data / "messages", "a") as messages:
            self.children.append(subprocess.Popen([site / "bin" / program, *arguments], stdin=subprocess.DEVNULL,
                                                  stdout=messages, stderr=messages, **{"cwd": site, **options}))
        return self.children[-1]

    def messages(self):
        return (self.data / "messages").read_text("latin-1") if self.children else ""

    def accept(self):
        self.peers.append(Peer(self.broker.accept()[0]))
        return self.peers[-1]

    def connect(self, port):
        def connection():
            try:
                return socket.create_connection(("127.0.0.1", port))
            except ConnectionRefusedError:
                return None
        self.peers.append(Peer(wait_for(connection)))
        return self.peers[-1]

    def records(self):
        """As another program finds them, which needs their locks."""
        return run("zorspl", "-b", "reader", cwd=self.data).stdout.split()

    def expect(self, ask, table):
        for request, reply in table:
            self.assertEqual(ask(request), reply, request)

    def storm(self, peer, too_long, words):
        """Requests in any pieces and of any content. The last one's answer shows that all were read."""
        for letter in "pi\rng\r\n":
            peer.send(letter)
        peer.send("ping\nping " + "x" * 20000 + "\n\tping\n")
        self.assertEqual([peer.line() for _ in range(4)], ["status=0", "status=0", refusal(too_long), "status=0"])
        chance = random.Random(17)
        pieces = [*words, *"\"'()[]=,, 019\0\xff", "9" * 25]
        for _ in range(int(os.environ.get("SERVICE_STORM", 1000))):
            line = chance.choice(words) + "".join(chance.choices(pieces, k=chance.randrange(12)))
            peer.send(line + "\n" + "x" * 17000 + "\n")
            while (reply := peer.line()) != refusal(too_long):
                self.assertRegex(reply, r"^status=-?\d|^ready$", line)


class Service(Fixture):
    def service(self, word="hello", **options):
        self.process = self.start("zorapi", "-v", "-a", "firm", "shop", word, **options)
        return self.accept()

    def test_answers_requests(self):
        peer = self.service()
        self.assertRegex(peer.ask("who"), r'^status=0 \(type="service",version="1.1",host="[^"]+",name="firm",'
                         rf'data-dir="{self.data.name.lower()}",program="shop"\)$')
        self.expect(peer.ask, [
            ("  PING  ", "status=0"),
            ("", refusal("Called function not found")),
            ("call main", refusal("Called function not found")),
            ("dance", refusal("Unknown command")),
            ("check-compatible", refusal("Invalid 'check-compatible' command")),
            ("check-compatible (a=1)", refusal("No 'check-compatible' version specified")),
            ("check_compatible (version=2.0)", refusal("Unsupported QOB server version")),
            ('check-compatible (Version[0]="1.0")', "status=0"),
            ("terminate", "")])
        self.assertEqual(self.process.wait(patience), 0)

    def test_passes_parameters_and_results(self):
        peer = self.service(env={**os.environ, "ZORAPILOG": "calls"})
        incorrect = refusal("Incorrect parameters list passed")
        quotes = '"' + 'a""""""' * 250 + '"'  # as long as its field, and far longer in a line
        self.expect(peer.call, [
            ("STARTED", 'status=0 (word="hello")'),
            ("""echo(one='it''s', FIRST [ 1 ] = "a""b\xe9" ,amount=-1.25)""",
             'status=0 (back[0]="it\'s",back[1]="a""b\xe9",double="-2.5")'),
            ("echo (one[1]=a b", 'status=0 (back[1]="a b",double="0")'),
            ("put (key-no=1)", "status=0"),
            ("put (key-no=1)", "status=5"),
            (f"large (used=1, each-line={quotes})", f'status=0 (lines-of[0]={quotes})'),
            (f"large (used=19, each-line={quotes})", refusal("Return buffer overflow")),
            ('echo (a"b=1)', refusal('Unknown parameter field: a""b')),
            ("echo (amount[1]=1)", refusal("Subscript out of range for field: amount")),
            ("echo (amount=-99999999999999)", refusal("Value out of range for field: amount")),
            ('echo (first="123456789 ")', 'status=0 (back[0]="123456789",double="0")'),
            ('echo (first="1234567890")', refusal("Value out of range for field: first")),
            *((f'echo (amount="{number}")', f'status=0 (double="{double}")') for number, double in
              [("", 0), (" ", 0), ("1,234.50", 2469), ("$-1.25", -2.5), ("12.50CR", -25), ("7", 14), ("2.500", 5)]),
            *((f'echo (amount="{number}")', refusal("Value out of range for field: amount")) for number in
              ["107,02", "1.234,50", "1234,567", "1,23,456", "1,234,", "12 kg", "12 50", "1.5.2", "-", "9" * 19, "1.005"]),
            *((f'echo (due="{date}")', 'status=0 (double="0")') for date in ["", "28/12/2026", "28-DEC-2026"]),
            *((f'echo (due="{date}")', refusal("Value out of range for field: due")) for date in
              ["2026-12-28", "12/28/2026", "soon"]),
            ("echo (one[4294967296]=1)", refusal("Subscript out of range for field: one")),
            *((text, incorrect) for text in
              ["echo one=1", "echo (one)", "echo (one[x]=1)", "echo (one='a)", "echo (one='a' b)", "echo () x"])])
        self.assertRegex((self.data / "calls").read_text(), r"^started,\d+,\d+\necho,")

    def test_a_failed_call_leaves_and_takes_nothing(self):
        peer = self.service()
        peer.call("put (key-no=1, words=kept)")
        (self.data / "refuse").touch()
        self.assertEqual(peer.call("spoil (how=library)"), refusal("Fatal application error"))
        (self.data / "refuse").unlink()
        self.assertEqual(peer.call("elsewhere"), refusal("Fatal application error"))
        for price, how in enumerate(["subscript", "abort", "library", "select", "open", "library"], 1):
            reply = refusal("Transaction not comitted" if how == "open" else "Fatal application error")
            self.assertEqual(peer.call(f"spoil (how={how})"), reply)
            self.assertEqual(self.records(), ["1", "kept"], how)
            self.assertEqual(peer.call("fetch-one (key-no=1)"), 'status=0 (words="kept")', how)
            self.assertEqual(peer.call("next-price"), f'status=0 (found="{price}")', how)
        self.assertEqual(peer.call("with-child"), 'status=0 (outcome="went on")')
        self.assertEqual(self.records(), ["1", "kept"])
        self.assertIn("MESSAGE: in a library that is ready", (site / "lib/error.log").read_text())

    def test_outlives_a_broken_pipe_and_a_damaged_procedure(self):
        table = bytearray((site / "lbin/shop.op6").read_bytes())
        name = table.index(b"invoice\0").to_bytes(3, "big")
        returns = table.index(name) + 53  # the procedure's list of results, counted from its name
        table[returns:returns + 3] = b"\xff\xff\xff"
        (site / "lbin/damaged.op6").write_bytes(table)
        self.configure(services="program=damaged")
        process = self.start("zorapi", "-a", "firm", "damaged", "hello")
        peer = self.accept()
        self.assertEqual(peer.call("invoice"), refusal("Fatal application error"))
        self.assertRegex((site / "lib/error.log").read_text(), "Internal error in operations table - '.*damaged.op6'")
        peer.send("call slow\n")
        wait_for((self.data / "begun").exists)
        process.send_signal(signal.SIGPIPE)
        (self.data / "go_on").touch()
        self.assertEqual([peer.line(), peer.line()], ['status=0 (outcome="finished")', "ready"])
        self.assertEqual(peer.ask("ping"), "status=0")

    def test_each_call_has_its_own_reports(self):
        peer = self.service()
        self.expect(peer.call, [
            ("journal (entry1=opened)", "status=0"),
            ("invoice (customer=unknown)", refusal("Fatal application error")),
            ("invoice (customer=left)", "status=2"),
            ("invoice (customer=Smith)", "status=0"),
            ("journal (entry1=closed)", "status=0")])  # its library has begun it for all calls
        invoices = [re.findall("unknown|left|Smith", file.read_text()) for file in self.data.glob("*.xml")]
        self.assertEqual(sorted(invoices), [["Smith"], ["left"], ["unknown"]])
        peer.close()
        self.process.wait(patience)
        self.assertEqual((self.data / "journal").read_text(), "opened\nclosed\n")

    def test_a_message_that_a_call_reads_stays_until_one_has_done_its_work(self):
        box = self.data / "box"
        box.write_text("".join(f"From ann Mon Mar  1 09:0{n}:00 2021\nSubject: {n}\n\norder {n}\n\n" for n in (1, 2)))
        peer = self.service(env={**os.environ, "MAIL": str(box)})
        failed, first = refusal("Fatal application error"), 'words="order 1"'
        self.expect(lambda how: peer.call(f"next-mail (how={how})"), [
            ("abort", failed), ("refuse", f"status=1 ({first})"), ("open", refusal("Transaction not comitted")),
            ("done", f"status=0 ({first})"), ("done", 'status=0 (words="order 2")'), ("done", "status=0 ()")])

    def test_a_call_whose_client_has_left_waits_for_no_record(self):
        peer = self.service()
        peer.call("put (key-no=1, words=kept)")
        holder = self.start("zorspl", "-b", "holder", cwd=self.data)
        wait_for((self.data / "begun").exists)
        peer.send("call spoil (how=open)\n")
        peer.close()
        self.process.wait(patience)
        self.assertIn("because its client has left", (site / "lib/error.log").read_text())
        (self.data / "go_on").touch()
        holder.wait(patience)
        self.assertEqual(self.records(), ["1", "kept"])

    def test_works_in_the_data_directory_and_its_log(self):
        (self.data / "log").touch()
        (self.data / ".zor_db").write_text(f"logfile={self.data}/log\nlogging=yes\n")
        peer = self.service(env={**os.environ, "ZORAPILOG": "nowhere/calls"})
        peer.call("put (key-no=1, words=logged)")
        self.assertIn(b"logged", (self.data / "log").read_bytes())
        self.assertEqual(peer.call("spoil (how=lose-log)"), refusal("Fatal application error"))
        errors = (site / "lib/error.log").read_text()
        self.assertIn("Can't open ZORAPILOG 'nowhere/calls' (errno=2)", errors)
        self.assertIn("the transaction stands half undone", errors)
        self.assertRegex((site / "lib/zorutab").read_bytes(), b"<api>\0+shop\0+" + bytes(self.data))

    def test_sigterm_ends_an_idle_service_and_lets_a_call_finish(self):
        self.service().ask("ping")
        self.process.terminate()
        self.assertEqual(self.process.wait(patience), 15)
        peer = self.service()
        peer.send("call slow\n")
        wait_for((self.data / "begun").exists)
        self.process.terminate()
        (self.data / "go_on").touch()
        self.assertEqual([peer.line(), peer.line()], ['status=0 (outcome="finished")', "ready"])
        self.assertEqual(peer.ask("ping"), refusal("API service shutting down"))
        self.assertEqual(self.process.wait(patience), 15)

    def test_a_call_that_outlasts_its_last_minute_is_undone(self):
        self.configure("timeout=1")
        peer = self.service()
        peer.call("put (key-no=1, words=kept)")
        peer.send("call spoil (how=endless)\n")
        wait_for((self.data / "begun").exists)
        self.process.terminate()
        status = Path(f"/proc/{self.process.pid}/status")  # tells when the alarm is set; it is rung early
        wait_for(lambda: int(status.read_text().split("SigCgt:")[1].split()[0], 16) >> (signal.SIGALRM - 1) & 1)
        self.process.send_signal(signal.SIGALRM)
        self.assertEqual([peer.line(), peer.line()], [refusal("Fatal application error"), "ready"])
        self.assertEqual(self.records(), ["1", "kept"])
        self.process.wait(patience)

    def test_tells_of_a_failed_start(self):
        self.assertEqual(self.service("fail").ask("ping"), refusal("api-server-init failed"))
        self.configure(services="program=missing")
        self.start("zorapi", "-a", "firm", "missing")
        self.assertEqual(self.accept().ask("ping"), refusal("Could not load API program"))
        self.assertEqual(self.start("zorapi", "-va", "firm", "shop").wait(patience), 255)
        self.assertIn("zorapi: Unable to locate (shop) in the configuration", self.messages())
        self.assertIn("[-a dataset] - Run as QOB server daemon", run("zorapi", "-a", "firm", "-x").stdout)
        users = site / "lib/zoruser"
        self.addCleanup(users.write_text, users.read_text())
        users.write_text("")
        self.assertEqual(run("zorapi", "-a", "firm", "shop").returncode, 255)
        self.assertIn("PROGRAM : zorapi\nSorry, user is not registered", (site / "lib/error.log").read_text())

    def test_limits_its_rate(self):
        self.configure("max-kbps=1")
        peer = self.service()
        peer.ask(f"call large (used=4, each-line={'x' * 1000})")
        self.assertEqual([peer.line(), peer.line()], ["wait", "ready"])

    def test_stands_any_request(self):
        self.storm(self.service(), "Request too long", ["call echo (", "check-compatible (", "one", "due=", "amount="])


class Manager(Fixture):
    def manager(self, **options):
        self.assertEqual(self.start("zorapimgr", "firm", **options).wait(patience), 0, self.messages())
        return self.accept()

    def test_describes_its_services(self):
        peer = self.manager()
        self.assertRegex(peer.ask("WHO"), r'^status=0 \(type="attach", version="1.1", host="[^"]+", name="firm", '
                         rf'max-con="20", api-timeout="300", data-dir="{self.data.name.lower()}", '
                         r'program\[0\]="shop", max\[0\]="3"\)$')
        names = "next-price started put fetch-one echo large spoil elsewhere with-child slow invoice journal next-mail".split()
        self.expect(peer.ask, [
            ("api-list (program=SHOP)", "status=0 (" + ", ".join(f'api[{i}]="{n}"' for i, n in enumerate(names)) + ")"),
            ("api_params\t(program='shop', api=Echo)",
             'status=0 (param[0]="one", type[0]="alpha", pic[0]="9", occurs[0]="2", dir[0]="IN", '
             'param[1]="amount", type[1]="numeric", pic[1]="-7.2", dir[1]="IN", '
             'param[2]="due", type[2]="date", dir[2]="IN", '
             'param[3]="back", type[3]="alpha", pic[3]="9", occurs[3]="2", dir[3]="OUT", '
             'param[4]="twice", type[4]="numeric", pic[4]="-7.2", dir[4]="OUT")'),
            ("api-list (program=other)", "status=0"),
            ("api-list", refusal("No 'program' key specified")),
            ("api-params (program=shop)", refusal("No 'api' key specified")),
            ("launch-service (name=shop)", refusal("No 'program' key specified")),
            ("check-compatible (version=1.0)", refusal("Unsupported QOB server version")),
            ("check-compatible (a=1, version=1.1)", refusal("No 'check-compatible' version specified")),
            ("check-compatible", "status=0"),
            ("", refusal("Unable to parse the request")),
            ("call echo", refusal("Request is not a system command")),
            ("dance", refusal("Unknown command")),
            ("terminate", "")])
        wait_for(lambda: not own_processes())
        self.assertFalse((site / "lib/zorapimgr_firm.pid").exists())

    def test_launches_services_outlives_the_broker_and_stops(self):
        peer = self.manager(extra_groups=[0, 42] if is_root else None)
        manager = own_processes()
        self.assertEqual(peer.ask('launch-service (program="Shop")'), "status=0")
        service = self.accept()
        self.assertEqual(service.call("started"), 'status=0 (word="two words")')
        self.assertEqual(service.call("put (key-no=7, words=written)"), "status=0")
        self.assertEqual(self.records(), ["7", "written"])
        self.assertEqual((self.data / "acc.dat").stat().st_uid, login.pw_uid)
        [process] = set(own_processes()) - set(manager)
        if is_root:
            groups = " ".join(map(str, sorted(os.getgrouplist(login.pw_name, login.pw_gid))))
            self.assertIn(f"Groups:\t{groups} \n", Path(f"/proc/{process}/status").read_text())
            self.assertIn(f"\0HOME={login.pw_dir}\0", Path(f"/proc/{process}/environ").read_text())
        peer.close()
        self.assertEqual(self.accept().ask("ping"), "status=0")
        self.assertEqual(service.ask("ping"), "status=0")
        self.assertEqual(run("zorapimgr", "-s", "firm").stdout, f"zorapimgr: server (pid {manager[0]}) terminated\n")
        wait_for(lambda: not own_processes())
        self.assertRegex(run("zorapimgr", "-s", "firm").stdout, r"^zorapimgr: Can't open '.*' \(errno=2\)\n$")

    def test_a_program_may_have_parameters_and_its_folder_blanks(self):
        folder = self.data / "my programs"
        folder.mkdir()
        shutil.copy(site / "lbin/shop.op6", folder)
        self.configure(services='program="$SHOP/shop one"')
        peer = self.manager(env={**os.environ, "SHOP": str(folder)})
        self.assertEqual(peer.ask('launch-service (program="$SHOP/shop one")'), "status=0")
        self.assertEqual(self.accept().call("started"), 'status=0 (word="one")')

    def test_a_second_manager_starts_only_when_the_first_was_stopped(self):
        self.manager()
        [first] = own_processes()
        second = run("zorapimgr", "firm")
        self.assertEqual(second.returncode, 255)
        self.assertIn(f"already running (pid={first})", second.stdout)
        self.assertIn(f"(pid {first}) terminated", run("zorapimgr", "-s", "firm").stdout)
        wait_for(lambda: not own_processes())
        self.manager()
        self.assertIn("terminated", run("zorapimgr", "-s", "firm").stdout)
        wait_for(lambda: not own_processes())

    @unittest.skipUnless(is_root, "takes another user")
    def test_takes_no_ordinary_user_for_the_broker(self):
        self.addCleanup(os.seteuid, 0)
        for broker in "", f", User={login.pw_name}":
            self.configure(broker=broker)
            for program in ["zorapimgr", "firm"], ["zorapi", "-a", "firm", "shop", "hello"]:
                self.start(*program)
                os.seteuid(login.pw_uid)  # whose socket it becomes
                peer = self.accept()
                os.seteuid(0)
                if broker:
                    self.assertEqual(peer.ask("ping"), "status=0", program)
                else:
                    self.assertEqual(peer.ask("ping"), "")
            run("zorapimgr", "-s", "firm")

    def test_pauses_when_it_is_dropped_at_once(self):
        start = time.monotonic()
        self.manager().close()
        self.accept()
        self.assertGreaterEqual(time.monotonic() - start, 1)

    def test_refuses_to_start(self):
        table = (site / "lbin/shop.op6").read_bytes()
        (site / "lbin/cut.op6").write_bytes(table[:200])
        (site / "lbin/astray.op6").write_bytes(table[:12] + b"\xff\xff\xff" + table[15:])
        (site / "lbin/text.op6").write_bytes(b"a" * 100)
        for services, message in [
                ("", "No API services were found"),
                ("program=shop\nmin=1", "Missing API service application"),
                ("program=none.spl", "Cannot locate the operations table for 'none.op6'"),
                ("program=faulty", "No API procedures found in the 'faulty' API program"),
                ("program=cut", "Error in the header of the operations table'"),
                ("program=astray", "Error in the header of the operations table'"),
                ("program=text", "Magic number was 0x61616161 (needed 0xd0aff0a)")]:
            self.configure(services=services)
            result = run("zorapimgr", "firm")
            self.assertEqual(result.returncode, 255)
            self.assertIn(message, result.stdout)
        self.assertIn("Usage: zorapimgr [-v][-x] [dataset]", run("zorapimgr", "-vx").stdout)

    def test_stands_any_request(self):
        self.storm(self.manager(), "Request command too long",
                   ["api-params (", "check-compatible(", "call ", "program=", "api=", "shop", "echo"])


class Ports(Fixture):
    def ports_server(self, lines, *options):
        ports = site / "ports"  # where nobody else can write it
        ports.write_text(lines)
        ports.chmod(0o644)
        return self.start("zorapiports", "-p", str(self.port), *options, ports, cwd=self.data).wait(patience)

    def test_serves_each_port_to_its_own_user(self):
        self.port, first, second = free_ports(3)
        lines = f"# services\n{first},one,{login.pw_name},,shop one\n999,bad,,,shop\n {second} ,two,,,shop two\n"
        self.assertEqual(self.ports_server(lines, "-m", "10"), 0)
        self.assertIn("Illegal port 999", self.messages())
        self.assertEqual(self.ports_server(lines), 255, "a second server")
        peer = self.connect(self.port)
        self.expect(peer.ask, [("api-ports", f'status=0 (max_connections=10,ports="{first},{second}")'),
                               ("PING", refusal("Unknown command")),
                               ("call x", refusal("Can't call functions using this service")),
                               ("terminate", "")])
        self.assertEqual(self.connect(self.port).ask("GET / HTTP/1.1"), "")
        for port, word in (first, "one"), (second, "two"):
            peer = self.connect(port)
            self.assertEqual(peer.call("started"), f'status=0 (word="{word}")')
            self.expect(peer.ask, [("check-compatible (version=1.1)", "status=0"), ("terminate", "status=0")])
            peer = self.connect(port)
            self.assertEqual(peer.call("started"), f'status=0 (word="{word}")')
            self.assertEqual(peer.ask("terminate"), "")
        if is_root:
            client = "exec 3<> /dev/tcp/127.0.0.1/$0; echo ping >&3; head -n 1 <&3 2> /dev/null"
            for user, port, reply in ("nobody", first, "status=0\n"), ("nobody", second, ""), ("daemon", first, ""):
                self.assertEqual(run("bash", "-c", client, str(port), user=user).stdout, reply)
        peer = self.connect(self.port)
        self.assertEqual(peer.ask("ping"), "status=0")
        self.assertIn(") killed", run("zorapiports", "-p", str(self.port), "-s").stdout)
        socket.create_server(("127.0.0.1", self.port)).close()  # another one can be started at once
        self.expect(peer.ask, [("ping", 'status=1,message="API Port Service Killed"'),
                               ("help", refusal("API Port Service Killed"))])
        wait_for(lambda: not own_processes())

    def test_waits_for_its_own_port(self):
        [self.port] = free_ports(1)
        with socket.create_server(("127.0.0.1", self.port)):
            starter = threading.Thread(target=self.ports_server, args=("", "-n"))
            starter.start()
            wait_for(lambda: f"port {self.port}" in self.messages())
        self.assertEqual(self.connect(self.port).ask("ping"), "status=0")
        starter.join()

    def test_waits_for_a_port_and_leaves_that_of_a_crashed_service_to_nobody(self):
        self.port, port = free_ports(2)
        with socket.create_server(("127.0.0.1", port)):  # as behind a restart, while a call still runs
            self.assertEqual(self.ports_server(f"{port},one,,,shop one\n"), 0)
            self.assertIn("server connection error (98)", self.messages())
        self.assertEqual(self.connect(port).call("started"), 'status=0 (word="one")')
        command = f"{site}/bin/zorapi\0-w\0{port}\0".encode()
        [service] = [pid for pid in own_processes() if Path(f"/proc/{pid}/cmdline").read_bytes().startswith(command)]
        os.kill(service, signal.SIGKILL)
        wait_for(lambda: service not in own_processes())
        for family, host in (socket.AF_INET, "127.0.0.1"), (socket.AF_INET6, "::1"):
            with self.assertRaises(OSError):
                socket.create_server((host, port), family=family)
        users = site / "lib/zoruser"
        self.addCleanup(users.write_text, registered := users.read_text())
        users.write_text("")
        log = site / "lib/error.log"
        refusals = log.read_text().count("not registered")
        wait_for(lambda: log.read_text().count("not registered") > refusals)
        with self.assertRaises(OSError):
            socket.create_server(("127.0.0.1", port))
        users.write_text(registered)
        peer = self.connect(port)
        self.assertEqual(peer.call("started"), 'status=0 (word="one")')
        peer.close()
        [again] = set(own_processes()) - {service} - {int((site / f"lib/zorapiports{self.port}.pid").read_text())}
        os.kill(again, signal.SIGTERM)  # its user wants it to end
        wait_for(lambda: socket.socket().connect_ex(("127.0.0.1", port)) != 0)

    def test_stands_any_request(self):
        [self.port] = free_ports(1)
        (site / f"lib/zorapiports{self.port}.pid").mkdir()
        self.assertEqual(self.ports_server("5,,,,shop\n6,,,\n #,,,,shop\n", "-n"), 0)
        self.assertRegex(self.messages(), r"No program specified for API port 6\n.*invalid API port \(#\)")
        self.assertIn("so -s won't stop this server", self.messages())
        peer = self.connect(self.port)
        self.assertEqual(peer.ask("api_ports"), f'status=0 (max_connections=0,ports="{self.port + 5}")')
        self.storm(peer, "Command too long", ["api-ports ", "call", "ping"])

    def test_the_sample_service(self):
        subprocess.run([here / "../../examples/run", self.data], check=True, stdout=subprocess.DEVNULL,
                       env={**os.environ, "ZORPATH": ""})
        [port] = free_ports(1)
        self.start("zorapi", "-w", str(port), "web_shop", cwd=self.data)
        self.expect(self.connect(port).call, [
            ('take-delivery (delivered="B-100", pieces=20)', 'status=0 (in-stock="56")'),
            ('ask-price (wanted="B-100")', 'status=0 (sold-as="Bolt M8, box of 100",costs="12.5",in-stock="56")')])
        self.peers[-1].close()
        # A web page can have its reader's browser send this.
        for begin in "POST / HTTP/1.1", "GET /" + "x" * 20000 + " HTTP/1.1", "\x16\3\1\2":
            self.assertEqual(self.connect(port).ask(begin + '\r\n\r\ncall take-delivery (delivered="B-100", pieces=20)'), "")
        encrypted = self.connect(port)
        encrypted.send("\x16\3")  # whose first line never ends
        self.assertEqual(encrypted.line(), "")
        self.assertIn('in-stock="56"', self.connect(port).call('ask-price (wanted="B-100")'))


if not (built / "zorapi").exists():
    sys.exit(77)
unittest.main()
