/** What the mode of a file says, on systems that have one. */
export const ORDINARY_RIGHTS = 0o777;

/** With those that change who runs a file, or who may take names from a folder. */
export const ALL_RIGHTS = 0o7777;

/** In such a folder names go only by the hand of their files' owners. */
export const STICKY = 0o1000n;

/** What a file that comes from a server may have here: whatever that says, nobody else may write to it. */
export const FETCHED_RIGHTS = 0o755;

/** Without them not even its owner can fill it. */
export const OWNER_FILLS = 0o600;

/** Without them not even its owner can fill a folder. */
export const OWNER_FILLS_FOLDER = 0o700;

/** Everybody's. */
export const READ_RIGHTS = 0o444;
export const WRITE_RIGHTS = 0o222;

/** Somebody has protected it: neither its owner nor anybody else may write to it. */
export const isWriteProtected = ({ mode }: { mode: bigint }) => (mode & BigInt(WRITE_RIGHTS)) === 0n;
