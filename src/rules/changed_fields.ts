/** Which fields of a saved record a change is about, so that the others may have been changed elsewhere meanwhile. */

/** Where a record leads and how one gets in there count as one: a new address must never meet another's password. */
const ACCESS = new Set([
  ...['host', 'port', 'protocol', 'secure', 'osType', 'proxyType', 'proxyId', 'jumpId'],
  ...['anonymous', 'auType', 'user', 'pass', 'privateKey', 'passphrase', 'credentialId'],
  ...[
    'vendor',
    'source',
    'relayTemplateId',
    'adapter',
    'baseUrl',
    'fullUrl',
    'chatCompletionsUrl',
    'modelsUrl',
  ],
  ...['endpointMode', 'endpointSource', 'endpointOptionId', 'apiKey', 'apiKeyPreview'],
  ...['organization', 'project', 'extraHeaders', 'extraBody'],
]);

/** Follows from the record's place or its history, and is nobody's change. */
const KEPT = new Set(['id', 'createdTime', 'updatedTime', 'sort', 'group', 'changed']);

/** All that a record holds and a person can change. */
export const recordFields = (record: object) => Object.keys(record).filter((name) => !KEPT.has(name));

export function changedFields(before: object, after: object): string[] {
  const saved = new Map<string, unknown>(Object.entries(before));
  const given = new Map<string, unknown>(Object.entries(after));
  const fields = recordFields(after);
  const changed = fields.filter((name) => !isSame(saved.get(name), given.get(name)));
  if (!changed.some((name) => ACCESS.has(name))) return changed;
  return fields.filter((name) => ACCESS.has(name) || changed.includes(name));
}

/** A reference that names nothing is written in several ways. */
const isSame = (one: unknown, other: unknown) => (one ?? '') === (other ?? '');
