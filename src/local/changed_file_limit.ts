/**
 * The agent can't change or delete longer files on this machine, because a change reads the whole file before
 * and afterwards. The limit holds for the program and its helper.
 */
export const MAX_CHANGED_BYTES = 1024 * 1024;
