/** What the person at the screen has to know about a server's key; all that are open travel together. */
export type TrustNotice = {
  id: string;
  host: string;
  port: number;
  /** The proxy or jump host on the way there. */
  road?: string | undefined;
  /** The key that the server has shown. */
  offered: ShownKey;
} & (
  | { kind: 'unknown' }
  /** The connection has been refused already; `known` is what the server used to show. */
  | { kind: 'changed'; known: ShownKey[] }
);

export interface ShownKey {
  type: string;
  fingerprint: string;
}
