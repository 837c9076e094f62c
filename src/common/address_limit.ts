/**
 * If a server has several addresses, the next one is tried after this time. It is enough for another
 * continent and one lost packet; Node's default of a quarter of a second is not.
 */
export const ADDRESS_LIMIT_MS = 1500;
