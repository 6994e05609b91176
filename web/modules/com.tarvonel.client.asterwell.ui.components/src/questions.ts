/** The explorer's questions and messages in small boxes. All texts are plain; their line breaks are shown. */
import { KLOR } from "#lib/utils";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type BoxButton, CheckField, MessageBox, viewport } from "#toolkit/toolkit";

export interface Message {
  title?: string;
  message: string;
}

export interface Question<Choice extends string> extends Message {
  /** The labels of the two buttons. */
  yes?: string;
  no?: string;
  /** Checkboxes with these labels. */
  choices?: Record<Choice, string>;
  /** Closes the box when it settles, since the question has then been decided elsewhere. */
  decided?: PromiseLike<unknown>;
}

/**
 * Asks a yes-or-no question. For yes, resolves with the state of each checkbox; for no or Escape, with undefined.
 *
 *     if (await confirm({ message: "Are you sure?" })) …
 *     const answer = await confirm({ message: "Are you sure?", choices: { cascade: "Apply to child nodes" } });
 *     if (answer) apply(answer.cascade);
 */
export async function confirm<Choice extends string = never>({
  title = translate("GRLENS001_TAG058"),
  message,
  yes = translateWords("Yes"),
  no = translateWords("No"),
  choices,
  decided,
}: Question<Choice>): Promise<Record<Choice, boolean> | undefined> {
  const boxes = Object.entries<string>(choices ?? {}).map(
    ([name, label]) => [name, CheckField.create({ label, labelAlign: "right" })] as const,
  );
  const items = boxes.map(([, box]) => box);
  const isYes = await ask({ title, message, items, buttons: [button(yes, "yes"), button(no, "no")], decided });
  if (isYes !== "yes") return undefined;
  return Object.fromEntries(boxes.map(([name, box]) => [name, box.isChecked()])) as Record<Choice, boolean>;
}

/** Asks a yes-or-no question where Escape means neither. */
export async function decide({
  title,
  message,
  yes,
  no,
}: Required<Omit<Question<never>, "choices" | "decided">>): Promise<"yes" | "no" | undefined> {
  const buttons = [button(yes, "yes"), button(no, "no")];
  return (await ask({ title, message, items: [], buttons })) as "yes" | "no" | undefined;
}

interface HandledQuestion extends Message {
  showCancel?: boolean;
  buttonText?: Partial<Record<"yes" | "no" | "cancel", string>> | null;
  handler?(answer: string): void;
}

/** For code that takes the answer in a handler, as "yes", "no" or "cancel". */
export class Utils {
  static async confirm({ title = "", message, showCancel, buttonText, handler }: HandledQuestion): Promise<void> {
    const buttons = [
      button(buttonText?.yes ?? translateWords("Yes"), "yes"),
      button(buttonText?.no ?? translateWords("No"), "no"),
      ...(showCancel ? [button(buttonText?.cancel ?? translate("GRLENS001_TAG098"), "cancel")] : []),
    ];
    handler?.((await ask({ title, message, items: [], buttons })) ?? buttons.at(-1)!.itemId!);
  }
}

/** Shows a message, and resolves when the technician has closed it. */
export async function alert({ title = translate("GRLENS001_TAG056"), message }: Message): Promise<void> {
  await ask({ title, message, items: [], buttons: [button(translate("GRLENS001_TAG112"), "ok")] });
}

function button(text: string, itemId: string): BoxButton {
  return { text, itemId };
}

type Box = Message & Pick<Question<never>, "decided"> & { items: CheckField[]; buttons: BoxButton[] };

/**
 * Resolves with the id of the pressed button. Several boxes can be open at once, each with its own answer. An office's own code
 * may break lines as in markup.
 */
function ask({ buttons: [main, ...others], decided, message: text, ...question }: Box): Promise<string | undefined> {
  const message = String(text ?? "").replace(/<br\s*\/?>/gi, "\n");
  return new Promise((resolve) => {
    const box = MessageBox.create();
    const close = (answer?: string) => {
      resolve(answer);
      box.destroy();
    };
    viewport().add(box);
    box.on("escape", () => close());
    box.ask({ ...question, message, buttons: [{ ...main, cls: "x-main-button" }, ...others], answer: close });
    const end = () => close();
    decided?.then(end, end);
  });
}

KLOR.Package("com.tarvonel.client.asterwell.ui.components.utils").Class("Utils", Utils);
