/*
 * Fits the document screen to phones by overriding three steps of DocumentView: the style classes,
 * a bar with Done before Cancel, and the orientation that is held on turning back. The bar's
 * buttons lead back into the base class, through finishing or exit.
 */
import type { ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { barButton, DocumentView, replaceBar } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import { translate, translateWords } from "#toolkit/core/texts";
import { holdPortrait } from "#toolkit/shared/orientation";
import { define } from "#toolkit/toolkit";

/** The document's screen on phones. The engine's own button marks a place to sign, and the signature appears above it. */
export class OPDocView extends DocumentView {
  protected override __prepare(settings: ViewSettings): ViewSettings {
    // The classes come after the caller's settings and replace any given there, because the style
    // sheet depends on them.
    return super.__prepare({ ...settings, cls: "opdoc-view dpx-document" });
  }

  protected __showBar(root: HTMLElement): boolean {
    return replaceBar(root, "dpx-document-bar", [
      barButton("klor_finalize", translate("IPAD006_TAG154", "Done") || "Done", () => this.__finish()),
      barButton("klor_finalize_cancel", translateWords("Cancel"), () => this.exit()),
    ]);
  }

  protected override __turnBack(): Promise<void> {
    return holdPortrait();
  }
}

define("com.tarvonel.client.dpxopdocdelivary.ui.phone.opdocview.OPDocView", "dpx.opdoc.home", OPDocView);
