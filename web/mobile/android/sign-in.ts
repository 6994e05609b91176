import { type Grant, type LoginAnswer, LoginQuestions } from "#container/login-answers";
import type { AuthorizationState } from "#container/page/bridge-types";
import { parse } from "#container/parse";
import { Answer, type Callbacks } from "#lib/utils/answer";
import { ask, reasonOf } from "./bridge.ts";
import { type Credentials, credentials, setCredentials } from "./credentials.ts";
import { KLORPlugin } from "./general-plugin.ts";
import { askIdentity, HTTP, refusesToken } from "./http.ts";
import {
  callbacksIn,
  getSFGroupProfile,
  getSFUserProfile,
  isNewEnough,
  type Question,
  read,
  request,
  SignInFailure,
  Undecided,
} from "./org-questions.ts";
import { getSessionIdFromRefreshToken, PATIENCE, posted } from "./refresh-token.ts";
import {
  type Connection,
  createTables,
  deleteCache,
  deleteConflicts,
  deleteUserInfoCache,
  deviceTimeZone,
  forgetSignIn,
  hasUnfinishedSync,
  type LoginInfo,
  readConnections,
  readLoginInfo,
  storeConnection,
  storeUser,
  type User,
  updateConnection,
} from "./sign-in-store.ts";

/** The container's state, and whether the technician has asked to sign in, which skips the splash before the login page. */
export type SignInState = AuthorizationState & { no_splash?: "yes" };

/** How a sign-in ends. "leaving" means that the web view is on its way to another page. */
export type Outcome =
  { kind: "session"; session: Credentials } | { kind: "splash"; reason?: string } | { kind: "leaving" };

interface Identity {
  user_id: string;
  username: string;
  timezone: string;
  locale: string;
}

interface ServerError {
  errorCode?: string;
  message?: string;
}

/** Milliseconds to wait at a start that still has an older access token: the first refused request renews it anyway. */
const START_PATIENCE = 300;
/** Milliseconds to wait while signing out: the technician could otherwise go on working meanwhile, and lose that work. */
const END_PATIENCE = 3000;
const NO_GROUP_PROFILE =
  "Profile : Your Salesforce Profile is not associated with any active Tarvonel Group Profile. Please contact your Tarvonel administrator to resolve this.";

export const SESSION_ENDED =
  "The server has ended your session. What you have saved waits on this device, and is sent once you sign in again.";
/** Where the session storage keeps the reason for a sign-out while the page reloads. */
const REASON = "sign-out-reason";

const questions = new LoginQuestions();
let configurationFile = "dpxconsole-android-config.json";
let applicationVersion = "1.0.0";

export const OAUTH = {
  init,
  createDatabase: telling(createTables),
  checkConnection,
  getSessionId,
  getSessionIdFromRefreshToken,
  getUserInfo: (asked?: Callbacks<[object], [object]> | null): Promise<LoginInfo> =>
    Answer.of(readLoginInfo(applicationVersion)).tell(
      asked,
      (Result): [object] => [{ IsSuccessful: true, Result }],
      (reason): [object] => [{ IsSuccessful: false, ResultAsString: reasonOf(reason) }],
    ),
  getSFGroupProfile,
  getSFUserProfile,
  checkVersion,
  /** The values in the fragment of the page's address. */
  parseHash: () => Object.fromEntries(new URLSearchParams(location.hash.slice(1).replaceAll("+", "%2B"))),
  renewSession,
  signOut,
  // support staff call these on a device that is stuck
  deleteCache: telling(deleteCache),
  deleteUserInfoCache: telling(deleteUserInfoCache),
  deleteConflicts: telling(deleteConflicts),
};

/** Scripts pass callbacks. */
function telling(work: () => Promise<void>): (asked?: Callbacks<[]> | null) => Promise<void> {
  return (asked) => Answer.of(work()).tell(asked, () => []);
}

function init(file?: string, version?: string): void {
  configurationFile = file ?? "dpxconsole-android-config.json";
  applicationVersion = version || "1.0.0";
}

/** Whether the org is new enough for this application. */
function checkVersion(question: Question<boolean>): Promise<boolean> {
  const answer = readRequirements().then(({ minimum }) => isNewEnough(question, minimum));
  return Answer.of(answer).tell(callbacksIn(question, false));
}

function checkConnection(): boolean {
  return !["none", "unknown"].includes(nativeBridge.connection);
}

