/** Where the programs stand that tell about this machine. Only the system's own are asked. */
export const PROCESS_PROGRAM = { name: 'ps', path: '/bin:/usr/bin' };
export const PORT_PROGRAMS = {
  linux: { name: 'ss', path: '/usr/bin:/bin:/usr/sbin:/sbin' },
  macos: { name: 'lsof', path: '/usr/sbin:/usr/bin' },
};
