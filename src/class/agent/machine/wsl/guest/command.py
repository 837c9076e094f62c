import codecs
import select
import subprocess
import time

PIECE_BYTES = 65536
PAUSE_SECONDS = 0.025


class Stream:
    """Keeps the beginning and the end of one output of the command, as far as there is room."""

    def __init__(self, pipe, characters_of_end):
        self.pipe = pipe
        self.decoder = codecs.getincrementaldecoder("utf-8")("replace")
        self.characters_of_end = characters_of_end
        self.start = ""
        self.end = ""
        self.missing_lines = None
        self.is_open = True

    def fileno(self):
        return self.pipe.fileno()

    def read(self):
        data = os.read(self.fileno(), PIECE_BYTES)
        self.is_open = bool(data)
        text = self.decoder.decode(data, final=not data)
        room = self.characters_of_end - len(self.start)
        self.start += text[:room]
        self.end += text[room:]
        # Cutting after each piece would copy a long output over and over.
        if len(self.end) > 2 * self.characters_of_end:
            missing = self.end[: -self.characters_of_end]
            self.missing_lines = (self.missing_lines or 0) + missing.count("\n")
            self.end = self.end[len(missing) :]

    def tell(self):
        return {"start": self.start, "end": self.end, "missingLines": self.missing_lines}


def start_shell():
    """The shell reads its command from a pipe. An argument could be seen by all who list processes."""
    folder, _, _ = pin_directory(input["cwd"], input["cwdIdentity"])
    # The shell's syntax takes numbers of one digit, and these are the lowest free ones. A pipe holds more
    # than the longest command.
    reading, writing = os.pipe()
    try:
        os.write(writing, input["command"].encode())
        os.close(writing)
        os.fchdir(folder)
        return subprocess.Popen(
            ["/bin/sh", "-c", f'eval "exec {reading}<&-; $(cat <&{reading})"'],
            pass_fds=(reading,),
            stdin=subprocess.DEVNULL,
            stdout=subprocess.PIPE,
            stderr=subprocess.PIPE,
            env=safe_environment,
        )
    finally:
        os.close(reading)
        os.close(folder)


def follow(shell, streams, deadline):
    """False on a timeout. Waits only for the shell: what it leaves behind may hold its outputs open."""
    while time.monotonic() < deadline:
        # Asked before reading, so that the shell's last output isn't missed.
        has_ended = shell.poll() is not None
        ready, _, _ = select.select([stream for stream in streams if stream.is_open], [], [], PAUSE_SECONDS)
        for stream in ready:
            stream.read()
        if has_ended and not ready:
            return True
    return False


def run_command():
    shell = start_shell()
    started = time.monotonic()
    streams = [Stream(pipe, input["maxOutputChars"] // 2) for pipe in (shell.stdout, shell.stderr)]
    is_in_time = follow(shell, streams, started + input["timeoutMs"] / 1000)
    exit_code = shell.poll()
    emit(
        {
            "status": "timed_out" if not is_in_time else "completed" if exit_code == 0 else "failed",
            "exitCode": exit_code if exit_code is not None and exit_code >= 0 else None,
            "stdout": streams[0].tell(),
            "stderr": streams[1].tell(),
        }
    )


run_command()
