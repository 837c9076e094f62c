import select
import subprocess
import time

PROCESS_PATH = "/bin:/usr/bin"
PORT_PATH = "/usr/bin:/bin:/usr/sbin:/sbin"
PROCESS_ARGUMENTS = ["-A", "-ww", "-o", "pid=,ppid=,rss=,comm="]
PORT_ARGUMENTS = ["-H", "-lntu"]
PIECE_BYTES = 8192
MAX_LIST_BYTES = 1048576
MAX_VERSION_BYTES = 8192
ARCHITECTURES = {"x86_64": "x64", "aarch64": "arm64"}


class QueryError(Exception):
    """A failure whose text is an error code."""


def require_answer(is_met, code="LOCAL_AGENT_CAPABILITY_UNAVAILABLE"):
    if not is_met:
        raise QueryError(code)


def find_program(names, path, folder):
    """The program's real path, never in the folder that the agent works in, which may be anybody's."""
    for name in names:
        for entry in path.split(":"):
            place = os.path.realpath(entry)
            program = os.path.realpath(os.path.join(entry, name))
            is_foreign = not entry.startswith("/") or folder in (place, os.path.dirname(program))
            if not is_foreign and os.path.isfile(program) and os.access(program, os.X_OK):
                return program
    return None


def run_query(program, arguments, max_bytes, seconds):
    """Gives what a program prints in English. The supervisor ends the program when this fails."""
    deadline = time.monotonic() + seconds
    process = subprocess.Popen(
        [program] + arguments,
        stdin=subprocess.DEVNULL,
        stdout=subprocess.PIPE,
        stderr=subprocess.PIPE,
        env=dict(safe_environment, LANG="C", LC_ALL="C"),
    )
    outputs = {process.stdout: b"", process.stderr: b""}
    unread = list(outputs)
    while unread:
        require_answer(time.monotonic() < deadline, "LOCAL_AGENT_TIMED_OUT")
        for pipe in select.select(unread, [], [], 0.05)[0]:
            piece = os.read(pipe.fileno(), PIECE_BYTES)
            outputs[pipe] += piece
            require_answer(sum(map(len, outputs.values())) <= max_bytes, "LOCAL_AGENT_LIMIT_EXCEEDED")
            if not piece:
                unread.remove(pipe)
    try:
        exit_code = process.wait(max(deadline - time.monotonic(), 0.01))
    except subprocess.TimeoutExpired:
        raise QueryError("LOCAL_AGENT_TIMED_OUT") from None
    return exit_code, outputs[process.stdout].decode(), outputs[process.stderr].decode()


def read_facts():
    with open("/proc/uptime", encoding="ascii") as file:
        uptime = float(file.read(128).split()[0])
    system = os.uname()
    page = os.sysconf("SC_PAGE_SIZE")
    return {
        "platform": "linux",
        "architecture": ARCHITECTURES.get(system.machine, system.machine),
        "release": system.release,
        "cpuCount": len(os.sched_getaffinity(0)),
        "totalMemoryBytes": os.sysconf("SC_PHYS_PAGES") * page,
        "freeMemoryBytes": os.sysconf("SC_AVPHYS_PAGES") * page,
        "uptimeSeconds": int(uptime),
    }


def read_version(tool, folder):
    names = ["python3", "python"] if tool == "python" else [tool]
    program = find_program(names, safe_environment["PATH"], folder)
    if program is None:
        return None
    exit_code, output, errors = run_query(program, ["--version"], MAX_VERSION_BYTES, 2)
    return "\n".join(text for text in (output, errors) if text.strip()) if exit_code == 0 else None


def read_list(name, path, arguments, folder):
    program = find_program([name], path, folder)
    require_answer(program)
    exit_code, output, errors = run_query(program, arguments, MAX_LIST_BYTES, 5)
    denials = ("permission denied", "operation not permitted")
    is_denied = any(denial in errors.lower() for denial in denials)
    is_whole = exit_code == 0 and not errors.strip()
    require_answer(is_whole or not is_denied, "LOCAL_AGENT_PERMISSION_DENIED")
    require_answer(is_whole)
    return {"output": output}


def answer_in(folder):
    operation = input["operation"]
    if operation == "native_system_info":
        return read_facts()
    if operation == "native_tool_versions":
        return {"items": [{"tool": tool, "output": read_version(tool, folder)} for tool in input["tools"]]}
    if operation == "native_process_list":
        return read_list("ps", PROCESS_PATH, PROCESS_ARGUMENTS, folder)
    require_answer(operation == "native_port_list", "LOCAL_AGENT_INVALID_INPUT")
    return read_list("ss", PORT_PATH, PORT_ARGUMENTS, folder)


def answer():
    if input["operation"] == "probe":
        programs = {"process": ("ps", PROCESS_PATH), "ports": ("ss", PORT_PATH)}
        return {key: find_program([name], path, "/") is not None for key, (name, path) in programs.items()}
    descriptor, folder, _ = pin_directory(input["cwd"], input["cwdIdentity"])
    try:
        os.fchdir(descriptor)
    finally:
        os.close(descriptor)
    return answer_in(folder)


def answer_or_code():
    try:
        return {"ok": True, "data": answer()}
    except QueryError as error:
        return {"ok": False, "code": str(error)}
    except PermissionError:
        return {"ok": False, "code": "LOCAL_AGENT_PERMISSION_DENIED"}
    except (OSError, ValueError):
        return {"ok": False, "code": "LOCAL_AGENT_CAPABILITY_UNAVAILABLE"}


emit(answer_or_code())
