/** Bits of the attribute word that Windows keeps of every file and folder. */
export const ATTRIBUTE = { readOnly: 1, hidden: 2, system: 4, directory: 0x10, reparsePoint: 0x400 };
