/**
 * Of a server with several addresses, each gets so long before the next one's turn: enough for another
 * continent and one lost packet. Node's quarter of a second is not.
 */
export const ADDRESS_LIMIT_MS = 1500;
