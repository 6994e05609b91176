import { ask, reasonOf } from "../mobile/android/bridge.ts";
import { type Credentials, setCredentials } from "../mobile/android/credentials.ts";
import { DBAL } from "../mobile/android/database.ts";
import { external } from "../mobile/android/external.ts";
import { FILEIO } from "../mobile/android/file.ts";
import { KLORGlassInterface, KLORPlugin } from "../mobile/android/general-plugin.ts";
import { HTTP } from "../mobile/android/http.ts";
import type { SignInState } from "../mobile/android/sign-in.ts";
import { OAUTH } from "../mobile/android/sign-in.ts";
import { loadApplication } from "./load-application.ts";
import { showSplash } from "./splash.ts";

// What the application, its explorer and the screens look for on the page.
Object.defineProperty(globalThis, "external", { value: external, configurable: true });
Object.assign(globalThis, { KLORPlugin, KLORGlassInterface });

const NO_NETWORK = "No network connection. Please try again once network is restored.";

/** Brings the device up, finds or makes the technician's session, and starts the application. */
export async function bootPhone(configurationFile: string): Promise<void> {
  await new Promise((ready) => document.addEventListener("deviceready", ready, { once: true }));
  let state: SignInState;
  try {
    await FILEIO.init();
    await DBAL.init();
    const environment = JSON.parse((await KLORPlugin.getEnv()) || "{}") as { version?: string };
    OAUTH.init(configurationFile, environment.version);
    await OAUTH.createDatabase();
    state = JSON.parse(await KLORPlugin.getAuthorizationState()) as SignInState;
  } catch (failure) {
    return tell(`The application could not start. ${reasonOf(failure)}`, () => location.reload());
  }
  HTTP.setTimeout(state.timeout);
  await signIn(state, configurationFile);
}

/** The splash is the way back from everything that keeps the technician from signing in. */
async function signIn(state: SignInState, configurationFile: string): Promise<void> {
  const isAsked = state.no_splash !== undefined;
  const again = () => {
    state.no_splash = "yes";
    void signIn(state, configurationFile);
  };
  try {
    const outcome = await OAUTH.getSessionId(state);
    if (outcome.kind === "session") await start(outcome.session, configurationFile);
    if (outcome.kind === "splash") tell(isAsked && !OAUTH.checkConnection() ? NO_NETWORK : "", again);
  } catch (failure) {
    tell(reasonOf(failure), again);
  }
}

async function start(session: Credentials, configurationFile: string): Promise<void> {
  setCredentials(session);
  await KLORPlugin.hideMenu();
  document.getElementById("client_display_root")?.replaceChildren();
  loadApplication({
    appParams: { "session-id": session.session_id, "instance-url": session.instance_url },
    configData: configurationFile,
    loadVersion: __KLOR_LOAD_VERSION__,
  });
}

function tell(message: string, again: () => void): void {
  if (message) console.error(`AUTHENTICATION ERROR: ${message}`);
  void KLORPlugin.hideMenu();
  showSplash(message, again);
}

/** The tablet turns with the technician's hand. */
export function letScreenTurn(): void {
  void ask("Orientation", "unlock").catch(() => undefined);
}
