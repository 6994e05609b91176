/*
 * Asks the technician which of the record's output documents to create. The available actions are
 * filtered by purpose, each one left becomes a button, and the console's message handler shows
 * them. The promise resolves when a button is chosen.
 */
import { escapeMarkup, packageField } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";
import { getConsole } from "../utils/colleagues.ts";
import type { TappedStep } from "./tapped-step.ts";

declare module "#lib/utils" {
  interface PackageFields {
    Purpose__c: string;
  }
}

/** Returns the server's id of the chosen document's process, or nothing if the technician cancels. */
export function chooseDocument(step: TappedStep): Promise<string | undefined> {
  const root = step.getRoot();
  /** Our engine has no texts of its own, and returns the tag. */
  const textOf = (tag: string, english: string) => {
    const text = root.getDeliveryEngine?.().translate(tag);
    return text && text !== tag ? text : translateWords(english);
  };
  const documents = (root.availableActions ?? []).filter(
    (each) => packageField(each, "Purpose__c") === "OUTPUT DOCUMENT",
  );
  // The button's id is the position in `documents`, by which the handler finds the document again,
  // so the two lists must keep the same order.
  const buttons = documents.map((each, index) => ({
    itemId: String(index),
    text: escapeMarkup(packageField(each, "Name__c") ?? ""),
    cls: "x-choice",
  }));
  return new Promise((resolve) =>
    getConsole()!
      .getApplicationMessageUIHandler()
      .showMessage({
        type: "QUESTION",
        title: textOf("CONF016_TAG113", "Choose a document"),
        text: documents.length === 0 ? textOf("CONF016_TAG115", "The office has no documents for this.") : "",
        buttons: [...buttons, { itemId: "", text: textOf("CONF016_TAG032", "Cancel") }],
        // Cancel has an empty id, which becomes index -1 and finds no document. The first document
        // is still found, because "0" is a non-empty string and so isn't replaced.
        handler: (buttonId) => resolve(packageField(documents[Number(buttonId || -1)], "ProcessID__c")),
        backAnswers: true,
      }),
  );
}
