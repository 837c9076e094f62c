# Comes on a command line of Windows, which changes double quotes and backslashes: it has none.
import json, os
line = bytearray()
while True:
    # One at a time, so that what follows the line is left for the program that it holds.
    byte = os.read(0, 1)
    if byte in (b'', bytes([10])):
        break
    line += byte
    if len(line) > 262144:
        raise SystemExit('bootstrap')
exec(compile(json.loads(line.decode()), '<kv-wsl-supervisor>', 'exec'), {'__name__': '__main__'})
