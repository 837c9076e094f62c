found = get_directory(input["path"], input.get("basePath"))
require_directory(input.get("expectedDirectoryIdentity") in (None, found["cwdIdentity"]))
emit(found)
