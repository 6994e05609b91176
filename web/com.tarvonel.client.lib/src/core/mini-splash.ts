/*
 * Shows start-up progress by listening to a load monitor. The constructor puts the elements on the
 * page but leaves the bar hidden; the monitor's start event reveals it, each finished step
 * replaces its text, and the finish event takes everything down again. The splash therefore has to
 * exist before the monitor starts, or the bar stays hidden. After the finish it no longer listens,
 * so one splash serves one start.
 */
import { BaseObject } from "#lib/api/object";
import type { Configuration } from "#lib/core/client";
import type { LoadProgressEvent, LoadProgressMonitor } from "#lib/core/progress";
import { KLOR } from "#lib/utils";

/**
 * Milliseconds, shared by the opacity transition and the timer that removes the bar, so that the
 * bar leaves the page when it has just become invisible.
 */
const FADE = 400;

/** A thin bar at the bottom of the page that says what start-up is doing, with a spinner if the configuration wants one. */
export class MiniSplash extends BaseObject {
  /** Numbers the splashes: one may still be fading out when the next is shown. */
  static loadingDivId = 0;

  readonly #bar = document.createElement("div");
  readonly #text = document.createElement("span");
  readonly #spinner?: HTMLElement;

  constructor(
    private readonly monitor: LoadProgressMonitor,
    configuration?: Configuration,
  ) {
    super();
    this.#text.className = "loading_span";
    this.#text.style.cssText = "float: right; margin-right: 8px";
    // Lets screen readers announce each new text without moving the focus.
    this.#bar.role = "status";
    this.#bar.className = "loading_div";
    this.#bar.id = `loading_div${MiniSplash.loadingDivId++}`;
    this.#bar.style.cssText = `
      display: none; position: fixed; bottom: 0; left: 0; width: 100%; min-height: 20px; border-top: 1px solid var(--line);
      text-align: right; color: var(--muted); font: var(--type-label); transition: opacity ${FADE}ms`;
    this.#bar.append(this.#text);

    // Only the boolean true selects the large spinner. Any other value, even the text "true",
    // gives the small picture in the bar.
    if (configuration?.["app-config"]["klor-enable-bootstrap-spinner"] === true) {
      this.#spinner = spinner();
      document.body.append(this.#spinner);
    } else {
      this.#bar.append(loadingImage());
    }
    document.body.append(this.#bar);

    // The third argument is the context under which unbindContext later finds all three handlers.
    monitor.bind("LOAD_STARTED", this.handleLoadStarted, this);
    monitor.bind("STEP_FINISHED", this.handleFinishStep, this);
    monitor.bind("LOAD_FINISHED", this.handleFinish, this);
  }

  handleLoadStarted(event: LoadProgressEvent): void {
    this.#bar.style.display = "block";
    this.handleFinishStep(event);
  }

  handleFinishStep({ data }: LoadProgressEvent): void {
    this.#text.textContent = data?.stepTitle ?? "";
  }

  handleFinish(): void {
    this.#text.textContent = "Loading done";
    this.monitor.unbindContext(this);
    // otherwise the animation would continue off the page, and the browser would go on drawing frame after frame
    for (const turning of this.#spinner?.getAnimations({ subtree: true }) ?? []) turning.cancel();
    this.#spinner?.remove();
    this.#bar.style.opacity = "0";
    setTimeout(() => this.#bar.remove(), FADE);
  }
}

function loadingImage(): HTMLImageElement {
  const path = (globalThis as { __KLOR_CLIENT_LIB_PATH__?: string }).__KLOR_CLIENT_LIB_PATH__ ?? "";
  const image = new Image();
  image.alt = "";
  image.style.float = "right";
  // Adds a slash only between a path and the rest: both "lib" and "lib/" give
  // "lib/resources/images/loadingAnim.gif". Without a path there is no leading slash, so the
  // address stays relative to the page.
  image.src = `${path && !path.endsWith("/") ? `${path}/` : path}resources/images/loadingAnim.gif`;
  return image;
}

function spinner(): HTMLElement {
  const host = document.createElement("div");
  host.id = "spinner";
  host.style.cssText = "position: absolute; inset: 0; display: grid; place-items: center";
  const wheel = document.createElement("div");
  wheel.className = "spinner";
  wheel.style.cssText =
    "width: 60px; height: 60px; border-radius: 50%; border: 6px solid var(--line); border-top-color: var(--accent)";
  wheel.animate(
    { transform: ["rotate(0)", "rotate(1turn)"] },
    { duration: 1000, iterations: Number.POSITIVE_INFINITY },
  );
  host.append(wheel);
  return host;
}

KLOR.Package("com.tarvonel.client.lib.core").Class("MiniSplash", MiniSplash);
