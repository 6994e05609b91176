import type { Configuration } from "#lib/core";
import { ask, reasonOf } from "../mobile/android/bridge.ts";
import { type Credentials, credentials, setCredentials } from "../mobile/android/credentials.ts";
import { DBAL } from "../mobile/android/database.ts";
import { external } from "../mobile/android/external.ts";
import { FILEIO } from "../mobile/android/file.ts";
import { KLORGlassInterface, KLORPlugin } from "../mobile/android/general-plugin.ts";
import { HTTP } from "../mobile/android/http.ts";
import { OAUTH, type SignInState } from "../mobile/android/sign-in.ts";
import { loadApplication } from "./load-application.ts";
import { preloadApplication } from "./preload.ts";
import { hideSplash, showSplash } from "./splash.ts";

// Globals that the application, its explorer and the screens expect on the page.
Object.defineProperty(globalThis, "external", { value: external, configurable: true });
Object.assign(globalThis, { DBAL, FILEIO, HTTP, KLORGlassInterface, KLORPlugin, OAUTH });

const NO_NETWORK = "No network connection. Please try again once network is restored.";
/** How many milliseconds the device may take to get ready. */
const DEVICE_PATIENCE = 20_000;

/** Undefined until it has loaded. */
let configuration: Configuration | undefined;

/** Waits for the device, finds the technician's session or signs them in, and starts the application. */
export async function bootPhone(configurationFile: string): Promise<void> {
  showSplash("Starting …");
  preloadApplication(configurationFile).then(
    (loaded) => (configuration = loaded),
    () => undefined, // the start itself reports what is wrong
  );
  try {
    const silence = wait(DEVICE_PATIENCE).then(() => Promise.reject(new Error("The device does not answer.")));
    const state = await Promise.race([wakeDevice(configurationFile), silence]);
    await signIn(state, configurationFile);
  } catch (failure) {
    tell(`The application could not start. ${explain(failure)}`, "Try again", () => location.reload());
  }
}

async function wakeDevice(configurationFile: string): Promise<SignInState> {
  await new Promise((ready) => document.addEventListener("deviceready", ready, { once: true }));
  console.info("Received Event: deviceready");
  await openFileSystem();
  console.info("Received Event: filesystem ready");
  const [answer] = await Promise.all([KLORPlugin.getEnv(), DBAL.init()]);
  console.info("DB LOADED");
  const environment = JSON.parse(answer || "{}") as { version?: string };
  OAUTH.init(configurationFile, environment.version);
  await OAUTH.createDatabase();
  console.info("Getting Authorization State");
  const state = JSON.parse(await KLORPlugin.getAuthorizationState()) as SignInState;
  HTTP.setTimeout(state.timeout);
  return state;
}

/** Asks the device twice, since it may miss the first call while it is still starting. */
async function openFileSystem(): Promise<void> {
  let isOpen = false;
  const open = () =>
    FILEIO.init().then(() => {
      isOpen = true;
    });
  const openAgain = async () => {
    await wait(200);
    if (isOpen) return;
    console.info("FileSystem FailSafe Needed.");
    await open();
  };
  await Promise.any([open(), openAgain()]).catch(({ errors }: AggregateError) => Promise.reject(errors[0]));
}

/** Signs the technician in. If that fails, the splash comes back and offers to try again. */
async function signIn(state: SignInState, configurationFile: string): Promise<void> {
  showSplash("Connecting …");
  const again = () => {
    state.no_splash = "yes";
    void KLORPlugin.hideMenu(); // this page still knows the sign-in; after a reload somebody else may sign in
    // tells the container of the tap; the answer isn't needed
    void KLORPlugin.getAuthorizationState({ state: "LOGIN", action: "ONCLICK" });
    void signIn(state, configurationFile);
  };
  console.info("Getting Session ID");
  try {
    const outcome = await OAUTH.getSessionId(state);
    if (outcome.kind === "session") await start(outcome.session, configurationFile);
    if (outcome.kind === "splash") {
      void KLORPlugin.hideMenu();
      tell(state.no_splash ? NO_NETWORK : (outcome.reason ?? ""), "Sign in", again);
    }
  } catch (failure) {
    // the menu stays until somebody tries again: with it the container would forget a sign-in that may still succeed
    tell(explain(failure), "Sign in", again);
  }
}

async function start(session: Credentials, configurationFile: string): Promise<void> {
  console.info("Starting Application");
  setCredentials(session);
  await KLORPlugin.hideMenu();
  hideSplash();
  const { session_id, instance_url } = credentials(); // new tokens may have come meanwhile
  loadApplication({
    appParams: { "session-id": session_id, "instance-url": instance_url },
    configType: configuration ? "local" : "remote",
    configData: configuration ?? configurationFile,
    loadVersion: __KLOR_LOAD_VERSION__,
  });
}

function explain(failure: unknown): string {
  const reason = reasonOf(failure);
  return /no space left/.test(reason) ? `${reason}. Nothing is lost: make room, and try again.` : reason;
}

function tell(message: string, label: string, onClick: () => void): void {
  if (message) console.error(`AUTHENTICATION ERROR: ${message}`);
  console.info("Getting Showing Splash");
  showSplash(message, { label, onClick });
}

/** Lets a tablet's screen turn with the device. */
export function letScreenTurn(): void {
  void ask("Orientation", "unlock").catch(() => undefined);
}

function wait(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}
