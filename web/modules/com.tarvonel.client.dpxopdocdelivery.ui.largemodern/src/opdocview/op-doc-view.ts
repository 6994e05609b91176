import { escapeMarkup, KLOR, withFallback } from "#lib/utils";
import { View, type ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { CapturedSignature } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { define } from "#toolkit/toolkit";
import { holdLandscape, releaseOrientation } from "#toolkit/touch/orientation";
import { allowFinish, showHeader } from "./header.ts";
import { fillPlace, removeTapAreas, signaturePlace } from "./signature-place.ts";
import { confineStyle } from "./template-style.ts";

const SENT = "Your Quillsheet will be sent to the server for processing. Go to Attachments to see it.";

/** A document that takes longer may never come. */
const PATIENCE = 15_000;

/** A filled document on its paper, which the customer reads and signs. */
export class OPDocView extends View {
  #root?: HTMLElement;
  #engine?: DeliveryEngineImpl;
  #freeStyle?: () => void;
  #restoreTapAreas?: () => void;
  /** From Done until the document is stored, or could not be. */
  #isFinishing = false;
  #isLeaving = false;

  protected override prepare(settings: ViewSettings): ViewSettings {
    return super.prepare({ cls: "opdoc-view", ...settings });
  }

  /** The view stays covered until the document is on its paper. */
  override async ready(): Promise<void> {
    const title = translate("IPAD006_TAG197", "Quillsheet Documents");
    this.setViewInfo({
      windowTitle: title,
      backText: title,
      subTitle: "",
      hideContextMenu: false,
      hideMenuBar: true,
      disableNavMenu: true, // the customer holds the tablet: a touch at its edge must not throw the signature away
    });
    const waiting = setTimeout(() => this.#showWaysOut(), PATIENCE);
    await holdLandscape();
    this.#placeRoot();
    await this.#purgeSignatures();
    if (!this.#isLeaving && !this.isDestroyed) await this.#fill();
    clearTimeout(waiting);
  }

  /** Somebody comes back to it. Where a later document has taken its place, and its signatures, it begins anew. */
  override restore(): void {
    if (this.#isLeaving || !this.#root || this.element.contains(this.#root)) return;
    this.#clear();
    this.removeAll(true);
    this.blockApplication();
    void this.ready().finally(() => this.unblockApplication());
  }

  /** For a page without a bar of its own. */
  #showWaysOut(): void {
    if (!this.isDestroyed) this.setViewInfo({ hideMenuBar: false, disableNavMenu: false });
  }

  /** The page has one place for documents, which may still hold an earlier one. */
  #placeRoot(): void {
    const id = KLOR.getDisplayRootId();
    const root = document.getElementById(id) ?? Object.assign(document.createElement("div"), { id });
    root.replaceChildren();
    root.hidden = true;
    const panel = this.add({ xtype: "klor.verticalpanel", itemId: "docPanel", id: "quillsheet-panel", width: "100%" });
    panel.innerElement.append(root);
    this.#root = root;
    this.#freeStyle = confineStyle(root, "#document_page");
  }

  /** What was signed and never finished goes, also what a screen has left that nobody closed. */
  async #purgeSignatures(): Promise<void> {
    const purge = request(this.application, "DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES", { handler() {} });
    await withFallback(purge, () => undefined);
  }

  async #fill(): Promise<void> {
    const engine = KLOR.create("com.tarvonel.client.dpxopdocdelivery.engine.DeliveryEngineImpl").getInterface();
    this.#engine = engine;
    await new Promise<void>((handler) => engine.initAsync({ handler, context: this }));
    const here = <Handler>(handler: Handler) => ({ handler, context: this });
    await engine.run({
      options: this.getOptions(),
      onRendered: here(this.onEngineRendered),
      requestCancel: here(this.requestCancel),
      requestClose: here(this.requestClose),
      requestFailed: here(this.requestFailed),
      changeStyleSignature: here(this.changeStyleSignature),
      removeSignatureButtons: here(this.removeSignatureButtons),
      createSignatureButtons: here(this.createSignatureButtons),
      addReplaceCapturedSignature: here(this.addReplaceCapturedSignature),
    });
  }

  onEngineRendered(_objectLabel: string, processName?: string): void {
    const root = this.#root!;
    const bar = { title: processName, cancel: () => this.exit(), finish: () => this.#finish() };
    if (!showHeader(root, bar)) this.#showWaysOut();
    allowFinish(root, "klor_finalize", !this.#engine!.__signaturesPending.isPending());
    root.hidden = false;
  }

  changeStyleSignature(change: string, id: string): void {
    if (change === "add" || change === "remove") allowFinish(this.#root!, id, change === "remove");
  }

  createSignatureButtons(
    uniqueName: string,
    uniqueId: string,
    mandatory: unknown,
    height: unknown,
    width: unknown,
    onTap: string,
    title: string,
  ): string {
    const isOptional = String(mandatory).toLowerCase() !== "true";
    return signaturePlace({ name: uniqueName + uniqueId, title, isOptional, height, width, onTap });
  }

  addReplaceCapturedSignature(signature: CapturedSignature, fileName: string, place: Element): void {
    fillPlace(place, signature, fileName);
  }

  removeSignatureButtons(): void {
    this.#restoreTapAreas = removeTapAreas(this.#root!.querySelector("#document_page")!);
  }

  /** Nothing can be tapped until the document is stored: a second one would count everything twice. */
  #finish(): void {
    if (this.#isFinishing || this.#isLeaving) return;
    this.#isFinishing = true;
    this.blockApplication();
    this.#engine!.handleFinalizeButtonClick();
  }

  requestClose(): void {
    KLOR.Msg.toast({ text: SENT, duration: 5000 });
    void this.#leave();
  }

  /** The document stays as it was, to be finished once more. */
  requestFailed(message: string): void {
    this.#restoreTapAreas?.();
    this.#isFinishing = false;
    this.unblockApplication();
    KLOR.Msg.alert({ title: translate("DPXDELIVERY.TAG0045", "Error"), text: escapeMarkup(message) });
  }

  requestCancel(): void {
    this.exit();
  }

  override handleHardwareBack(): boolean {
    this.exit();
    return true;
  }

  exit(): void {
    if (!this.#isFinishing) void this.#leave();
  }

  async #leave(): Promise<void> {
    if (this.#isLeaving) return;
    this.#isLeaving = true;
    this.blockApplication();
    await this.#purgeSignatures();
    await releaseOrientation();
    if (this.isDestroyed) return;
    this.#clear();
    this.unblockApplication();
    this.done();
  }

  /** The view outlives its document for a while. */
  #clear(): void {
    this.#freeStyle?.();
    if (this.#root && this.element.contains(this.#root)) this.#root.replaceChildren();
  }

  /** Also when a sync or another application takes the place of the document. */
  override onHide(): void {
    if (!this.#isLeaving) void releaseOrientation();
  }

  override destroy(): void {
    this.#clear();
    super.destroy();
  }
}

define("com.tarvonel.client.dpxopdocdelivary.ui.largemodern.opdocview.OPDocView", "dpx.opdoc.home", OPDocView);
