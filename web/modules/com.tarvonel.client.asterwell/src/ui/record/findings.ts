/*
 * Shows what the rules object to after a save and passes on the technician's answer. `__tell`
 * replaces the previous messages and remembers the callback that came with them, which "confirm"
 * then carries to its listeners. `messagesOf` makes the same choice between errors and warnings,
 * but yields plain text.
 */
import type { SaveOutcome } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { withSafeMarkup } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rule-message";
import type { Verdicts } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { Button, Container, type Defaults, define, Label } from "#toolkit/toolkit";

/** What rules object to. Another module may save the record itself once the technician has agreed. */
export interface Objections extends Verdicts {
  okCallBack?: OkCallBack;
}

export interface OkCallBack {
  /**
   * `EditedRecord` passes the object's name, its metadata, the record itself, the validation rules
   * and the required fields. It waits for a returned promise, and counts a rejection as not saved.
   */
  handler(...record: [string, unknown, unknown, unknown, unknown]): unknown;
  context?: unknown;
}

/**
 * The rules' objections after a save, shown above the fields until they are settled. Below warnings, there are buttons that
 * fire "confirm" and "cancel".
 */
export class Findings extends Container {
  static override readonly options: Defaults<Findings> = {
    ...Container.options,
    cls: "x-notice explorer-findings",
    layout: "vbox",
    hidden: true,
  };

  #okCallBack?: OkCallBack;
  readonly #sign = document.createElement("span");
  readonly #confirm = Button.create({
    text: translate("GRLENS001_TAG112"),
    cls: "x-main-button",
    docked: "bottom",
    handler: () => this.fire("confirm", this.#okCallBack),
  });
  readonly #cancel = Button.create({
    text: translate("GRLENS001_TAG098"),
    ui: "klor-default",
    docked: "bottom",
    handler: () => this.fire("cancel"),
  });

  override initialize(): void {
    super.initialize();
    // Lets screen readers announce the messages when they appear; the sign is hidden from them, as
    // it is only decoration.
    this.element.role = "alert";
    this.element.prepend(this.#sign);
    this.#sign.ariaHidden = "true";
    this.add([this.#cancel, this.#confirm]);
  }

  /** Warnings are only shown once there are no errors. */
  __tell({ errors, warnings, okCallBack }: Objections): void {
    // Set on each call, even to undefined, so that a callback from earlier objections isn't fired
    // with later ones.
    this.#okCallBack = okCallBack;
    const isError = errors.length > 0;
    const messages = isError ? errors : warnings;
    // A single message needs no bullet.
    const bullet = messages.length > 1 ? " • " : "";
    this.removeAll();
    this.add([
      Label.create({ text: headingOf(isError) }),
      ...messages.map(({ message }) => Label.create({ html: bullet + withSafeMarkup(message) })),
    ]);
    this.toggleCls("x-notice-danger", isError);
    this.#sign.className = `x-sign icon-${isError ? "error" : "warning"}`;
    // Errors can't be agreed to, so the buttons only show below warnings.
    for (const button of [this.#confirm, this.#cancel]) button.setHidden(isError);
    this.show();
  }
}

export function headingOf(isError: boolean): string {
  return isError ? translate("GRLENS001_TAG083") : translate("GRLENS001_TAG084");
}

/** The messages as plain text. */
export function messagesOf({ errors, warnings }: SaveOutcome): string[] {
  return [...(errors.length > 0 ? errors : warnings)].map(({ message }) => {
    const markup = document.createElement("template");
    // Parsing in a template displays nothing; `textContent` then leaves out the tags and resolves
    // entities.
    markup.innerHTML = message;
    return markup.content.textContent ?? "";
  });
}

define("com.tarvonel.client.asterwell.record.errorConfirmationView", "asterwell.errorConfirmationView", Findings);
