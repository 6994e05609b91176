import { BaseObject } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import { byItemId, type Component, texts, viewport } from "#toolkit/toolkit";
import type { MessageOptions } from "./popups/messages.ts";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.notifications": NotificationManager;
  }
}

interface Failure {
  message?: string | { message?: string; msgDetail?: string }[];
}

/** Notices, messages and the waiting mask, for code that doesn't belong to a screen. */
export class NotificationManager extends BaseObject {
  /** The component that was masked last. */
  __lastTarget?: Component;

  quickMessage(text: string, duration?: number, messageType?: string): void {
    KLOR.Msg.toast({ text, duration, messageType });
  }

  /** Shows the first message of an error. It may come from a server, and is taken as text, not as markup. */
  errorMessage(error?: Failure, title?: string): void {
    if (!error) return;
    const [first] = Array.isArray(error.message) ? error.message : [{ message: error.message }];
    KLOR.Msg.alert({ text: escapeMarkup(first?.message ?? ""), title });
  }

  showMessage(options?: string | MessageOptions): void {
    if (options) KLOR.Msg.alert(typeof options === "string" ? { text: options } : options);
  }

  /** Whether a message with this id is open. */
  checkForMessageId(itemId?: string): boolean {
    return Boolean(itemId) && byItemId(itemId!).length > 0;
  }

  waitingMessage(target?: Component): void {
    if (this.__lastTarget) this.endWaitingMessage(this.__lastTarget);
    (target ?? viewport()).setMasked({ message: texts.loading, transparent: target !== undefined });
    this.__lastTarget = target;
  }

  endWaitingMessage(target = this.__lastTarget): void {
    (target ?? viewport()).setMasked(false);
    this.__lastTarget = undefined;
  }
}
