import { KLOR } from "#lib/utils";
import { Deferred, type Outcome } from "#lib/utils/deferred";
import { translateWords } from "#toolkit/core/texts";
import {
  type BoxButton,
  type Defaults,
  type Item,
  MessageBox,
  type PanelOptions,
  Sheet,
  viewport,
} from "#toolkit/toolkit";
import type { KLORLabel } from "../controls/panels.ts";
import { shareWidget } from "../vocabulary.ts";
import type { KLORToast } from "./menus.ts";
import { replaceNotice } from "./notices.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.sheet": typeof KLORSheet;
    "klor.messagebox": typeof KLORMessageBox;
  }
}

declare module "#lib/utils" {
  interface Klor {
    Msg: typeof Msg;
  }
}

export class KLORSheet<Options extends PanelOptions = PanelOptions> extends Sheet<Options> {
  static override readonly options: Defaults<KLORSheet> = { ...Sheet.options, ui: "klor-default" };
}

export class KLORMessageBox extends MessageBox {
  static override readonly options: Defaults<KLORMessageBox> = { ...MessageBox.options, ui: "klor-default" };
}

export interface MessageOptions {
  /** Null for a box without a title, even if `defaultTitles` has one. */
  title?: string | null;
  /** Markup. The caller escapes values from records. */
  text?: string;
  /** Keys of `defaultButtons` in any case, other captions, or settings, from left to right. */
  buttons?: (string | BoxButton)[] | null;
  /** The id by which `checkForMessageId` finds the open box. */
  itemId?: string;
  /** Further components below the message. */
  items?: Item[];
  /** The initial text of the input. It is also the answer if somebody closes the box with the back key. */
  defaultValue?: string;
  /** Asks for a text, of several lines if true and of one line if false. */
  multiLine?: boolean;
  /** Called when a button is pressed, before the promise resolves. On phones, an alert calls it afterwards. */
  handler?: (buttonId: string, text?: string) => void;
  /** Also calls the handler, with an empty id, when somebody closes the box with the back key. */
  backAnswers?: boolean;
}

const button = (itemId: string, text: string): BoxButton => ({ itemId, text, ui: "klor-button-square" });
const mainButton = (itemId: string, text: string): BoxButton => ({ ...button(itemId, text), cls: "x-main-button" });

export interface ToastOptions {
  /** Markup, as in `MessageOptions`. */
  text?: string;
  /** In milliseconds. */
  duration?: number;
  messageType?: string;
}

/**
 * Messages and questions for the technician. Each box resolves with the id of the pressed button, and with the text that was
 * typed.
 */
const Msg = {
  /** The buttons of a question, from left to right. */
  confirmButtons: ["NO", "YES"],

  defaultButtons: {
    OK: mainButton("OK", "OK"),
    CANCEL: button("CANCEL", "Cancel"),
    YES: mainButton("YES", "Yes"),
    NO: button("NO", "No"),
    ALLOW: mainButton("ALLOW", "Allow"),
    DONTALLOW: button("DONTALLOW", "Don't Allow"),
  } as Record<string, BoxButton>,

  defaultTitles: { ALERT: undefined, CONFIRM: undefined, PROMPT: undefined } as Record<string, string | undefined>,

  alert(options: MessageOptions = {}): Outcome {
    return Msg.__showMessageBox(options, Msg.defaultTitles["ALERT"], ["OK"], false);
  },

  confirm(options: MessageOptions = {}): Outcome {
    return Msg.__showMessageBox(options, Msg.defaultTitles["CONFIRM"], Msg.confirmButtons, false);
  },

  prompt(options: MessageOptions = {}): Outcome {
    return Msg.__showMessageBox(options, Msg.defaultTitles["PROMPT"], ["OK", "CANCEL"], true);
  },

  __setupButtons(buttons: (string | BoxButton)[]): BoxButton[] {
    return buttons.map((given, position) => {
      if (typeof given !== "string") return given;
      const known = Msg.defaultButtons[given.toUpperCase()] ?? button(`button${position}`, given);
      return { ...known, text: translateWords(known.text ?? "") };
    });
  },

  __showMessageBox(
    options: MessageOptions,
    defaultTitle: string | undefined,
    defaultButtons: string[],
    hasInput: boolean,
  ): Outcome {
    const { title = defaultTitle, text, buttons, itemId, items, defaultValue, multiLine } = options;
    const outcome = new Deferred();
    const box = KLOR.create("klor.messagebox", { itemId });
    let isClosed = false;
    const close = (buttonId: string, value?: string) => {
      if (isClosed) return;
      isClosed = true;
      box.hide();
      // the box has to be gone before the caller continues
      setTimeout(() => {
        box.destroy();
        outcome.resolve(buttonId, value);
      }, 1);
    };
    const leave = () => {
      if (box.element.querySelector(".x-pressing")) return; // a button was pressed first, and its tap is yet to come
      try {
        if (options.backAnswers && !isClosed) options.handler?.("");
      } finally {
        close("", defaultValue);
      }
    };

    viewport().add(box);
    box.on("escape", leave);
    box.ask({
      title,
      message: text,
      buttons: Msg.__setupButtons(buttons ?? defaultButtons),
      input: hasInput || multiLine !== undefined ? { multiLine: multiLine === true, value: defaultValue } : undefined,
      items,
      answer: (buttonId, typed) => {
        if (isClosed) return; // the back key was quicker than the tap
        try {
          options.handler?.(buttonId, typed);
        } finally {
          close(buttonId, options.handler ? undefined : typed);
        }
      },
    });
    return outcome.promise();
  },

  /**
   * Shows a short notice, which disappears by itself. The returned function removes it earlier. A new notice replaces the last
   * one.
   */
  toast({ text = "", duration }: ToastOptions): () => void {
    if (!toast || toast.isDestroyed) {
      toast = KLOR.create("klor.toast", { items: [{ xtype: "klor.label", itemId: "message" }] });
    }
    const notice = toast;
    notice.down<KLORLabel>("#message")!.setText(text);
    notice.showMenu(duration);
    return replaceNotice(notice.element, () => notice.hideMenu());
  },
};

let toast: KLORToast | undefined;

KLOR.Msg = Msg;

shareWidget("popups.KLORSheet", "klor.sheet", KLORSheet);
shareWidget("popups.KLORMessageBox", "klor.messagebox", KLORMessageBox);
