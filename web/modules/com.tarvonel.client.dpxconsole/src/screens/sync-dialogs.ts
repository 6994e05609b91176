/*
 * Turns sync problems into message boxes and passes the technician's answer back to the
 * synchronizer, or to the console as a sign-out event. Events reach the console root's methods,
 * which bind() registers. Each connection dialog first hides the progress boxes that would cover
 * it, then waits for a button's itemId and acts on it: a retry shows the boxes again, any other
 * outcome destroys them. Questions that need an answer go through #insist, the others through
 * #ask, where an empty answer counts as a choice too.
 */
import { Event } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import { translate, translateWords } from "#toolkit/core/texts";
import type { Component } from "#toolkit/toolkit";
import type { AbstractSync } from "../api.ts";
import type { ConsoleRoot } from "./console-root.ts";

export interface ConnectionProblem {
  /**
   * Handed back to the synchronizer when a connection error is retried; the warning dialog doesn't
   * use it.
   */
  syncType?: string;
  /** Whether this is the device's very first sync. */
  runningInitial?: boolean;
  /** Whether that sync could not even start. */
  initialConn?: boolean;
  /** The synchronizer's own progress box. */
  msgbox?: Component;
}

export interface SyncFailure {
  /** Shown instead of the title and text for a failed run. */
  title?: string;
  text?: string;
  errorMessages?: string[];
  errorDetails?: string[];
  /**
   * Without this the sync continues by itself and the message only informs, so allowContinue has
   * no effect.
   */
  allowRetry?: boolean;
  allowContinue?: boolean;
}

interface Choice {
  tag: string;
  text: string;
  itemId: string;
  isMain?: boolean;
}

interface Question {
  title: string;
  text: string;
  itemId?: string;
  choices: Choice[];
}

/**
 * The itemId is the answer that the connection dialogs compare with; the tag and text only make
 * the label.
 */
const RETRY: Choice = { tag: "IPAD018_TAG040", text: "Retry", itemId: "OK", isMain: true };
const CANCEL: Choice = { tag: "IPAD014_TAG024", text: "Cancel", itemId: "CANCEL" };
/**
 * Keeps the label of CANCEL, so the button still reads "Cancel", but its answer leads #giveUp to
 * sign out.
 */
const SIGN_OUT: Choice = { ...CANCEL, itemId: "SIGNOUT" };
const CONNECTION =
  "There is an issue with your connection to the server. Please try again later. If the problem persists, contact your system administrator.";

/** Asks the technician what to do when a sync can't go on by itself. */
export class SyncDialogs {
  constructor(private readonly root: ConsoleRoot) {}

  /**
   * The handlers are methods of the root, passed with the root as their context, so events don't
   * call this class directly.
   */
  bind(): void {
    const { root } = this;
    const { console } = root;
    console.bind("SYNC_PROFILE_ERROR_DIALOG", root.showProfileErrorDialog, root);
    console.bind("SYNC_CONNECTION_ERROR_DIALOG", root.showConnectionErrorDialog, root);
    console.bind("SYNC_CONNECTION_WARNING_DIALOG", root.showConnectionWarningDialog, root);
    console.bind("SYNC_FAILED_DIALOG", root.showOnFailedErrorDialog, root);
  }

