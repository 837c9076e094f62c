"""Runs a program for a distribution without its supervisor. It can be met at any of its steps."""

import json
import os
import sys

request = json.load(sys.stdin)
steps_left = request.get("nth", 0)


def watch(frame, event, function):
    global steps_left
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
