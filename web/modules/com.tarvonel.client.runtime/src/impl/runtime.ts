/*
 * Chooses a theme, has it loaded, and then finds, creates and runs the application. Control passes
 * through callbacks: start hands #startApplication to the theme service, and that hands #run to
 * the application's beforeRun. A callback may come long after the step that passed it on has
 * ended, so each of these three methods puts its own work into orShowFailure.
 */
import { AbstractApplication, BaseObject } from "#lib/api";
import { ClientEvent } from "#lib/core";
import { showStartFailure } from "#lib/core/start-failure";
import type { Logger } from "#lib/services";
import { KLOR } from "#lib/utils";
import { Constants } from "../constants.ts";

interface ApplicationEntry {
  id: string;
  "class-name": string;
}

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.runtime.application": { application: ApplicationEntry | ApplicationEntry[] };
  }
}

/** Runs the application that the page or its configuration names, once its theme is loaded. */
export class Runtime extends BaseObject {
  readonly #logger: Logger;
  #application?: AbstractApplication;

  constructor(logger: Logger) {
    super();
    this.#logger = logger;
  }

  start(): void {
    // The promise can be ignored, as orShowFailure handles the failure of the step itself.
    void orShowFailure(() => {
      const theme = this.#chooseTheme();
      const themes = KLOR.getClient().getServiceInstance("com.tarvonel.client.themeservice")!;
      themes.loadTheme(theme, () => {
        this.#logger.info(`Theme <${theme}>loaded successfully`);
        this.#startApplication();
      });
    });
  }

  /**
   * The page's address comes first, then the application parameter, the stored preference and at
   * last "CLASSIC". An empty string counts as not given, so the next source is asked.
   */
  #chooseTheme(): string {
    const asked = KLOR.getUrlParameter("theme") || KLOR.getClient().getApplicationParameter<string>("theme");
    if (asked) return asked;
    // Preferences that can't be read must not keep the application from starting.
    try {
      const preferences = KLOR.getClient().getServiceInstance("com.tarvonel.client.preferences")!;
      return preferences.getPreference(Constants.PREF_KEY_THEME) || "CLASSIC";
    } catch (error) {
      this.#logger.warning(`Could not load preferences. => ${error}`);
      return "CLASSIC";
    }
  }

  #startApplication(): void {
    void orShowFailure(() => {
      const { id, "class-name": className } = this.#findApplication();
      this.#application = KLOR.create<AbstractApplication>(className);
      this.#logger.info(`Running application <${id}> with class <${className}>`);
      // Set before beforeRun, so that the application is already the current one while it prepares
      // and runs.
      AbstractApplication.currentApp = this.#application;
      // #run is passed unbound and reads a private field, so it works only if it is called with
      // this context.
      this.#application.beforeRun({ handler: this.#run, context: this });
      // Says nothing about whether the application runs: it may have run within beforeRun, or may
      // still be preparing.
      KLOR.getClient().triggerEvent(new ClientEvent("APPLICATION_CREATED", this));
    });
  }

  #findApplication(): ApplicationEntry {
    const client = KLOR.getClient();
    // Only the first definition counts, even if there are more.
    const [definition] = client.getDefinitionsFor("com.tarvonel.client.runtime.application") ?? [];
    if (!definition) throw this.#logged("Cannot find an application extension!");
    const id = KLOR.getUrlParameter("application-id") || client.getApplicationParameter("application-id");
    if (!id) throw this.#logged("Your application configuration does not specify an application id. Please rectify");
    // The configuration may hold one entry or a list. Both [entry] and [[a, b]] come out of flat()
    // as a plain list of entries.
    const entry = [definition.config.application].flat().find((each) => each.id === id);
    if (!entry) throw this.#logged(`Cannot find the application ${id} in any of the definitions. Please rectify`);
    return entry;
  }

  #logged(message: string): Error {
    this.#logger.error(message);
    return new Error(message);
  }

  #run(): void {
    KLOR.getClient().getProgressMonitor().finish();
    // guarded separately, since the application may have taken time to prepare
    void orShowFailure(() => this.#application?.run());
  }
}

/**
 * Runs a step of the start. If it fails, at once or later, a notice says so: otherwise the page would stay empty without an
 * explanation.
 */
async function orShowFailure(step: () => unknown): Promise<void> {
  try {
    // Without await, a promise that rejects later would escape the catch.
    await step();
  } catch (error) {
    console.error(error);
    showStartFailure(error);
  }
}

KLOR.Package("com.tarvonel.client.runtime.impl").Class("Runtime", Runtime);
