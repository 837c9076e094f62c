/**
 * The names of shells in the kernel's process list. Some systems have several names for one shell, and some
 * appliances have shells made from bash.
 */
const SHELLS =
  /^(?:sh|r?bash|vbash|dash|ash|busybox|ksh|ksh93|rksh|mksh|oksh|zsh|csh|tcsh|fish|nu|elvish|xonsh|pwsh)$/;

/**
 * Whether the name is that of a shell. After `exec`, a process that began as a shell has another program's
 * name.
 */
export const isShellName = (name: string): boolean => SHELLS.test(name);

/**
 * Whether the program only shows other shells. These go on when they lose its terminal, which is what it is
 * for.
 */
export const showsOtherShells = (name: string): boolean => /^(tmux|tmux: client|screen)$/.test(name);

/** Programs that pass the keys on to another program, which may be a shell. */
const PASSES_KEYS_ON =
  /^(?:ssh|mosh-client|telnet|su|sudo|doas|docker|podman|nerdctl|kubectl|lxc|machinectl|script|zellij|mc|minicom)$/;

/**
 * Whether the program in the foreground takes several lines as text. A shell, here or behind the program,
 * would run each line at once.
 */
export const takesLinesAsText = (name: string): boolean =>
  name !== '' && !isShellName(name) && !showsOtherShells(name) && !PASSES_KEYS_ON.test(name);
