"""Runs one program of the host, and tells how it ended once nothing that it has started is left.

Standard input stays open for as long as the host wants the work. Its end, or anything that comes after the
go-ahead, ends the work.
"""

import ctypes
import hashlib
import json
import os
import pwd
import select
import signal
import stat
import time
import types

MAX_REQUEST_BYTES = 25165824
PIECE_BYTES = 65536
CLEANUP_SECONDS = 5
# Asks a program to end. One that is changing files obeys only where none of them is left half changed.
STOP = signal.SIGRTMIN
STOP_SECONDS = 1

PR_SET_DUMPABLE = 4
PR_CAPBSET_DROP = 24
PR_SET_CHILD_SUBREAPER = 36
PR_SET_NO_NEW_PRIVS = 38
CAPABILITY_VERSION = 0x20080522
CAP_SETPCAP = 8
CAP_SYS_PTRACE = 19

libc = ctypes.CDLL(None)


def require(is_met, code="LOCAL_AGENT_CAPABILITY_UNAVAILABLE"):
    if not is_met:
        raise RuntimeError(code)


def code_of(error, otherwise):
    """Texts of errors can hold anything of the person's, so only codes leave this system."""
    text = str(error)
    return text if text.startswith("LOCAL_AGENT_") and len(text) <= 80 else otherwise


def to_json(value):
    return json.dumps(value, separators=(",", ":"), allow_nan=False).encode()


def write_all(descriptor, data):
    rest = memoryview(data)
    while rest:
        rest = rest[os.write(descriptor, rest) :]


def write_frame(frame):
    write_all(1, to_json(frame) + b"\n")


def read_request():
    line = bytearray()
    while not line.endswith(b"\n"):
        piece = os.read(0, PIECE_BYTES)
        require(piece, "LOCAL_AGENT_CANCELLED")
        line += piece
        require(len(line) <= MAX_REQUEST_BYTES, "LOCAL_AGENT_LIMIT_EXCEEDED")
        require(b"\n" not in piece[:-1], "LOCAL_AGENT_CANCELLED")
    return json.loads(line.decode())


def control_process(option, value):
    require(libc.prctl(option, *[ctypes.c_ulong(argument) for argument in (value, 0, 0, 0)]) == 0)


class CapabilityHeader(ctypes.Structure):
    _fields_ = [("version", ctypes.c_uint32), ("pid", ctypes.c_int)]


class CapabilitySets(ctypes.Structure):
    _fields_ = [(name, ctypes.c_uint32) for name in ("effective", "permitted", "inheritable")]


def give_up_tracing():
    """Gives up tracing for good, here and in all children: a tracer could write as the supervisor."""
    header = CapabilityHeader(CAPABILITY_VERSION, 0)
    sets = (CapabilitySets * 2)()
    require(libc.capget(ctypes.byref(header), sets) == 0)
    if sets[0].effective & 1 << CAP_SETPCAP:
        control_process(PR_CAPBSET_DROP, CAP_SYS_PTRACE)
    for name, _ in CapabilitySets._fields_:
        setattr(sets[0], name, getattr(sets[0], name) & ~(1 << CAP_SYS_PTRACE))
    require(libc.capset(ctypes.byref(header), sets) == 0)
    control_process(PR_SET_NO_NEW_PRIVS, 1)
    control_process(PR_SET_DUMPABLE, 0)


def identify_program(path):
    real = os.path.realpath(path)
    entry = os.stat(real)
    require(stat.S_ISREG(entry.st_mode) and os.access(real, os.X_OK))
    numbers = (entry.st_dev, entry.st_ino, entry.st_size, entry.st_mtime_ns, entry.st_ctime_ns)
    return [real] + [str(number) for number in numbers] + [entry.st_mode]


def read_text(path):
    with open(path, encoding="utf-8") as file:
        return file.read().strip()


def identify_guest(home):
    """The identity changes after a restart, and with another account, shell or interpreter."""
    identity = [
        os.getuid(),
        os.getgid(),
        home,
        identify_program("/bin/sh"),
        identify_program("/usr/bin/python3"),
        read_text("/proc/sys/kernel/random/boot_id"),
        read_text("/etc/machine-id"),
    ]
    text = json.dumps(identity, separators=(",", ":"), ensure_ascii=False)
    return hashlib.sha256(text.encode()).hexdigest()


def build_environment(home):
    return {
        "HOME": home,
        "PATH": "/usr/local/bin:/usr/bin:/bin:/usr/local/sbin:/usr/sbin:/sbin",
        "TMPDIR": "/tmp",
        "TMP": "/tmp",
        "TEMP": "/tmp",
        "SHELL": "/bin/sh",
        "LANG": "C.UTF-8",
        "LC_ALL": "C.UTF-8",
    }


class Result:
    """Takes the program's result, which may be given only once."""

    def __init__(self, descriptor, max_bytes):
        self.descriptor = descriptor
        self.max_bytes = max_bytes
        self.is_given = False

    def give(self, value):
        require(not self.is_given, "LOCAL_AGENT_INTERNAL_ERROR")
        data = to_json({"ok": True, "data": value})
        require(len(data) <= self.max_bytes, "LOCAL_AGENT_LIMIT_EXCEEDED")
        self.is_given = True
        write_all(self.descriptor, data)