/** Finds a session for the technician: the stored one, a renewed one, or the one that the login page has just returned. */
async function getSessionId(state: SignInState): Promise<Outcome> {
  if (state.access_token) return { kind: "session", session: await beginSession(state) };
  if (state.refresh_token) throw new SignInFailure("Unexpected path.");

  if (await hasUnfinishedSync()) {
    await deleteCache();
    await signOut();
    return { kind: "leaving" };
  }
  const readStored = () => readConnections(state.login_url);
  const [stored] = await readStored()
    .catch(readStored)
    .catch((): Connection[] => []);
  if (!stored?.refreshToken) return askToSignIn(state);

  const renewed = checkConnection() ? await renew(stored, state.client_key) : "not now";
  if (renewed === "refused") return askToSignIn(state, SESSION_ENDED);
  const connection = renewed === "not now" ? stored : renewed;
  return connection.accessToken ? { kind: "session", session: sessionOf(connection, state) } : { kind: "splash" };
}

async function renew(stored: Connection, clientId: string): Promise<Connection | "refused" | "not now"> {
  const exchange = () => getSessionIdFromRefreshToken({ ...stored, clientId });
  const answer = await questions.ask(stored.refreshToken, stored.accessToken ? () => unlessSlow(exchange()) : exchange);
  if (typeof answer === "string") return answer === "refused" ? answer : "not now";
  const renewed = renewedBy(answer, stored);
  await updateConnection(renewed).catch((error) => console.error(error));
  return renewed;
}

/** Waits neither for a silent login server nor for a busy one: the technician can begin with the older access token. */
async function unlessSlow(exchange: Promise<LoginAnswer>): Promise<LoginAnswer> {
  const answer = await Promise.race([exchange, silence(START_PATIENCE)]);
  // a late answer still counts: the login server may not accept the old refresh token again
  if (answer === "silence") void exchange.then((late) => (typeof late === "object" ? adopt(late) : undefined));
  return answer === "silence" || answer === "busy" ? "not now" : answer;
}

function renewedBy({ access_token, refresh_token, instance_url, id }: Grant, earlier: Connection): Connection {
  return {
    ...earlier,
    accessToken: access_token,
    refreshToken: refresh_token || earlier.refreshToken,
    instanceUrl: instance_url || earlier.instanceUrl, // the org may have moved
    userInfoUrl: id || earlier.userInfoUrl,
  };
}

function silence(patience: number): Promise<"silence"> {
  return new Promise((resolve) => setTimeout(resolve, patience, "silence"));
}

/** Opens the login page, or first the splash from which the technician starts. */
async function askToSignIn(state: SignInState, reason = takeReason()): Promise<Outcome> {
  const { login_url, client_key, login_page, no_splash } = state;
  if (!checkConnection() || !no_splash) return { kind: "splash", reason };
  // a login page that doesn't open would leave the technician outside the application
  const isThere =
    (await getSessionIdFromRefreshToken({ loginUrl: login_url, clientId: client_key, refreshToken: "" })) !==
    "no answer";
  if (!isThere) throw new SignInFailure("The login server does not answer. Please check the connection and try again.");
  await KLORPlugin.showMenu();
  location.assign(login_page);
  return { kind: "leaving" };
}

function takeReason(): string | undefined {
  const reason = sessionStorage.getItem(REASON) ?? undefined;
  sessionStorage.removeItem(REASON);
  return reason;
}

/**
 * Checks the technician who has just come back from the login page, and stores the sign-in. If the server can't be asked,
 * somebody who has worked on this device before may go on: each technician has a database of their own.
 */
async function beginSession(state: SignInState): Promise<Credentials> {
  const connection: Connection = {
    loginUrl: state.login_url,
    instanceUrl: state.instance_url ?? "",
    refreshToken: state.refresh_token ?? "",
    accessToken: state.access_token ?? "",
    userInfoUrl: state.id ?? "",
  };
  const earlier = await readConnections(state.login_url).catch((): Connection[] => []);
  try {
    const user = await check(connection, state);
    await keep("user credentials", () => storeUser(user));
  } catch (failure) {
    if (!(failure instanceof Undecided) || earlier.length === 0) throw failure;
  }
  await keep("user connection information", () => storeConnection(connection));
  for (const replaced of earlier) void drop(replaced);
  return sessionOf(connection, state);
}

async function check(connection: Connection, state: SignInState): Promise<User> {
  const { userInfoUrl, instanceUrl, accessToken: sessionId } = connection;
  const answer = await askIdentity((uri) => request(sessionId, { uri }), userInfoUrl, instanceUrl);
  if (refusesToken(answer)) {
    // so that the next attempt begins on the login page
    delete state.access_token;
    delete state.refresh_token;
    void KLORPlugin.hideMenu();
    await drop(connection);
    throw new SignInFailure("This sign-in no longer holds. Please sign in again.");
  }
  const identity = read<Identity>(answer.body);
  if (!identity.user_id) throw new Undecided("The server did not say who has signed in. Please try again.");

  const { nameSpace, minimum } = await readRequirements();
  const question = { instanceUrl, sessionId, nameSpace };
  await checkGroupProfile(question);
  if (!(await isNewEnough(question, minimum))) {
    await refuse(
      `This Tarvonel Mobile for Android version requires the following Tarvonel version or above\n\nTarvonel Version: ${minimum}`,
    );
  }

  const { value: locale } = await ask("Globalization", "localeName").catch(() => ({ value: identity.locale }));
  return {
    UserName: identity.username,
    TimeZone: await deviceTimeZone(identity.timezone),
    Locale: locale.replace("_", "-"),
    SFUserId: identity.user_id,
  };
}

