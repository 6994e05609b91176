/*
 * Builds messages about field errors from translated page texts, escapes strings for grids and
 * fades page elements. All of it is static and registered with KLOR under a package name, and both
 * fades share one helper at the end.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translatePage } from "#toolkit/core/texts";

/** Milliseconds. */
const FADING = 250;

/** Texts and effects for the pages of other modules. */
export class DPXUtils extends BaseObject {
  static fadeIn(elementId: string): void {
    fade(elementId, 1);
  }

  /** Calls back once the element is invisible. */
  static fadeOut(elementId: string, callback?: () => void): void {
    void fade(elementId, 0).then(() => callback?.());
  }

  static requiredFieldErrMessage(fieldLabel: string): string {
    return `${translatePage("TAG076")} ${fieldLabel}`;
  }

  static invalidFieldErrMessage(fieldLabel: string): string {
    return `${translatePage("TAG077")} ${fieldLabel}`;
  }

  static exceedsLengthFieldMessage(fieldLabel: string): string {
    return `${translatePage("TAG0046", "Exceeds maximum length: ")} ${fieldLabel}`;
  }

  /** Escapes a text for a cell of a grid. */
  static prepareDataForDisplay(data: unknown, type: string): unknown {
    // Other types of data or column pass unchanged. As a "string", 3 < 4 comes back as 3 &lt; 4.
    if (typeof data !== "string" || !["textarea", "string"].includes(type)) return data;
    return data.replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll('"', "&quot;");
  }

  static prepareDataForEdit(data: unknown): unknown {
    return data;
  }
}

async function fade(elementId: string, opacity: 0 | 1): Promise<void> {
  const element = document.getElementById(elementId);
  // Fading in runs from 0 to 1, and the forwards fill holds the end value. Without such an element
  // nothing is awaited, so the callback of fadeOut still runs.
  await element?.animate({ opacity: [1 - opacity, opacity] }, { duration: FADING, fill: "forwards" }).finished;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.utils").Class("DPXUtils", DPXUtils);
