/*
 * Draws what is particular to the document screen on large devices: the places to sign, each with
 * a row for its title, and a bar with the title between Cancel and Done. The engine's requests for
 * a place or a new signature go straight to the functions of signature-place, while finishing,
 * leaving and closing go on in DocumentView. The root must be set before the engine reports that
 * it has rendered.
 */
import { KLOR } from "#lib/utils";
import type { SignatureButtons } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine";
import { barButton, DocumentView, replaceBar } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/screens";
import type { CapturedSignature } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { translate, translateWords } from "#toolkit/core/texts";
import { define } from "#toolkit/toolkit";
import { fillPlace, openToKeys, signaturePlace, titleRow } from "./signature-place.ts";

const SENT = "Your Quillsheet will be sent to the server for processing. Go to Attachments to see it.";

export class OPDocView extends DocumentView {
  override createSignatureButtons(...place: Parameters<SignatureButtons["handler"]>): string {
    const [uniqueName, uniqueId, mandatory, height, width, onTap, title] = place;
    // Only the word true, in any case, makes a signature mandatory. A missing value turns into
    // "undefined" and counts as optional.
    const isOptional = String(mandatory).toLowerCase() !== "true";
    return signaturePlace({ name: uniqueName + uniqueId, title, isOptional, height, width, onTap });
  }

  override addReplaceCapturedSignature(signature: CapturedSignature, fileName: string, place: HTMLElement): void {
    fillPlace(place, signature, fileName);
  }

  override onEngineRendered(objectLabel: string, processName?: string): void {
    openToKeys(this.__root!);
    super.onEngineRendered(objectLabel, processName);
  }

  protected __showBar(root: HTMLElement, processName?: string): boolean {
    const title = Object.assign(document.createElement("label"), { className: "opdoc-title" });
    title.textContent = processName || "Service Report";
    const [cancel, done] = [translateWords("Cancel"), translate("IPAD006_TAG154", "Done") || "Done"];
    return replaceBar(root, "opdoc-header-finalize-div", [
      barButton("klor_finalize_cancel", cancel, () => this.exit(), "opdoc-cancel-button"),
      title,
      barButton("klor_finalize", done, () => this.__finish(), "opdoc-finalize-button-active"),
    ]);
  }

  protected override __titleOf(place: Element): string {
    // With the title row, the words of the tap area stay out of the title. A place without such a
    // row is passed whole.
    return super.__titleOf(titleRow(place) ?? place);
  }

  protected override __allowFinish(isAllowed: boolean): void {
    super.__allowFinish(isAllowed);
    // If the bar has no Done button, the empty object leaves classList undefined and both toggles
    // are skipped.
    const { classList } = this.__root!.querySelector("#klor_finalize") ?? {};
    classList?.toggle("opdoc-finalize-button-inactive", !isAllowed);
    classList?.toggle("opdoc-finalize-button-active", isAllowed);
  }

  override requestClose(): void {
    KLOR.Msg.toast({ text: translateWords(SENT), duration: 5000 });
    super.requestClose();
  }
}

define("com.tarvonel.client.dpxopdocdelivary.ui.largemodern.opdocview.OPDocView", "dpx.opdoc.home", OPDocView);
