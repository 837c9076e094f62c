/** Which fields of a saved record a change is about, so that the others may have been changed elsewhere meanwhile. */

/** With what one logs in to a host. */
export const LOGIN_FIELDS = ['auType', 'user', 'pass', 'privateKey', 'passphrase', 'credentialId'];

/** Where a record leads and how one gets in there count as one: a new address must never meet another's password. */
const ACCESS = [
  ...['host', 'port', 'protocol', 'secure', 'osType'],
  ...['anonymous', ...LOGIN_FIELDS],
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
];

/** The way there is a choice of its own: who enters a new password elsewhere must not take the proxy away again. */
export const ROUTE = ['proxyType', 'proxyId', 'jumpId'];

/** Follows from the record's place or its history, and is nobody's change. */
const KEPT = new Set(['id', 'createdTime', 'updatedTime', 'sort', 'group', 'changed', 'changedAt', 'ages']);

/** All that a record holds and a person can change. */
export const recordFields = (record: object) => Object.keys(record).filter((name) => !KEPT.has(name));

export function changedFields(before: object, after: object): string[] {
  const saved = new Map<string, unknown>(Object.entries(before));
  const given = new Map<string, unknown>(Object.entries(after));
  const fields = recordFields(after);
  return withCompanions(
    fields,
    fields.filter((name) => !isSame(saved.get(name), given.get(name))),
  );
}

/** Those of the fields that have been changed, and those that count as one with them. */
export function withCompanions(fields: string[], changed: string[]): string[] {
  const together = [ACCESS, ROUTE].filter((names) => names.some((name) => changed.includes(name))).flat();
  return fields.filter((name) => changed.includes(name) || together.includes(name));
}

/** A reference that names nothing is written in several ways. */
const isSame = (one: unknown, other: unknown) => (one ?? '') === (other ?? '');
