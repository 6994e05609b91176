/** Loads files from beside the page: scripts, templates and style sheets. */
import { type Callback, Deferred, type Outcome, type Reaction } from "#lib/utils/deferred";
import { KLOR } from "#lib/utils/klor";

/** The name of a file below the caller's prefix, or a name with a location of its own. */
export type ScriptReference = string | { name: string; location?: string };

export interface Template {
  name: string;
  data: string;
}

export interface LoadingOptions {
  prefix?: string;
  /** If false, the page is blocked until the files are loaded. */
  async?: boolean;
  /** Set for files that exist in only one form. */
  ignoreLoadVersion?: boolean;
  /** Whether the scripts are known to be native modules. Otherwise they may also be plain scripts. */
  areNative?: boolean;
}

/** Callbacks for a script, with the value of `this` in them. */
export interface ScriptOptions {
  success?: Callback;
  error?: Reaction;
  complete?: Reaction;
  context?: unknown;
}

declare module "#lib/utils/klor" {
  interface Klor {
    requireScript: typeof requireScript;
    requireTemplate: typeof requireTemplate;
    requireStyleSheet: typeof requireStyleSheet;
    loadCss: typeof loadCss;
    cachedScript: typeof cachedScript;
    isCachingEnabled: typeof isCachingEnabled;
    isLoggingEnabled: typeof isLoggingEnabled;
  }
}

/** Milliseconds. Long enough for a slow disk, but short enough that a page without its colours doesn't seem dead. */
const STYLE_SHEET_TIMEOUT = 20_000;
/** How many milliseconds to look for the script that has caused a failure. After that, the failure is reported without it. */
const LOOK_UP_TIMEOUT = 30_000;

interface Script {
  prefix: string;
  name: string;
}

/** Loads and runs scripts in the form of the page's load version. If one fails, this fails with the first error. */
export async function loadScripts(references: ScriptReference[], options: LoadingOptions = {}): Promise<void> {
  await Promise.all(scriptsOf(references, options).map((script) => loadScript(script, options.areNative)));
}

function scriptsOf(references: ScriptReference[], options: LoadingOptions): Script[] {
  const version = options.ignoreLoadVersion ? "debug" : KLOR.getClient().getLoadVersion();
  const wanted = version === "micro" ? ["__all__-min.js"] : references;
  return wanted.map((reference) => {
    const { name, location: prefix = "" } =
      typeof reference === "string" ? { name: reference, location: options.prefix } : reference;
    return { prefix, name: version === "min" ? name.replace(/...$/, "-min.js") : name };
  });
}

/**
 * Runs plain scripts before it returns. Native modules can't do that: from the first one on, all scripts load asynchronously.
 */
function loadScriptsNow(scripts: Script[]): PromiseLike<unknown> {
  for (const [index, script] of scripts.entries()) {
    const address = new URL(script.prefix + script.name, document.baseURI).href;
    const request = KLOR.ajax<string>({ url: address, dataType: "text", async: false, cache: isCachingEnabled() });
    if (request.state() === "rejected") return new Deferred().reject(failureOf(script, "load", request.status));
    if (!isPlainScript(request.responseText)) return Promise.all(scripts.slice(index).map((each) => loadScript(each)));
    try {
      runPlainScript(request.responseText, address);
    } catch (error) {
      return new Deferred().reject(failureOf(script, "compile", error));
    }
  }
  return new Deferred().resolve();
}

function failureOf({ prefix, name }: Script, step: "load" | "compile", cause: unknown): Error {
  const log = step === "load" ? "while loading" : "compiling";
  KLOR.getLoggingService().getLogger().error(`Error ${log} => ${prefix}${name} =>${cause}`);
  return new Error(`${name} Failed to ${step}`, { cause });
}

/** The scripts that the page has asked for, by address. */
const loads = new Map<string, Promise<void>>();

