/** What the mode of a file says, on systems that have one. */
export const ORDINARY_RIGHTS = 0o777;

const ANY_WRITE_RIGHT = 0o222n;

/** Somebody has protected it: neither its owner nor anybody else may write to it. */
export const isWriteProtected = ({ mode }: { mode: bigint }) => (mode & ANY_WRITE_RIGHT) === 0n;
