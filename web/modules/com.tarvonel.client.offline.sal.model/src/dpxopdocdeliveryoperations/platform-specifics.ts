import { BaseObject } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";
import { type Qualification, qualify } from "../impl/qualification.ts";
import { getConsole } from "../utils/colleagues.ts";
import type { Callback } from "./requests.ts";

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.dpxopdoc.platformspecifics": PlatformSpecifics;
  }
}

const NOT_QUALIFIED = "This record does not meet the qualification criteria for this Output Document";

/** The parts of output documents that are different on a device. */
export class PlatformSpecifics extends BaseObject {
  getQualificationInfo(
    recordId: string,
    processId: string,
    callback: (qualification: Qualification) => void,
    context?: unknown,
  ): void {
    const defaultMessage = () => translatePage("DPX004_TAG003", NOT_QUALIFIED);
    qualify({ recordId, processId, defaultMessage }, (qualification) => callback.call(context, qualification));
  }

  /** Shows a message, and calls the handler when the technician has read it. */
  alert(message: string, close?: Callback | null): void {
    getConsole()!
      .getApplicationMessageUIHandler()
      .showMessage({
        type: "INFO",
        title: " ",
        text: escapeMarkup(message),
        buttons: ["OK"],
        backAnswers: true,
        handler: () => close?.handler?.call(close.context),
      });
  }

  /** Does nothing, since the page closes by itself. */
  navigateBack(_returnUrl?: unknown): void {}

  /** There are no settings for documents that are signed later. */
  getSettingsInfo(): Record<string, never> {
    return {};
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations").Class(
  "PlatformSpecifics",
  PlatformSpecifics,
);