function loadScript(script: Script, isNative = false): Promise<void> {
  const address = new URL(script.prefix + script.name, document.baseURI).href;
  const load = run(address, isNative).catch(async (error) => {
    const unanswered = new Promise<boolean>((goOn) => setTimeout(goOn, LOOK_UP_TIMEOUT, false));
    const isThere = await Promise.race([lookForFault(address), unanswered]);
    throw failureOf(script, isThere ? "compile" : "load", error);
  });
  loads.set(address, load);
  return load;
}

async function run(address: string, isNative: boolean): Promise<void> {
  if (!isCachingEnabled()) await fetch(address, { cache: "reload" });
  const text = isNative ? "" : await (await fetch(address)).text();
  if (text && isPlainScript(text)) runPlainScript(text, address);
  else await import(/* @vite-ignore */ address);
}

/**
 * Whether the faulty file exists. If a script fails because it imports a faulty one, this waits until the faulty one has been
 * reported.
 */
async function lookForFault(address: string): Promise<boolean> {
  const fault = await findFault(address);
  if (fault.address !== address) await loads.get(fault.address)?.catch(() => undefined);
  return fault.isThere;
}

const NEEDED = /\b(?:from|import)\s*"(\.[^"]+)"/g;

/**
 * Finds the file that is missing or faulty. When scripts import each other, the browser doesn't tell which of them has failed,
 * nor why.
 */
async function findFault(address: string, seen = new Set([address])): Promise<{ address: string; isThere: boolean }> {
  const text = await fetch(address).then(
    (answer) => (answer.ok ? answer.text() : undefined),
    () => undefined,
  );
  for (const [, path] of text?.matchAll(NEEDED) ?? []) {
    const needed = new URL(path!, address).href;
    if (seen.has(needed)) continue;
    seen.add(needed);
    const isSound = await import(/* @vite-ignore */ needed).then(
      () => true,
      () => false,
    );
    if (!isSound) return findFault(needed, seen);
  }
  return { address, isThere: text !== undefined };
}

/** Tells plain scripts from native modules, which don't compile as a function because of words such as "import". */
function isPlainScript(text: string): boolean {
  try {
    new Function(text);
    return true;
  } catch {
    return false;
  }
}

/**
 * Runs a script as global code, so that the scripts of a module see each other's names, also those that `eval` would keep to
 * itself. An error in it reaches nobody but the window.
 */
function runPlainScript(text: string, address: string): void {
  const script = document.createElement("script");
  script.text = `${text}\n//# sourceURL=${address}`;
  let failure: unknown;
  const hear = (event: ErrorEvent) => {
    failure = event.error ?? event.message;
    event.stopImmediatePropagation();
    event.preventDefault();
  };
  addEventListener("error", hear, true);
  document.head.append(script);
  removeEventListener("error", hear, true);
  script.remove();
  if (!failure) return;
  if (!/has already been declared|redeclaration of/.test(String(failure))) throw failure;
  KLOR.getLoggingService().getLogger().warning(`${address} keeps its names to itself: ${failure}`);
  // biome-ignore lint/security/noGlobalEval: called by another name, it runs code globally
  const runGlobally = eval;
  runGlobally(script.text);
}

/** Loads templates and returns their texts, in the order of the names. */
export function loadTemplates(names: string[], options: LoadingOptions = {}): Promise<Template[]> {
  return Promise.all(names.map((name) => loadTemplate(name, options)));
}

function loadTemplate(name: string, { prefix = "", async }: LoadingOptions): Outcome<Template> {
  return KLOR.ajax<string>({ url: prefix + name, dataType: "text", async }).then(
    (data): Template => ({ name, data }),
    () => {
      KLOR.getLoggingService().getLogger().error(`Error while loading => ${prefix}${name}`);
      return new Deferred<Template>().reject(new Error(`${name} Failed to load`));
    },
  );
}

