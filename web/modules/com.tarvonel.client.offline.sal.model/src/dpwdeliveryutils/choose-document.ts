import { escapeMarkup, packageField } from "#lib/utils";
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
  const translate = (tag: string) => root.getDeliveryEngine?.().translate(tag) ?? tag;
  const documents = (root.availableActions ?? []).filter(
    (each) => packageField(each, "Purpose__c") === "OUTPUT DOCUMENT",
  );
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
        title: translate("CONF016_TAG113"),
        text: documents.length === 0 ? translate("CONF016_TAG115") : "",
        buttons: [...buttons, { itemId: "", text: translate("CONF016_TAG032") }],
        handler: (buttonId) => resolve(packageField(documents[Number(buttonId || -1)], "ProcessID__c")),
        backAnswers: true,
      }),
  );
}
