# This text is passed on a command line of Windows, which changes double quotes and backslashes. So it has
# none.
import json, os, sys
# Up to Python 3.6, names beyond ASCII can't be used in the plain locale that the launcher leaves.
if sys.getfilesystemencoding() != 'utf-8' and os.environ.get('LC_ALL') != 'C.UTF-8':
    with open('/proc/self/cmdline', 'rb') as file:
        command = file.read().split(bytes(1))[:-1]
    os.execve(command[0], command, dict(os.environ, LC_ALL='C.UTF-8'))
line = bytearray()
while True:
    # One byte at a time, so that what follows the line is left for the program that the line holds.
    byte = os.read(0, 1)
    if byte in (b'', bytes([10])):
        break
    line += byte
    if len(line) > 262144:
        raise SystemExit('bootstrap')
exec(compile(json.loads(line.decode()), '<kv-wsl-supervisor>', 'exec'), {'__name__': '__main__'})
