import { KLOR } from "#lib/utils";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache";
import { translate, translateWords } from "#toolkit/core/texts";
import type { CheckField, Item } from "#toolkit/toolkit";

export interface Confirmation {
  title?: string;
  text: string;
  itemId?: string;
  /** null for a notice that can only be read. */
  cancel?: { tag: string; text: string } | null;
  confirm: { tag: string; text: string };
  /** The flag that remembers "Don't show this again". Without a flag, the question is always asked. */
  remember?: string;
  /** Whether something would be lost for good. The Enter key then doesn't confirm, since it may be pressed once too often. */
  isFinal?: boolean;
}

/** Asks before something starts that takes a while, unless the technician has switched the question off. */
export async function confirm({
  title,
  text,
  itemId,
  cancel,
  confirm,
  remember,
  isFinal = false,
}: Confirmation): Promise<boolean> {
  if (remember && (await Cache.readFromDBCache(remember)) === "false") return true;
  let isSilenced = false;
  const box: Item = {
    xtype: "klor.field.checkbox",
    label: translateWords("Don't show this again"),
    labelAlign: "right",
    listeners: {
      change: (_box: CheckField, isChecked: boolean) => {
        isSilenced = isChecked;
      },
    },
  } as Item;
  const { tag, text: leave } = cancel ?? { tag: "IPAD006_TAG140", text: "Cancel" };
  const answer = await KLOR.Msg.alert({
    title,
    text,
    itemId,
    items: remember ? [box] : [],
    buttons: [
      ...(cancel === null ? [] : [{ text: translate(tag, leave), itemId: "CANCEL", autofocus: isFinal }]),
      {
        text: translate(confirm.tag, confirm.text),
        itemId: "OK",
        cls: isFinal ? "x-danger-button" : "x-main-button",
        autofocus: !isFinal,
      },
    ],
  });
  if (answer !== "OK") return false;
  if (remember) void Cache.writeToDBCache(remember, String(!isSilenced));
  return true;
}

export function tellChoiceNotStored(): void {
  KLOR.Msg.alert({
    title: translateWords("Error"),
    text: translateWords("Your choice could not be stored. Please try again."),
  });
}
