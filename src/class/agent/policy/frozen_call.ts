/** A call exactly as it would be carried out. A yes is to one of these, and nothing in it changes any more. */
export interface FrozenCall {
  /** As the tool will get them, the target included. */
  arguments: Record<string, unknown>;
  /**
   * Of all that an approval covers, as it is stored with the call. Looks anew at whatever can change, and throws what no
   * longer holds. It never waits, so that nothing can happen between the look and the deed.
   */
  digest(): string;
}

/** `look` throws once the call is no longer what it was. It is asked now, too. */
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
