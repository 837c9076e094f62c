"""Runs programs for a distribution without their supervisor. Each can be met at any of its steps.

Python takes far longer to start than one of them runs, so each has a copy of this process.
"""

# The programs import these, too, and find them here.
import base64
import contextlib
import ctypes
import hashlib
import json
import os
import posixpath
import re
import signal
import stat
import sys
import time
import traceback
import urllib.parse

PR_SET_PDEATHSIG = 1
REQUESTS, ANSWERS = sys.argv[1:]


def run(request):
    steps_left = request.get("nth", 0)

    def watch(frame, event, function):
        nonlocal steps_left
        if event not in ("call", "c_call"):
            return
        name = function.__name__ if event == "c_call" else frame.f_code.co_name
        if name in request["steps"]:
            steps_left -= 1
            if steps_left == 0:
                exec(request["meanwhile"], {"os": os})

    names = {
        "input": request["input"],
        "emit": lambda value: print(json.dumps(value)),
        "safe_environment": {"HOME": request["home"]},
    }
    program = compile(request["script"], "<program>", "exec")
    if "steps" in request:
        sys.setprofile(watch)
    exec(program, names)


def run_as(user, request, output):
    os.dup2(output, sys.stdout.fileno())
    if user != os.getuid():
        os.setgroups([])
        os.setresgid(user, user, user)
        os.setresuid(user, user, user)
    status = 0
    try:
        run(request)
    except BaseException:
        traceback.print_exc(file=sys.stdout)
        status = 1
    sys.stdout.flush()
    os._exit(status)


# A test file that is killed takes this process along.
ctypes.CDLL(None).prctl(PR_SET_PDEATHSIG, signal.SIGKILL)
print("ready", flush=True)
while True:
    with open(REQUESTS) as file:
        request = json.load(file)
    reader, writer = os.pipe()
    child = os.fork()
    if child == 0:
        run_as(request["userId"], request, writer)
    os.close(writer)
    with open(reader) as file:
        said = file.read()
    _, status = os.waitpid(child, 0)
    with open(ANSWERS, "w") as file:
        json.dump({"said": said, "status": os.waitstatus_to_exitcode(status)}, file)
