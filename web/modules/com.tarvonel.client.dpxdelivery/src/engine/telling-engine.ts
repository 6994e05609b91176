/*
 * Gives engines one place for messages, for blocking the application and for reporting to whoever
 * launched them. Blocking goes out as an event on the engine's event bus, whereas messages and the
 * news of a loaded view go through the application and are silently dropped while there is none.
 * The launcher is reached through callbacks, whose context is also used to find its window.
 */
import { News } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import { type Callback, FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { ApplicationError, MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { translatePage } from "#toolkit/core/texts";
import { noticeOfLostTexts } from "./input-notices.ts";

/** An engine that shows messages to the technician, and reports its progress to the console and its launcher. */
export abstract class TellingEngine extends FeatureEngine {
  requestClose?: Callback;
  protected readonly logger = KLOR.getLoggingService().getLogger("DPX-DEL-ENGINE-IMPL");

  /**
   * A state passed in replaces the default entirely, so it has to carry its own newState.
   */
  blockApplication(state: object = { newState: "block" }): void {
    this.getEventBus().triggerEvent(new News("DPXDELIVERY.CHANGE_APP_STATE", this, state));
  }

  unblockApplication(state: object = { newState: "unblock" }): void {
    this.getEventBus().triggerEvent(new News("DPXDELIVERY.CHANGE_APP_STATE", this, state));
  }

  showMessage(options: MessageOptions): void {
    this.application?.getApplicationMessageUIHandler().showMessage(options);
  }

  showQuickMessage({ message, type }: { message: string; type?: string }): void {
    this.application?.getApplicationQuickMessageHandler().showQuickMessage(message, 3000, type);
  }

  notifyApplicationError(error?: ApplicationError): void {
    // The message may be a list, of which the first entry is shown. An error without a message
    // still opens a dialog, with empty text.
    const message = Array.isArray(error?.message) ? error.message[0]?.message : error?.message;
    if (!error) return;
    const title = translatePage("TAG0045", "Error");
    this.showMessage({ type: "ERROR", title, text: escapeMarkup(message ?? ""), buttons: ["OK"] });
  }

  tellOfLostTexts(texts: string[]): void {
    for (const notice of noticeOfLostTexts(texts)) this.showMessage(notice);
  }

  /** A laptop closes the window from which a record was opened as soon as the new window shows the record. */
  triggerViewLoadedEvent(isView: boolean, hasWindow: boolean, engine: TellingEngine = this): void {
    const clientType = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase();
    if (!isView || clientType !== "laptop") return;
    // The window is taken from the given engine, which may be another one than this. Without a
    // window the event still goes out.
    const appWindow = hasWindow ? engine.requestClose?.context : undefined;
    this.application?.triggerEvent(new News("DPXDELIVERY.VIEW_LOADED", engine, appWindow));
  }

  /** An error in the launcher's callback is only logged. */
  protected tellLauncher(callback?: Callback, ...said: string[]): void {
    const tell = callback?.handler as ((...said: string[]) => void) | undefined;
    try {
      // Without a callback, the optional call also skips its arguments, so callback!.context isn't
      // read.
      tell?.apply(callback!.context, said);
    } catch (reason) {
      this.logger.error(reason);
    }
  }
}
