import { News } from "#lib/api";
import { escapeMarkup } from "#lib/utils";
import { FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { ApplicationError, MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";

/** An engine that tells the technician and the console how it stands. */
export abstract class TellingEngine extends FeatureEngine {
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
    const message = Array.isArray(error?.message) ? error.message[0]?.message : error?.message;
    if (!error) return;
    this.showMessage({ type: "ERROR", title: "Error", text: escapeMarkup(message ?? ""), buttons: ["OK"] });
  }
}
