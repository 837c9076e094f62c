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
  | ({ kind: 'login'; username: string; purpose: LoginPurpose } & LoginQuestions)
);

/** Which of the person's connections to a server logs in; each is asked on its own. */
export type LoginPurpose = 'terminal' | 'files' | 'test';

/** What a server wants to know before it lets a login in, such as a verification code. */
export interface LoginQuestions {
  /** What the server says first, such as its banner. */
  texts: string[];
  questions: { text: string; isHidden: boolean }[];
  /** The server has refused other answers. */
  isRepeated: boolean;
}

/** A server's key or certificate. */
export interface ShownProof {
  type: string;
  fingerprint: string;
  /** Only a certificate says more than who has it. */
  certificate?: { holder: string; issuer: string; until: string };
}
