/*
 * Shows a contact's name as a read-only field, with one button for messages and one for calls.
 * `setValue` is the centre: it stores the contact, decides from the phone numbers and the device's
 * platform which buttons appear, and refreshes the text that `getReadOnlyValue` builds. A tap on
 * the name goes to `contactHandler` if the contact has an Id. A tap on a button goes through
 * `handlePhoneClick`, which asks for a number if there are several.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { KLORIconButton } from "#toolkit/shared/controls";
import { KLORTextField, linkTo } from "#toolkit/shared/form";
import type { Defaults, TextFieldOptions } from "#toolkit/toolkit";
import { choosePhone } from "./phone-choice.ts";
import type { Contact } from "./requests.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.contactbox": typeof DeliveryContactBox;
  }
}

type PhoneHandler = (phone: string) => void;

export interface ContactBoxOptions extends TextFieldOptions {
  contactHandler?: () => void;
  smsHandler?: PhoneHandler;
  telHandler?: PhoneHandler;
}

/** The contact person, and how to reach them. Empty until the contact is loaded. A tap fires "onreadonlytap" (box). */
export class DeliveryContactBox extends KLORTextField<ContactBoxOptions> {
  static override readonly options: Defaults<DeliveryContactBox> = {
    ...KLORTextField.options,
    cls: "dpx-summary-contact",
    labelAlign: "top",
    readOnly: true,
  };

  /**
   * `getReadOnlyValue` returns markup, either a link or an escaped name.
   */
  override __allowHtmlValue = true;
  #contact?: Contact;
  /**
   * The handlers are looked up in the settings at each tap, not when the buttons are created.
   */
  readonly #message = phoneButton("icon-message", "Message", () => this.handlePhoneClick(this.__settings.smsHandler));
  readonly #call = phoneButton("icon-phone", "Call", () => this.handlePhoneClick(this.__settings.telHandler));

  override initialize(): void {
    super.initialize();
    this.__bodyElement.append(this.#message.element, this.#call.element);
    const { value } = this.__settings;
    if (value) this.setValue(value as Contact);
  }

  override getValue(): string | undefined {
    return this.#contact?.Name;
  }

  getFullValue(): Contact | undefined {
    return this.#contact;
  }

  /** Without a name, the box says that no contact was entered. */
  override setValue(given?: Contact | null): void {
    const contact = given ?? {};
    this.#contact = contact;
    const device = KLOR.getClient().getApplicationParameter<{ "device-platform"?: string }>("device-info");
    const platform = device?.["device-platform"]?.toLowerCase();
    const hasPhone = Boolean(contact.phoneContacts?.length);
    // With a number, "windows" leaves just the call button and "ios" just the message button. An
    // unknown platform leaves both.
    this.#message.setHidden(!hasPhone || platform === "windows");
    this.#call.setHidden(!hasPhone || platform === "ios");
    this.toggleCls("klor-empty-editor", !contact.Name);
    this.toggleCls("klor-lookup-navigate", Boolean(contact.Id));
    // Comes after `#contact` is set, because the text is built from it.
    this.updateReadOnlyValue();
  }

  override getReadOnlyValue(): string {
    // Not loaded yet is different from loaded without a name: the first shows nothing, the second
    // "Not Entered".
    if (!this.#contact) return "";
    const { Id, Name = "" } = this.#contact;
    const name = Name || translatePage("TAG0063", "Not Entered");
    return Id ? linkTo(name) : escapeMarkup(name);
  }

  override onreadonlytap(): void {
    this.fire("onreadonlytap", this);
    if (this.#contact?.Id) this.__settings.contactHandler?.();
  }

  async handlePhoneClick(handler?: PhoneHandler): Promise<void> {
    if (!handler) return;
    const phones = this.#contact?.phoneContacts ?? [];
    // One number is used without asking. Without numbers, or after a cancelled choice, `phone` is
    // undefined and the handler isn't called.
    const phone = phones.length > 1 ? await choosePhone(phones) : phones[0]?.value;
    if (phone) handler(phone);
  }

  override destroy(): void {
    super.destroy();
    // The buttons were appended as bare elements, not added as child widgets, so the box destroys
    // them itself.
    this.#message.destroy();
    this.#call.destroy();
  }
}

/**
 * Buttons start hidden, so none can be tapped before `setValue` has found a number.
 */
function phoneButton(iconCls: string, name: string, handler: () => void): KLORIconButton {
  return KLORIconButton.create({ iconCls, ariaLabel: translatePageWords(name), hidden: true, handler });
}
