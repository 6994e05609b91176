import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Application } from "../impl/application.ts";

/** A display tag with its default, or a text that is both. */
export type Caption = string | [tag: string, text: string];

export interface ViewConfig {
  id: string;
  "class-name": string;
  "default-view"?: boolean;
}

/** How a module declares a console app. */
export interface ConsoleAppConfig {
  /** Replaces the id in `app`. */
  id?: string;
  app: { id: string; "class-name": string };
  /** The feature's engine. */
  controller?: { "class-name": string };
  views?: ViewConfig[];
  /** Each launch creates another instance. A sync that replaces the data closes them all. */
  multiple?: boolean;
  /** Gives the app a button in the navigation bar. */
  discover?: boolean;
  positionWeight?: number;
  icon?: { "large-css-class": string };
  tooltip?: Caption;
  "button-text"?: Caption;
  "show-conflicts"?: boolean;
  "conflict-badge-class"?: string;
}

export interface LaunchOptions {
  isClosable?: boolean;
  context?: unknown;
  [option: string]: unknown;
}

export interface ConsoleAppParameters {
  parent: Application;
  appConfig: ConsoleAppConfig;
  options: LaunchOptions;
  rootContainer?: unknown;
}

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.dpxconsole.consoleapp": ConsoleAppConfig;
  }
}

export function appIdOf({ id, app }: ConsoleAppConfig): string {
  return id ?? app.id;
}

/** Milliseconds until a hook runs, so that the work in progress can end first. */
const SOON = 1;

/** One applet of the console: the calendar, a search, a transaction. */
export class AbstractConsoleApp extends BaseObject {
  static lastId = 0;

  readonly __parent: Application;
  readonly __options: LaunchOptions;
  readonly __appConfig: ConsoleAppConfig;
  readonly __windowId = AbstractConsoleApp.getNextId();
  __windowTitle: string | null = null;

  /** One counter serves all console apps of the page, whatever their class. */
  static getNextId(): number {
    return ++AbstractConsoleApp.lastId;
  }

  constructor({ parent, options, appConfig }: ConsoleAppParameters) {
    super();
    this.__parent = parent;
    this.__options = options;
    this.__appConfig = appConfig;
  }

  getId(): number {
    return this.__windowId;
  }

  getWindowId(): number {
    return this.__windowId;
  }

  getAppTypeId(): string {
    return appIdOf(this.__appConfig);
  }

  getAppConfig(): ConsoleAppConfig {
    return this.__appConfig;
  }

  isSingleton(): boolean {
    return this.__appConfig.multiple !== true;
  }

  show(): void {
    setTimeout(() => this.onShow(), SOON);
  }

  hide(): void {
    setTimeout(() => this.onHide(), SOON);
  }

  isShowing(): boolean {
    throw new Error("Subclass must implement isShowing");
  }

  destroy(): void {}

  __start(options?: LaunchOptions): void {
    this.start(options);
  }

  start(_options?: LaunchOptions): void {}

  /** Called by the app itself when it has finished. */
  requestClose(): void {
    this.__parent.destroyConsoleApp(this);
  }

  /** Asks whether the app can be closed. */
  onCanClose(callback: (canClose: boolean) => void): void {
    callback(true);
  }

  onClose(): void {}

  onHide(): void {}

  onShow(): void {}

  showLoadMask(target?: object): void {
    this.__parent.showSpinner(target);
  }

  hideLoadMask(): void {
    this.__parent.hideSpinner();
  }

  setWindowTitle(_title: string): void {}

  getWindowTitle(): string {
    return "";
  }

  setRootContainer(_container: unknown): void {}

  setAppInfo(options?: { windowTitle?: string } | null): void {
    this.__windowTitle = options?.windowTitle ?? null;
    this.__parent.applyAppInfo(this, options ?? {});
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.api").Class("AbstractConsoleApp", AbstractConsoleApp);