/** Calls back when all scripts have run, or with the error of one that has failed. Also settles the caller's deferred. */
function requireScript(
  references: ScriptReference | ScriptReference[],
  callback?: (() => void) | null,
  errback?: ((error: Error) => void) | null,
  context?: unknown,
  given?: LoadingOptions | null,
  waiting?: Deferred<void> | null,
): void {
  const [options, loaded] = [given ?? {}, waiting ?? new Deferred<void>()];
  loaded.done(() => callback?.call(context)).fail((error: Error) => errback?.call(context, error));
  const list = [references].flat();
  const loading = options.async === false ? loadScriptsNow(scriptsOf(list, options)) : loadScripts(list, options);
  Deferred.of<unknown>(loading)
    .done(() => loaded.resolve())
    .fail((error: Error) => loaded.reject(error));
}

function requireTemplate(
  names: string | string[],
  callback: (templates: Template[]) => void,
  context?: unknown,
  options?: LoadingOptions | null,
): void {
  const wanted = [names].flat();
  const templates: Template[] = [];
  for (const name of wanted) {
    loadTemplate(name, options ?? {}).done((template) => {
      templates.push(template);
      if (templates.length === wanted.length) callback.call(context, templates);
    });
  }
}

/** Adds style sheets to the page, and calls back when each of them has loaded, failed, or taken too long. */
function requireStyleSheet(
  addresses: string | string[],
  callback: () => void,
  context?: unknown,
  options?: LoadingOptions | null,
): void {
  const sheets = [addresses].flat().map((address) => addStyleSheet((options?.prefix ?? "") + address));
  Deferred.of(Promise.all(sheets)).done(() => callback.call(context));
}

async function addStyleSheet(address: string): Promise<void> {
  const link = linkTo(address);
  const loaded = new Promise((resolve, reject) => {
    link.onload = resolve;
    link.onerror = reject;
    setTimeout(reject, STYLE_SHEET_TIMEOUT);
  });
  document.head.append(link);
  try {
    await loaded;
  } catch {
    link.remove();
    KLOR.getLoggingService().getLogger().error(`The style sheet ${address} could not be loaded`);
  }
}

function linkTo(href: string): HTMLLinkElement {
  return Object.assign(document.createElement("link"), { rel: "stylesheet", type: "text/css", href });
}

/** Adds a style sheet for the screen without waiting for it. */
function loadCss(path: string): void {
  document.head.append(Object.assign(linkTo(path), { media: "screen" }));
}

/** Runs a script as global code of the page, as outside libraries expect. */
function cachedScript(address: string, options?: ScriptOptions | null): Outcome {
  const { success, error, complete, context } = options ?? {};
  const loaded = new Deferred().done(success!).fail(error!).always(complete!);
  const script = document.createElement("script");
  script.onload = () => loaded.resolveWith(context ?? loaded);
  script.onerror = () => loaded.rejectWith(context ?? loaded, [new Error(`${address} Failed to load`)]);
  script.src = address;
  document.head.append(script);
  return loaded.promise();
}

const switches = new Map<string, boolean>();

/** Whether files and small values may come from a cache. */
export function isCachingEnabled(): boolean {
  return isSwitchedOn("enable-cache");
}

function isLoggingEnabled(): boolean {
  return isSwitchedOn("enable-log");
}

/**
 * The configuration can turn a switch on; the page's address can only turn it off. The first value that is read applies until
 * the page closes.
 */
function isSwitchedOn(name: string): boolean {
  let isOn = switches.get(name);
  if (isOn === undefined) {
    isOn = KLOR.getClient().getApplicationParameter(name) === true && KLOR.getUrlParameter(name) !== "false";
    switches.set(name, isOn);
  }
  return isOn;
}

Object.assign(KLOR, {
  requireScript,
  requireTemplate,
  requireStyleSheet,
  loadCss,
  cachedScript,
  isCachingEnabled,
  isLoggingEnabled,
});
