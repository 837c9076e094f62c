/**
 * Finds the fields of a saved record that a change is about. The others may have been changed elsewhere
 * meanwhile, and keep that change.
 */

/** The fields that make up the login to a host. */
export const LOGIN_FIELDS = ['auType', 'user', 'pass', 'privateKey', 'passphrase', 'credentialId'];

/**
 * The fields for a record's address and login. They always change together, so that a new address never gets
 * the password of an old one.
 */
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

/**
 * The fields for a proxy or jump host change apart from the login: a new password that is entered elsewhere
 * must not take the proxy away.
 */
export const ROUTE = ['proxyType', 'proxyId', 'jumpId'];

/** Fields that the program derives from a record's position or history. No person changes them. */
const KEPT = new Set(['id', 'createdTime', 'updatedTime', 'sort', 'group', 'changed', 'changedAt', 'ages']);

/** The names of all fields that a person can change. */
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

/** The changed fields, and all fields that change together with them. */
export function withCompanions(fields: string[], changed: string[]): string[] {
  const together = [ACCESS, ROUTE].filter((names) => names.some((name) => changed.includes(name))).flat();
  return fields.filter((name) => changed.includes(name) || together.includes(name));
}

/** A reference to no record may be undefined, null or empty, which all mean the same. */
const isSame = (one: unknown, other: unknown) => (one ?? '') === (other ?? '');
