import { parse } from "#container/parse";
import { Answer, type Callbacks } from "#lib/utils/answer";
import { HTTP, type HttpAnswer } from "./http.ts";
import { PATIENCE } from "./refresh-token.ts";

/** Asks the org while somebody signs in, when the application has no session yet. Offices' scripts also pass a callback. */
export interface Question<Answer> {
  instanceUrl: string;
  /** The access token. */
  sessionId: string;
  /** The prefix of the org's own services. */
  nameSpace?: string;
  userId?: string;
  context?: unknown;
  callback?(answer: Answer): void;
}

/** Ends a sign-in with a reason that is shown to the technician. The page stays and offers to try again. */
export class SignInFailure extends Error {}

/** The server doesn't say whether it accepts the technician. */
export class Undecided extends SignInFailure {}

/** Which group of technicians the user belongs to, as the org's text. */
export function getSFGroupProfile(question: Question<string>): Promise<string> {
  const data = '{"eventType":"GROUP_PROFILE","eventName":"VALIDATE_PROFILE","values":[]}';
  return Answer.of(askService(question, "MetaSyncRequest", data)).tell(callbacksIn(question));
}

/** The user's record, as the org's text. */
export function getSFUserProfile(question: Question<string>): Promise<string> {
  const uri = `${question.instanceUrl}/services/data/v35.0/sobjects/User/${question.userId}`;
  const answer = request(question.sessionId, { uri }).then(({ body }) => body);
  return Answer.of(answer).tell(callbacksIn(question));
}

/** Whether the org's services have at least this version. */
export async function isNewEnough(question: Question<boolean>, minimum: string): Promise<boolean> {
  const answer = read<{ value?: string }[]>(await askService(question, "getKLORVersion"));
  const version = Array.isArray(answer) ? answer[0]?.value : undefined;
  return numberOf(version, 0) >= numberOf(minimum, 1_420_000);
}

/** "14.20000" becomes 1420000. Versions only compare well if they have the same number of digits after the point. */
function numberOf(version: string | undefined, otherwise: number): number {
  return Number.parseInt(version?.replace(".", "") ?? "", 10) || otherwise;
}

async function askService({ instanceUrl, sessionId, nameSpace }: Question<never>, name: string, data?: string) {
  const uri = `${instanceUrl}/services/apexrest/${nameSpace || "ZAVAZ"}/klor/MobServiceIntf/${name}`;
  return (await request(sessionId, { uri, type: "POST", data })).body;
}

/**
 * Sends a request with the given token. Returns a refusal like any answer. Fails if the server serves nobody at the moment,
 * which says nothing about the technician.
 */
export async function request(
  token: string,
  wanted: { uri: string; type?: string; data?: string },
): Promise<HttpAnswer> {
  const headers = [
    { Header: "Authorization", Value: `OAuth ${token}` },
    { Header: "Content-Type", Value: "application/json" }, // an org may refuse a request without a content type
  ];
  const answer = await HTTP.sendRequest({ ...wanted, headers, timeout: PATIENCE }).catch(() => undefined);
  if (!answer) throw new Undecided("The server does not answer. Please check the connection and sign in again.");
  const isBusy = answer.status >= 500 || answer.body.includes("REQUEST_LIMIT_EXCEEDED");
  if (isBusy) throw new Undecided("The server is busy or under maintenance. Please try again later.");
  return answer;
}

export function read<T>(text: string): T {
  const value = parse<T>(text);
  if (value) return value;
  throw new Undecided("The server's answer is not readable. Please check the connection and sign in again.");
}

/** The callback also gets the reason for a failure, or what stands in for it. */
export function callbacksIn<Found>({ context, callback }: Question<Found>, otherwise?: Found): Callbacks<[Found]> {
  return {
    context,
    onSuccess: callback,
    onError: callback && ((reason) => callback.call(context, otherwise ?? (reason as Found))),
  };
}
