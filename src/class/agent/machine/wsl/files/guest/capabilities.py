import ctypes
import os
import sys


def has(*names):
    return all(hasattr(os, name) for name in names)


read = sys.platform == "linux" and has("O_NOFOLLOW", "O_DIRECTORY", "pread", "scandir")
has_exchange = hasattr(ctypes.CDLL(None), "renameat2")
atomic = read and has_exchange and has("listxattr", "getxattr", "setxattr", "removexattr", "fsync")
emit({"read": read, "atomic": atomic})
