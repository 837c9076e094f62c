/**
 * Programs that tell about this machine, and the folders where they are looked for. Only the system's own are
 * asked.
 */
export const PROCESS_PROGRAM = { name: 'ps', path: '/bin:/usr/bin' };
export const PORT_PROGRAMS = {
  linux: { name: 'ss', path: '/usr/bin:/bin:/usr/sbin:/sbin' },
  macos: { name: 'lsof', path: '/usr/sbin:/usr/bin' },
};