def work(request, names, descriptor):
    """Runs the program, in a process of its own that has no connection to the host."""
    result = Result(descriptor, request["maxOutputBytes"])
    try:
        nothing = os.open(os.devnull, os.O_RDWR)
        for standard in range(3):
            os.dup2(nothing, standard)
        if nothing > 2:
            os.close(nothing)
        give_up_tracing()
        module = types.ModuleType("__kv_wsl_worker__")
        module.__dict__.update(names, input=request.get("input"), emit=result.give)
        exec(compile(request["script"], "<kv-wsl-worker>", "exec"), module.__dict__)
        require(result.is_given, "LOCAL_AGENT_INTERNAL_ERROR")
    except BaseException as error:
        if not result.is_given:
            write_all(descriptor, to_json({"ok": False, "code": code_of(error, "LOCAL_AGENT_INTERNAL_ERROR")}))


def start_work(request, names):
    """Gives the new process, and the pipe with its result, which programs that it starts don't get."""
    reading, writing = os.pipe()
    worker = os.fork()
    if worker == 0:
        try:
            os.close(reading)
            # The program may end its whole process group, to which the supervisor must not belong.
            os.setsid()
            work(request, names, writing)
        finally:
            os._exit(0)
    os.close(writing)
    return worker, reading


def wait_for_result(worker, reading, request):
    deadline = time.monotonic() + request["timeoutMs"] / 1000
    result = bytearray()
    is_open = True
    while worker or is_open:
        require(time.monotonic() < deadline, "LOCAL_AGENT_TIMED_OUT")
        ready, _, _ = select.select([0, reading] if is_open else [0], [], [], 0.025)
        require(0 not in ready, "LOCAL_AGENT_CANCELLED")
        if reading in ready:
            piece = os.read(reading, PIECE_BYTES)
            is_open = bool(piece)
            result += piece
            require(len(result) <= request["maxOutputBytes"], "LOCAL_AGENT_LIMIT_EXCEEDED")
        if worker and os.waitpid(worker, os.WNOHANG)[0]:
            worker = None
    return bytes(result)


def read_result(data):
    try:
        return dict(json.loads(data.decode()))
    except ValueError:
        raise RuntimeError("LOCAL_AGENT_INTERNAL_ERROR") from None


def read_children():
    """The processes that were started here, and those whose parent has died."""
    try:
        return [int(child) for child in read_text("/proc/thread-self/children").split()]
    except FileNotFoundError:
        # Not every kernel keeps that list. To look at all processes of a busy system can take seconds.
        return [int(name) for name in os.listdir("/proc") if name.isdigit() and is_child(name)]


def is_child(process):
    try:
        with open("/proc/{}/stat".format(process), "rb") as file:
            # The name of the process comes first, and can hold any character.
            return int(file.read().rpartition(b")")[2].split()[1]) == os.getpid()
    except OSError:
        return False


def has_children():
    """Collects dead children. Only the system's answer that none is left is proof; a list isn't."""
    try:
        while os.waitpid(-1, os.WNOHANG)[0]:
            pass
        return True
    except ChildProcessError:
        return False


def stop(worker):
    deadline = time.monotonic() + STOP_SECONDS
    try:
        while not os.waitpid(worker, os.WNOHANG)[0] and time.monotonic() < deadline:
            os.kill(worker, STOP)
            time.sleep(0.01)
    except ChildProcessError:
        # The worker had ended before.
        pass


def read_last_words(reading):
    """What a stopped program has still reported about its work."""
    os.set_blocking(reading, False)
    try:
        return json.loads(os.read(reading, PIECE_BYTES).decode())["data"]
    except (BlockingIOError, ValueError, KeyError):
        return None


def end_children():
    deadline = time.monotonic() + CLEANUP_SECONDS
    while has_children():
        for child in read_children():
            try:
                os.kill(child, signal.SIGKILL)
            except ProcessLookupError:
                pass
        require(time.monotonic() < deadline)
        time.sleep(0.01)


def run():
    request = read_request()
    control_process(PR_SET_CHILD_SUBREAPER, 1)
    # From now on, other processes of the same account can't reach this one's memory or its connection to the
    # host.
    control_process(PR_SET_DUMPABLE, 0)
    # A command may signal all processes with the name that this one has, too. Handlers aren't passed on to
    # programs that are started from here, so the signals still end those.
    for name in ("SIGHUP", "SIGINT", "SIGQUIT", "SIGTERM", "SIGUSR1", "SIGUSR2"):
        signal.signal(getattr(signal, name), lambda *_: None)
    home = os.path.realpath(pwd.getpwuid(os.getuid()).pw_dir)
    require(os.path.isdir(home), "LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE")
    identity = identify_guest(home)
    require(request.get("expectedIdentity") in (None, identity), "LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE")
    environment = build_environment(home)
    os.environ.clear()
    os.environ.update(environment)
    write_frame({"phase": "starting"})
    # Nothing runs until the host has read this line and given the go-ahead, so nothing ever runs without its
    # knowledge.
    require(os.read(0, 1) == b"G", "LOCAL_AGENT_CANCELLED")
    names = {"guest_identity": identity, "safe_environment": environment}
    worker, reading = start_work(request, names)
    try:
        return read_result(wait_for_result(worker, reading, request))
    except RuntimeError as error:
        stop(worker)
        return {"ok": False, "code": str(error), "data": read_last_words(reading)}


def main():
    try:
        outcome = run()
    except BaseException as error:
        outcome = {"ok": False, "code": code_of(error, "LOCAL_AGENT_CAPABILITY_UNAVAILABLE")}
    is_clean = True
    try:
        end_children()
    except BaseException:
        is_clean = False
        outcome = {"ok": False, "code": "LOCAL_AGENT_RESULT_UNKNOWN"}
    write_frame(dict(cleaned=is_clean, **outcome))


main()
