import type { Device } from "#container/device";
import type { Tokens } from "#container/logins";
import type { Network } from "#container/network";
import type { Page } from "#container/page";
import type { HttpAnswer, Services, StatementResult } from "#container/page/bridge-types";
import type { Renewals } from "#container/phone/renewals";
import type { Revocations } from "#container/revocations";
import type { Workspace } from "#container/workspace";

/** What the calls of a page work with. */
export interface PhoneContext {
  page: Page;
  workspace: Workspace;
  device: Device;
  network: Network;
  signIn: PhoneSignIn;
  settings: Record<string, string>;
  /** Ends the application. */
  exit(): Promise<void>;
}

/** On a phone the page keeps the session; the container only passes on what the login page hands over. */
export interface PhoneSignIn {
  loginUrl: string;
  clientId: string;
  /** Minutes that a request may take. */
  timeout: number;
  /** What the login page has handed over, until a page has dealt with it. */
  tokens: Partial<Tokens>;
  renewals: Renewals;
  revocations: Revocations;
  /** Called when the technician signs out. */
  forget(): void;
}

/** A service's actions as functions. Failures are thrown: as a `Failure` if the page expects more than a text. */
export type Actions<S extends keyof Services> = {
  [A in keyof Services[S]]: Services[S][A] extends {
    arguments: infer Arguments extends unknown[];
    answer: infer Answer;
  }
    ? (...args: Arguments) => AnswerFor<Answer> | Promise<AnswerFor<Answer>>
    : never;
};

type AnswerFor<Answer> = Answer extends StatementResult
  ? { records: string; rowsAffected: number }
  : Answer extends HttpAnswer
    ? Exchange
    : Answer;

/** A server's answer on its way to the page. The container doesn't read the text, so it leaves it in UTF-8. */
export interface Exchange extends Omit<HttpAnswer, "responseText"> {
  text: Uint8Array;
}

export class Failure extends Error {
  constructor(readonly reason: unknown) {
    super("The device could not do it");
  }
}
