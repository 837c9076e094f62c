/** The nine ordinary permission bits in the mode of a file. */
export const ORDINARY_RIGHTS = 0o777;

/** The ordinary permissions and the three special ones: setuid, setgid and the sticky bit. */
export const ALL_RIGHTS = 0o7777;

/** In a folder with this bit, only the owner of a file can rename or remove it. */
export const STICKY = 0o1000n;

/**
 * The most permissions that a file from a server can have here. Whatever the server says, no other user can
 * write to it.
 */
export const FETCHED_RIGHTS = 0o755;

/** The permissions that the owner needs to write a file's content. */
export const OWNER_FILLS = 0o600;

/** The permissions that the owner needs to put something into a folder. */
export const OWNER_FILLS_FOLDER = 0o700;

/** Read and write permissions for the owner, the group and everybody else. */
export const READ_RIGHTS = 0o444;
export const WRITE_RIGHTS = 0o222;

/** Whether a file is protected, so that neither its owner nor anybody else can write to it. */
export const isWriteProtected = ({ mode }: { mode: bigint }) => (mode & BigInt(WRITE_RIGHTS)) === 0n;
