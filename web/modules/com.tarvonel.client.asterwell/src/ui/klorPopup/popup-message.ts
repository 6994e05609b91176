import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { define, Label, MessageBox, type MessageBoxOptions } from "#toolkit/toolkit";

interface PopupOptions extends MessageBoxOptions {
  text: string;
}

/** A message of another module's screen, sized to fit its text, with a button that closes it. */
class PopupMessage extends MessageBox<PopupOptions> {
  #closed: { close(): void } = this;

  protected override __prepare({ title, text }: PopupOptions): PopupOptions {
    const items = [Label.create({ itemId: "msglblId", padding: 8, text })];
    const handler = () => this.#closed.close();
    const buttons = [{ itemId: "okBtnId", text: translate("GRLENS001_TAG112"), cls: "x-main-button", handler }];
    return { title, text, items, buttons };
  }

  /** Makes the button close this popup instead of the message. */
  filterButtonAction(popup: { close(): void }): void {
    this.#closed = popup;
  }

  close(): void {
    this.destroy();
  }
}

define("com.tarvonel.client.asterwell.klorPopup.popupMessage", "asterwell.klorPopup", PopupMessage);
