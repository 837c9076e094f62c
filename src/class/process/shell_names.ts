/** As the kernel calls them. Some systems have several names for one, and appliances build on bash. */
const SHELLS =
  /^(?:sh|r?bash|vbash|dash|ash|busybox|ksh|ksh93|rksh|mksh|oksh|zsh|csh|tcsh|fish|nu|elvish|xonsh|pwsh)$/;

/** A process that has this name waits for commands; by `exec` another program may have come in a shell's place. */
export const isShellName = (name: string): boolean => SHELLS.test(name);

/** A program that only shows other shells. They go on without its terminal, and that is what it is for. */
export const showsOtherShells = (name: string): boolean => /^(tmux|tmux: client|screen)$/.test(name);

/** They leave the keys to another program, which may be a shell. */
const PASSES_KEYS_ON =
  /^(?:ssh|mosh-client|telnet|su|sudo|doas|docker|podman|nerdctl|kubectl|lxc|machinectl|script|zellij|mc|minicom)$/;

/** Whether a program that has a terminal takes several lines as text. A shell, here or behind it, would run each at once. */
export const takesLinesAsText = (name: string): boolean =>
  name !== '' && !isShellName(name) && !showsOtherShells(name) && !PASSES_KEYS_ON.test(name);
