/** What the person at the screen has to know about a server; all that are open travel together. */
export type TrustNotice = {
  id: string;
  host: string;
  port: number;
  /** The proxy or jump host on the way there. */
  road?: string | undefined;
} & (
  | { kind: 'unknown'; offered: ShownProof }
  /** The connection has been refused already; `known` is what the server used to show. */
  | { kind: 'changed'; offered: ShownProof; known: ShownProof[] }
  /** A password would travel there as plain text. */
  | { kind: 'unencrypted' }
);

/** A server's key or certificate. */
export interface ShownProof {
  type: string;
  fingerprint: string;
  /** Only a certificate says more than who has it. */
  certificate?: { holder: string; issuer: string; until: string };
}
