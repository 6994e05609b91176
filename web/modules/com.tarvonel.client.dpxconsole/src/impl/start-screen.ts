/*
 * Draws the page seen during the first sync into the display root element with lit-html. Events
 * from the synchronizer either redraw the progress bar or replace it with an alert, and a Retry
 * button there calls back into the synchronizer. All drawing goes through one method that renders
 * into the same root, so each screen takes the place of the last. That element must exist before
 * the class is constructed.
 */
import { html, render, type TemplateResult } from "lit-html";
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { AbstractSync } from "../api.ts";

interface Progress {
  currentStep?: number;
  totalCount?: number;
  description?: string;
  recordCount?: number;
}

interface Question {
  syncType?: string;
  initialConn?: boolean;
  errorMessages?: string[];
}

/** What a synchronizer also does, beside what every console asks of it. */
interface StartsFirstSync {
  performPreInitialSync?(): void;
}

/** Shows how the first sync goes on, and asks what to do when it does not. */
export class StartScreen {
  readonly #root = document.getElementById(KLOR.getDisplayRootId())!;
  readonly #progress: Progress = {};

  constructor(private readonly synchronizer: AbstractSync & StartsFirstSync) {
    synchronizer.bind("SYNC_STARTED_IMPL", () => this.#showProgress(), this);
    synchronizer.bind("SYNC_PROGRESS_IMPL", this.#onProgress, this);
    synchronizer.bind("SYNC_CONNECTION_ERROR_DIALOG", this.#onConnectionError, this);
    synchronizer.bind("SYNC_CONNECTION_WARNING_DIALOG", this.#onConnectionError, this);
    synchronizer.bind("SYNC_FAILED_DIALOG", this.#onFailure, this);
    synchronizer.bind(
      "SYNC_PROFILE_ERROR_DIALOG",
      () => this.#tell("Your profile may not use this application."),
      this,
    );
  }

  close(): void {
    // Comes before the title is drawn, so that no later sync event draws over it. It works because
    // each bind above passes this object as its context.
    this.synchronizer.unbindContext(this);
    this.#show(html`<p role="status">${KLOR.getClient().getApplicationTitle()}</p>`);
  }

  #onProgress({ data }: Event<Progress>): void {
    // Merges, so fields that an event leaves out keep their values: after step 2 of 5, an event
    // with only a description still shows 2 of 5.
    Object.assign(this.#progress, data);
    this.#showProgress();
  }

  #showProgress(): void {
    const { currentStep = 0, totalCount = 1, description = "", recordCount } = this.#progress;
    this.#show(html`
      <p role="status">${description}${recordCount ? ` (${recordCount})` : ""}</p>
      <progress value=${currentStep} max=${totalCount} aria-label="Synchronization"></progress>
    `);
  }

  #onConnectionError({ data: { syncType, initialConn } = {} }: Event<Question>): void {
    this.#tell("There is no connection to the server.", () => {
      if (initialConn) this.synchronizer.performPreInitialSync?.();
      else this.synchronizer.connectionErrorRetry(syncType);
    });
  }

  #onFailure({ data }: Event<Question>): void {
    this.#tell(data?.errorMessages?.join("\n") || "The synchronization has failed.", () =>
      this.synchronizer.failedErrorRetry(),
    );
  }

  #tell(message: string, retry?: () => void): void {
    const onRetry = () => {
      // Comes before the retry, so that an error raised during the call is not overwritten by the
      // progress bar.
      this.#showProgress();
      retry?.();
    };
    this.#show(html`
      <div role="alert" style="white-space: pre-line">${message}</div>
      ${retry ? html`<button @click=${onRetry}>Retry</button>` : ""}
    `);
  }

  #show(content: TemplateResult): void {
    render(html`<main style="max-width: 30rem; margin: 20vh auto; text-align: center">${content}</main>`, this.#root);
  }
}
