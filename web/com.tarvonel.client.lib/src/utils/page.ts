/** The page around the application: its address, its window, and ways to leave it. */
import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    getUrlParameter: typeof getUrlParameter;
    getDisplayRootId(): string;
    getInnerWidth: typeof getInnerWidth;
    getWindowInnerHeight(): number;
    onWindowResize: typeof onWindowResize;
    setWindowTitle(title?: string | null): void;
    reloadPage(): void;
    openInBrowserWindow(address: string): void;
    openInBrowserWindowLightning(address: string): void;
    navigateTo(address: string): void;
    navigateTopTo(address: string): void;
    toggleClass: typeof toggleClass;
    write(content: string): void;
    meta(name: string, content: string): void;
    isPlatform: typeof isPlatform;
  }
}

/** The parameters as written in the address: names and values are still encoded. */
type UrlParameters = Map<string, string | undefined>;

let parameters: UrlParameters | undefined;

/**
 * A parameter of the address with which the page was opened. A fragment of the address counts as part of the last parameter.
 */
function getUrlParameter(name: string): string | undefined {
  parameters ??= readParameters(globalThis.location?.href ?? "");
  const value = parameters.get(name);
  return value === undefined ? undefined : new URLSearchParams(`value=${value}`).get("value")!;
}

function readParameters(address: string): UrlParameters {
  const [, query = ""] = /\?(.*)/.exec(address) ?? [];
  return new Map(query.split("&").map((pair) => pair.split("=", 2) as [string, string | undefined]));
}

function getInnerWidth(): number {
  return window.innerWidth || document.documentElement.clientWidth || document.body.clientWidth;
}

/** Calls back when the window's size has stopped changing. Only the latest callback is called. */
function onWindowResize(callback: (size: { height: number; width: number }) => void, context?: unknown): void {
  const width = getInnerWidth();
  window.addEventListener("resize", () => {
    const size = { height: window.innerHeight, width };
    KLOR.timer.job("windowResize", 50, () => callback.call(context, size));
  });
}

/** Opens an address through the CRM's own web interface if the page runs inside it, otherwise by calling `otherwise`. */
function navigate(address: string, otherwise: (address: string) => void): void {
  const { sforce } = globalThis as { sforce?: { one?: { navigateToURL(address: string): void } } };
  if (sforce?.one) sforce.one.navigateToURL(address);
  else otherwise(address);
}

function toggleClass(selector: string, styleClass: string): void {
  for (const element of document.querySelectorAll(selector)) element.classList.toggle(styleClass);
}

function isPlatform(name: string): boolean {
  try {
    return navigator.platform.slice(0, name.length) === name;
  } catch (error) {
    KLOR.getLoggingService().getLogger().error(`Cannot detect the platform! ${error}`);
    return true;
  }
}

/** The page there gets no hold on this one, which it could otherwise lead to another address. */
const openWindow = (address: string) => void window.open(address, "_blank", "noopener");

Object.assign(KLOR, {
  getUrlParameter,
  getDisplayRootId: () => "client_display_root",
  getInnerWidth,
  getWindowInnerHeight: () => window.innerHeight,
  onWindowResize,
  setWindowTitle: (title?: string | null) => {
    document.title = title ?? "";
  },
  reloadPage: () => location.reload(),
  openInBrowserWindow: openWindow,
  openInBrowserWindowLightning: (address: string) => navigate(address, openWindow),
  navigateTo: (address: string) => navigate(address, (here) => location.assign(here)),
  navigateTopTo: (address: string) => window.top?.location.assign(address),
  toggleClass,
  write: (content: string) => document.body.insertAdjacentHTML("beforeend", content),
  meta: (name: string, content: string) =>
    document.head.append(Object.assign(document.createElement("meta"), { name, content })),
  isPlatform,
});
