/**
 * A call exactly as it would be carried out. An approval is for one such call, in which nothing changes any
 * more.
 */
export interface FrozenCall {
  /** The arguments as the tool will get them, including the target. */
  arguments: Record<string, unknown>;
  /**
   * The digest of all that an approval covers, which is stored with the call. It looks anew at whatever can
   * change, and throws when something no longer holds. It never waits, so that nothing can happen between the
   * look and the deed.
   */
  digest(): string;
}

/** `look` throws once the call is no longer what it was. It is called now, too. */
export function freezeCall(
  args: Record<string, unknown>,
  hash: (args: Record<string, unknown>) => string,
  look: () => void,
): FrozenCall {
  const frozen = freeze(structuredClone(args));
  const digest = hash(frozen);
  look();
  return {
    arguments: frozen,
    digest() {
      look();
      return digest;
    },
  };
}

function freeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  Object.values(value).forEach(freeze);
  return Object.freeze(value);
}
