/**
 * A question or a warning about a server, for the person at the screen. All open notices are sent together.
 */
export type TrustNotice = {
  id: string;
  host: string;
  port: number;
  /** The address of the proxy or jump host on the way there. */
  road?: string | undefined;
} & (
  | { kind: 'unknown'; offered: ShownProof }
  /**
   * The server's key or certificate has changed, and the connection was refused; `known` is what it showed
   * before.
   */
  | { kind: 'changed'; offered: ShownProof; known: ShownProof[] }
  /** The connection isn't encrypted, and would send a password as plain text. */
  | { kind: 'unencrypted' }
  | ({ kind: 'login'; username: string; purpose: LoginPurpose } & LoginQuestions)
);

/** The connection that is logging in. Each connection to a server asks its own questions. */
export type LoginPurpose = 'terminal' | 'files' | 'test';

/** Questions that a server asks during a login, such as one for a verification code. */
export interface LoginQuestions {
  /** Texts that the server shows first, such as its banner. */
  texts: string[];
  questions: { text: string; isHidden: boolean }[];
  /** The server has refused the previous answers. */
  isRepeated: boolean;
}

/** A server's key or certificate, as it is shown to the person. */
export interface ShownProof {
  type: string;
  fingerprint: string;
  /** Set only for a certificate, which also names its holder and issuer. */
  certificate?: { holder: string; issuer: string; until: string };
}
