/** Access lists of Windows, which say who may do what with a file. Untested: this has never run. */
import koffi from 'koffi';

const security = koffi.load('advapi32.dll');
const GetFileSecurity = security.func(
  'int __stdcall GetFileSecurityW(const char16_t *name, uint32_t parts, _Out_ uint8_t *list, uint32_t size, _Out_ uint32_t *needed)',
);
const SetFileSecurity = security.func(
  'int __stdcall SetFileSecurityW(const char16_t *name, uint32_t parts, uint8_t *list)',
);

const ACCESS_LIST = 4;
const MAX_BYTES = 64 * 1024;

export function copyAccessList(from: string, to: string): void {
  const list = Buffer.alloc(MAX_BYTES);
  const copied =
    GetFileSecurity(from, ACCESS_LIST, list, list.length, [0]) && SetFileSecurity(to, ACCESS_LIST, list);
  if (!copied) throw Object.assign(new Error('EACCES'), { code: 'EACCES' });
}
