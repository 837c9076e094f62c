import codecs
import select
import subprocess
import time

PIECE_BYTES = 65536
MAX_BYTES_OF_CHARACTER = 4
PAUSE_SECONDS = 0.025


class Output:
    """What the command prints, as far as there is room for it."""

    def __init__(self, max_characters):
        self.characters_left = max_characters
        self.bytes_left = max_characters * MAX_BYTES_OF_CHARACTER
        self.is_truncated = False

    def keep(self, stream, data):
        text = stream.decoder.decode(data, final=not data)
        self.bytes_left -= len(data)
        self.is_truncated = len(text) > self.characters_left or self.bytes_left < 0
        kept = text[: self.characters_left]
        self.characters_left -= len(kept)
        stream.text += kept


class Stream:
    def __init__(self, pipe):
        self.pipe = pipe
        self.decoder = codecs.getincrementaldecoder("utf-8")("replace")
        self.text = ""
        self.is_open = True

    def fileno(self):
        return self.pipe.fileno()


def start_shell():
    """The shell reads its command from a pipe: as an argument, whoever lists the processes would read it, too."""
    folder, _, _ = pin_directory(input["cwd"], input["cwdIdentity"])
    # The lowest free ones, as the shell's syntax wants them; and a command is shorter than what a pipe holds.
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


def follow(shell, streams, output, deadline):
    """False when it takes too long. What it leaves behind may hold its output open, which is no reason to wait."""
    while time.monotonic() < deadline:
        # Asked first, so that its last words are read.
        has_ended = shell.poll() is not None
        ready, _, _ = select.select([stream for stream in streams if stream.is_open], [], [], PAUSE_SECONDS)
        for stream in ready:
            data = os.read(stream.fileno(), PIECE_BYTES)
            stream.is_open = bool(data)
            output.keep(stream, data)
            if output.is_truncated:
                return True
        if has_ended and not ready:
            return True
    return False


def run_command():
    shell = start_shell()
    started = time.monotonic()
    streams = [Stream(shell.stdout), Stream(shell.stderr)]
    output = Output(input["maxOutputChars"])
    is_in_time = follow(shell, streams, output, started + input["timeoutMs"] / 1000)
    exit_code = shell.poll()
    is_successful = exit_code == 0 and not output.is_truncated
    emit(
        {
            "status": "timed_out" if not is_in_time else "completed" if is_successful else "failed",
            "exitCode": exit_code if exit_code is not None and exit_code >= 0 else None,
            "stdout": streams[0].text,
            "stderr": streams[1].text,
            "truncated": output.is_truncated,
            "outputInvalid": False,
            "durationMs": round((time.monotonic() - started) * 1000),
        }
    )


run_command()
