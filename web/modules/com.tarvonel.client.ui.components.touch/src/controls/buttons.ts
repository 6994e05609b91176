/*
 * Defines four buttons for touch screens and registers each with a full class name and a short
 * alias. The entries merged into Classes tie the same aliases to their types, so an alias must be
 * changed in both places. Behaviour is added to the back button alone, which turns a tap into an
 * application event.
 */
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { KLORButton } from "#toolkit/shared/controls/buttons";
import { type Defaults, define } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.backbutton": typeof KLORBackButton;
    "klor.confirmbutton": typeof KLORConfirmButton;
    "klor.declinebutton": typeof KLORDeclineButton;
    "klor.actionbutton": typeof KLORActionButton;
  }
}

/** Goes back, unless its screen handles the tap. */
export class KLORBackButton extends KLORButton {
  override initialize(): void {
    super.initialize();
    // A handler that is set suppresses the way back by its mere presence. This listener doesn't
    // call it.
    this.on("tap", () => this.getHandler() || goBack(), undefined, { own: true });
  }
}

function goBack(): void {
  const application = KLOR.getCurrentApplication();
  // Without a current application, nothing is created or sent.
  application?.triggerEvent(new Event("APPLICATION.BACK", application, {}));
}

/** Saves, or finishes. */
export class KLORConfirmButton extends KLORButton {
  /**
   * A static field replaces the inherited one, so the parent's options are copied in first.
   */
  static override readonly options: Defaults<KLORConfirmButton> = { ...KLORButton.options, cls: "x-main-button" };
}

/** Leaves without a change. */
export class KLORDeclineButton extends KLORButton {}

/** Opens further actions. */
export class KLORActionButton extends KLORButton {}

const impl = "com.tarvonel.client.ui.components.touch.controls.impl";
define(`${impl}.KLORBackButton`, "klor.backbutton", KLORBackButton);
define(`${impl}.KLORConfirmButton`, "klor.confirmbutton", KLORConfirmButton);
define(`${impl}.KLORDeclineButton`, "klor.declinebutton", KLORDeclineButton);
define(`${impl}.KLORActionButton`, "klor.actionbutton", KLORActionButton);