async function checkGroupProfile(question: Question<string>): Promise<void> {
  const answer = read<{ values?: string[]; errors?: { errorTitle?: string }[] } | ServerError[]>(
    await getSFGroupProfile(question),
  );
  if (Array.isArray(answer)) {
    const [{ errorCode, message } = {}] = answer;
    return refuse(errorCode && message ? `${errorCode} : ${message}` : NO_GROUP_PROFILE);
  }
  if (!answer.values?.[0]) await refuse(answer.errors?.[0]?.errorTitle ?? NO_GROUP_PROFILE);
}

/** Tells the technician why the server refuses them, and signs them out. */
async function refuse(reason: string): Promise<never> {
  alert(reason);
  await signOut();
  throw new SignInFailure(reason);
}

async function keep(what: string, store: () => Promise<void>): Promise<void> {
  try {
    await store();
  } catch (error) {
    throw new SignInFailure(`Unable to save ${what}. ${reasonOf(error)}`);
  }
}

/** What the configuration says about the org's services. */
async function readRequirements(): Promise<{ nameSpace?: string; minimum: string }> {
  const { body } = await HTTP.sendRequest({ uri: configurationFile, timeout: PATIENCE }).catch(() => ({ body: "" }));
  const settings = parse<{ "app-config"?: Record<string, string> }>(body)?.["app-config"] ?? {};
  return { nameSpace: settings["org-name-space"], minimum: settings["server-min-version"] ?? "14.20000" };
}

function sessionOf(connection: Connection, state: SignInState): Credentials {
  return {
    instance_url: connection.instanceUrl,
    session_id: connection.accessToken,
    client_id: state.client_key,
    login_url: state.login_url,
    user_info_url: connection.userInfoUrl,
    refresh_token: connection.refreshToken,
  };
}

/** Gets a new access token for the running application. "revoked" means that the technician has to sign in again. */
async function renewSession(): Promise<"renewed" | "revoked" | "not now"> {
  const { login_url, client_id, refresh_token } = credentials();
  const exchange = () =>
    getSessionIdFromRefreshToken({ loginUrl: login_url, clientId: client_id, refreshToken: refresh_token });
  const answer = await questions.ask(refresh_token, exchange);
  if (typeof answer === "string") return answer === "refused" ? "revoked" : "not now";
  await adopt(answer);
  return "renewed";
}

/** Stores new tokens for the running application and for its next start. */
async function adopt(grant: Grant): Promise<void> {
  const current = credentials();
  const renewed = renewedBy(grant, {
    loginUrl: current.login_url,
    instanceUrl: current.instance_url,
    refreshToken: current.refresh_token,
    accessToken: current.session_id,
    userInfoUrl: current.user_info_url,
  });
  const { accessToken: session_id, refreshToken: refresh_token, instanceUrl: instance_url } = renewed;
  setCredentials({ ...current, session_id, refresh_token, instance_url });
  KLOR.getClient().addApplicationParameter("session-id", session_id);
  KLOR.getClient().addApplicationParameter("instance-url", instance_url);
  await updateConnection(renewed).catch((error) => console.error(error));
}

/**
 * Forgets the technician here and at the login server, and reloads the page, which then tells the reason. Records and files
 * stay.
 */
async function signOut(reason?: string): Promise<void> {
  const connections = await readConnections().catch((): Connection[] => []);
  await forgetSignIn().catch((error) => console.error(error));
  const told = KLORPlugin.signOut().catch((error) => console.error(error)); // at once, since new tokens may be on their way
  await Promise.allSettled([told, ...connections.map(revoke)]);
  if (reason) sessionStorage.setItem(REASON, reason);
  location.reload();
}

/** Ends a sign-in at the org, unless it is stored: an org may give the same refresh token again. */
async function drop(connection: Connection): Promise<void> {
  const stored = await readConnections().catch(() => [connection]);
  if (stored.some(({ refreshToken }) => refreshToken === connection.refreshToken)) return;
  await revoke(connection).catch((error) => console.error(error));
}

async function revoke({ loginUrl, refreshToken }: Connection): Promise<void> {
  if (!refreshToken) return;
  await HTTP.sendRequest({
    ...posted(`${loginUrl}/services/oauth2/revoke`, { token: refreshToken }),
    timeout: END_PATIENCE,
  });
}