  get #synchronizer(): AbstractSync & { performPreInitialSync?(): void } {
    return this.root.console.getSyncImpl()!;
  }

  async showProfileError(): Promise<void> {
    await this.#insist({
      title: translate("IPAD022_TAG003", "Error"),
      text: translate(
        "IPAD015_TAG011",
        "Your Salesforce Profile is not associated with any active Tarvonel Group Profile. Please contact your Tarvonel administrator to resolve this.",
      ),
      choices: [{ tag: "IPAD006_TAG193", text: "SignOut", itemId: "CANCEL", isMain: true }],
    });
    this.#signOut();
  }

  async showConnectionError(problem: ConnectionProblem): Promise<void> {
    const itemId = "connectionErrorDialog";
    // Must come before #hideProgress: while the dialog is already open, a repeated error returns
    // here and leaves the progress boxes as they are.
    if (this.root.console.checkForMessageId(itemId)) return;
    const boxes = this.#hideProgress(problem.msgbox);
    const isFirst = problem.runningInitial || problem.initialConn;
    const type = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase();
    // On a first sync, a laptop gets Retry alone, and a mobile client gets the sign-out button and
    // Retry. Other client types, and all later syncs, get Cancel and Retry.
    const choices = isFirst && type === "laptop" ? [RETRY] : [isFirst && type === "mobile" ? SIGN_OUT : CANCEL, RETRY];
    const question = {
      title: translate("IPAD011_TAG008", "Connection Error"),
      text: translateWords(CONNECTION),
      itemId,
      choices,
    };
    // A first sync repeats the question until a button is chosen. Later on, an empty answer isn't
    // "OK", so it ends in connectionErrorCancel like Cancel does.
    const answer = await (isFirst ? this.#insist(question) : this.#ask(question));
    if (answer !== "OK") return this.#giveUp(answer, boxes);
    for (const box of boxes) box.show();
    if (problem.initialConn) this.#synchronizer.performPreInitialSync?.();
    else this.#synchronizer.connectionErrorRetry(problem.syncType);
  }

  /** Tells the technician that the connection is poor and the sync is waiting. */
  async showWarning({ runningInitial, msgbox }: ConnectionProblem): Promise<void> {
    const itemId = "connectionWarningDialog";
    if (this.root.console.checkForMessageId(itemId)) return;
    const boxes = this.#hideProgress(msgbox);
    // Depends on runningInitial alone: unlike in showConnectionError, the client type plays no
    // part.
    const choices = [runningInitial ? SIGN_OUT : CANCEL, RETRY];
    const question = {
      title: translateWords("Connection Warning"),
      text: translateWords(CONNECTION),
      itemId,
      choices,
    };
    const answer = await (runningInitial ? this.#insist(question) : this.#ask(question));
    if (answer !== "OK") return this.#giveUp(answer, boxes);
    for (const box of boxes) box.show();
    this.#synchronizer.connectionErrorRetry();
  }

  async showFailure({ allowRetry, allowContinue, ...reasons }: SyncFailure): Promise<void> {
    const boxes = this.#hideProgress();
    const title = reasons.title ?? translate("IPAD018_TAG020", "Synchronization failed");
    const goOn = "One or more sync processes have failed. Would you like to continue?";
    const usual = allowRetry ? translate("IPAD022_TAG001", goOn) : translate("IPAD011_TAG012", "Synchronization error");
    // A given text replaces only the usual sentence; the server's messages are appended in either
    // case.
    const text = (reasons.text ?? usual) + reasonsOf(reasons);
    // Here Retry answers "CANCEL", not "OK" as in the connection dialogs. The branches below test
    // only for the other button, so whatever else comes back means retry.
    const retry = { tag: "IPAD018_TAG037", text: "Retry", itemId: "CANCEL", isMain: true };
    if (!allowRetry) {
      const itemId = "syncFailedDialog";
      const isTold = this.root.console.checkForMessageId(itemId); // syncs may fail all night long, but one message is enough
      // Called before the message is shown, so the sync doesn't wait for someone to press OK. The
      // check above has to run first, since #ask opens a dialog with this same id.
      this.#synchronizer.failedErrorContinue();
      if (isTold) return this.#destroy(boxes);
      await this.#ask({
        title,
        text,
        itemId,
        choices: [{ tag: "IPAD011_TAG002", text: "OK", itemId: "CONTINUE", isMain: true }],
      });
    } else if (allowContinue) {
      const choices = [{ tag: "IPAD015_TAG010", text: "Continue", itemId: "CONTINUE" }, retry];
      // Asked once only: closing the question without a choice gives no "CONTINUE" and therefore
      // retries.
      const answer = await this.#ask({ title, text, choices });
      if (answer === "CONTINUE") this.#synchronizer.failedErrorContinue();
      else this.#synchronizer.failedErrorRetry();
    } else {
      // a technician whom the server rejects can sign out, so that a colleague can use the device
      const leave = { tag: "IPAD006_TAG193", text: "Sign Out", itemId: "SIGNOUT" };
      const answer = await this.#insist({ title, text, choices: [leave, retry] });
      if (answer === "SIGNOUT") this.#signOut();
      else this.#synchronizer.failedErrorRetry();
    }
    this.#destroy(boxes);
  }

  /**
   * Resolves to the chosen button's itemId. Despite the cast, the result can be empty, which is
   * why #insist tests it.
   */
  async #ask({ choices, ...message }: Question): Promise<string> {
    const buttons = choices.map(({ tag, text, itemId, isMain }) => {
      return {
        text: translate(tag, text),
        itemId,
        ui: "klor-button-square",
        cls: isMain ? "x-main-button" : undefined,
        autofocus: isMain,
      };
    });
    return (await KLOR.Msg.alert({ ...message, buttons })) as string;
  }

  /**
   * Asks until there is an answer, since the application can't continue without one: after the back key the question comes
   * again.
   */
  async #insist(question: Question): Promise<string> {
    for (;;) {
      const answer = await this.#ask(question);
      if (answer) return answer;
    }
  }

  #giveUp(answer: string, boxes: Component[]): void {
    // The boxes go first, as neither signing out nor cancelling brings them back.
    this.#destroy(boxes);
    if (answer === "SIGNOUT") this.#signOut();
    else this.#synchronizer.connectionErrorCancel();
  }

  #signOut(): void {
    const { console } = this.root;
    console.triggerEvent(new Event("DPXCONSOLE.SIGNOUT", console, { request: {} }));
  }

  /** Hides the progress boxes of the view and of the synchronizer, which would cover the question. */
  #hideProgress(own?: Component): Component[] {
    const view = this.root.getActiveItem() as { msgbox?: Component | null } | undefined;
    // Either box may be missing, and a view may hold null after #destroy, so both cases are
    // dropped before hide() is called.
    const boxes = [view?.msgbox, own].filter((box) => box !== undefined && box !== null);
    for (const box of boxes) box.hide();
    return boxes;
  }

  #destroy(boxes: Component[]): void {
    for (const box of boxes) box.destroy();
    const view = this.root.getActiveItem() as { msgbox?: Component | null } | undefined;
    // Clears the current view's reference, so that a later #hideProgress doesn't pick up a
    // destroyed box.
    if (view?.msgbox) view.msgbox = null;
  }
}

const LINES = 5;
const LETTERS = 120;

/** The server's messages as markup: a few lines, or a box to scroll. */
function reasonsOf({ errorMessages, errorDetails }: SyncFailure): string {
  let markup = "";
  if (errorMessages?.length) {
    // Both limits are inclusive: five messages of 24 characters make exactly 120 and stay a plain
    // list, while a sixth message or one more character switches to the scrolling box.
    const isLong = errorMessages.length > LINES || errorMessages.join("").length > LETTERS;
    markup += `<br>${isLong ? textBox(errorMessages.map((each) => `\n${each}`)) : errorMessages.map((each) => `<br>${escapeMarkup(each)}`).join("")}`;
  }
  if (errorDetails) markup += `<br><br>Details:<br>${textBox(errorDetails.map((each) => `${each}\n`))}`;
  return markup;
}

function textBox(lines: string[]): string {
  // Escapes after joining, so callers pass raw text. They add a line break to each entry as well,
  // which leaves a blank line between entries: details "a" and "b" become "a", an empty line, then
  // "b".
  return `<textarea readonly rows="4" cols="50" style="width: 100%" aria-label="Details">${escapeMarkup(lines.join("\n"))}</textarea>`;
}
