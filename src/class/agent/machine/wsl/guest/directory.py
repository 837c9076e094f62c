import hashlib
import json
import os

FOLDER = os.O_RDONLY | os.O_DIRECTORY | os.O_CLOEXEC | os.O_NOFOLLOW
MAX_PATH_LENGTH = 32768


def require_directory(is_met):
    if not is_met:
        raise RuntimeError("LOCAL_AGENT_DIRECTORY_INVALID")


def open_directory(cwd):
    """Goes down from the root, so that no part of the path can be a link."""
    descriptor = os.open("/", FOLDER)
    try:
        for name in cwd.split("/")[1:] if cwd != "/" else []:
            folder = os.open(name, FOLDER, dir_fd=descriptor)
            os.close(descriptor)
            descriptor = folder
        return descriptor
    except BaseException:
        os.close(descriptor)
        raise


def identify_directory(descriptor, cwd):
    """Fails when the open folder isn't, or is no longer, the one of this path."""
    entry = os.fstat(descriptor)
    named = os.stat(cwd, follow_symlinks=False)
    require_directory(os.readlink("/proc/self/fd/{}".format(descriptor)) == cwd)
    require_directory((named.st_dev, named.st_ino) == (entry.st_dev, entry.st_ino))
    identity = [cwd, str(entry.st_dev), str(entry.st_ino)]
    text = json.dumps(identity, separators=(",", ":"), ensure_ascii=False)
    return hashlib.sha256(text.encode()).hexdigest()


def pin_directory(cwd, expected_identity=None):
    """Opens a folder, which the caller has to close. Fails when it hasn't the expected identity."""
    descriptor = None
    try:
        require_directory(cwd.startswith("/") and not cwd.startswith("//") and os.path.normpath(cwd) == cwd)
        descriptor = open_directory(cwd)
        identity = identify_directory(descriptor, cwd)
        require_directory(expected_identity in (None, identity))
        return descriptor, cwd, identity
    except Exception:
        if descriptor is not None:
            os.close(descriptor)
        raise RuntimeError("LOCAL_AGENT_DIRECTORY_INVALID") from None


def is_guest_path(path):
    """Whether this is a path of the guest, not one written for Windows."""
    has_control = any(ord(character) < 32 or 127 <= ord(character) < 160 for character in path)
    is_on_drive = path[:1].isalpha() and path[1:2] == ":"
    return 0 < len(path) <= MAX_PATH_LENGTH and "\\" not in path and not has_control and not is_on_drive


def get_directory(candidate, base_path=None):
    """Finds a folder, by default the home folder. Its path can be relative and lead through links."""
    path = safe_environment["HOME"] if candidate is None else candidate
    require_directory(isinstance(path, str) and is_guest_path(path))
    if not path.startswith("/"):
        require_directory(isinstance(base_path, str) and base_path.startswith("/"))
        path = os.path.join(base_path, path)
    descriptor, cwd, identity = pin_directory(os.path.realpath(path))
    os.close(descriptor)
    return {"cwd": cwd, "cwdIdentity": identity}
