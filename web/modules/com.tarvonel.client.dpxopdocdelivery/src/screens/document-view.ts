import { Event } from "#lib/api";
import { escapeMarkup, KLOR, withFallback } from "#lib/utils";
import { View, type ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  CapturedSignature,
  DocumentKey,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { translate, translateWords } from "#toolkit/core/texts";
import { holdLandscape, releaseOrientation } from "#toolkit/shared/orientation";
import { addPicture } from "../engine/signature-places.ts";
import { DeliveryEngineImpl, type DocumentLaunch, type SignatureButtons } from "../engine.ts";
import { signatureButton } from "../expressions/signature.ts";
import { DocumentDraft } from "./document-draft.ts";
import { leadToMissing } from "./missing-signatures.ts";
import { confineStyle } from "./template-style.ts";

/** Milliseconds. A document that takes longer may never come. */
const PATIENCE = 15_000;
const NO_SIGNATURES =
  "This document has to be signed, but signatures are switched off on this device. Please contact your system administrator.";

/** "open": the document can be read and signed. "storing": it is finished, and nobody can leave it before it is "stored". */
type Phase = "opening" | "open" | "storing" | "stored" | "left";

/** A filled document on its paper, which the customer reads and signs. */
export abstract class DocumentView extends View {
  protected __root?: HTMLElement;
  engine?: DeliveryEngineImpl;
  #draft?: DocumentDraft;
  #freeStyle?: () => void;
  #phase: Phase = "opening";

  protected override __prepare(settings: ViewSettings): ViewSettings {
    return super.__prepare({ cls: "opdoc-view", ...settings });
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
      disableNavMenu: true, // the customer holds the tablet: a touch at its edge must not discard the signature
    });
    const waiting = setTimeout(() => this.#showWaysOut(), PATIENCE);
    await holdLandscape();
    this.#placeRoot();
    const { KLOR_processId: processId = "", KLOR_recordId: recordId = "" } = this.getOptions() as DocumentLaunch;
    this.#draft = new DocumentDraft({ processId, recordId });
    await this.#purgeSignatures(this.#draft.document);
    if (this.#phase !== "left" && !this.isDestroyed) await this.#fill();
    clearTimeout(waiting);
  }

  /**
   * Called when somebody comes back to the document. If a later document has replaced it and its signatures, it is opened
   * again.
   */
  override restore(): void {
    if (this.#phase === "left" || !this.__root || this.element.contains(this.__root)) return;
    this.#phase = "opening";
    this.#clear();
    this.removeAll(true);
    this.blockApplication();
    void this.ready().finally(() => this.unblockApplication());
  }

  /** Shows the application's own bars: without them, nobody could leave a page that has no bar. */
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
    panel.innerElement.addEventListener("input", () => this.#draft?.keepEntries(this.#page));
    this.__root = root;
    this.#freeStyle = confineStyle(root, "#document_page");
  }

  /** Deletes the signatures of documents that were never finished, even if nobody has closed their screen. */
  async #purgeSignatures(except?: DocumentKey): Promise<void> {
    const purge = request(this.__application, "DPXOPDOCDELIVERY.PURGE_ORPHAN_SIGNATURES", { handler() {}, except });
    await withFallback(purge, () => undefined);
  }

  async #fill(): Promise<void> {
    const engine = DeliveryEngineImpl.create().getInterface();
    this.engine = engine;
    await new Promise<void>((handler) => engine.initAsync({ handler, context: this }));
    const here = <Handler>(handler: Handler) => ({ handler, context: this });
    await engine.run({
      options: this.getOptions(),
      onRendered: here(this.onEngineRendered),
      requestCancel: here(this.requestCancel),
      requestClose: here(this.requestClose),
      requestFailed: here(this.__requestFailed),
      changeStyleSignature: here(this.changeStyleSignature),
      removeSignatureButtons: here(this.removeSignatureButtons),
      createSignatureButtons: here(this.createSignatureButtons),
      addReplaceCapturedSignature: here(this.addReplaceCapturedSignature),
    });
    if (this.#phase === "open") engine.signaturePlaces.showAgain(await this.#draft!.takeUp(engine.text, this.#page));
  }

  get #page(): Element {
    return this.__root!.querySelector("#document_page")!;
  }

  changeStyleSignature(change: string): void {
    this.__allowFinish(change === "remove");
  }

  /** The engine itself leaves out of the finished document what nobody has signed. */
  removeSignatureButtons(): void {}

  createSignatureButtons(...place: Parameters<SignatureButtons["handler"]>): string {
    return signatureButton(...place);
  }

  addReplaceCapturedSignature(signature: CapturedSignature, fileName: string, place: HTMLElement): void {
    addPicture(signature, fileName, place);
  }

  /** Replaces the engine's button with the screen's own bar. Returns false for a draft, which keeps its button. */
  protected abstract __showBar(root: HTMLElement, processName?: string): boolean;

  get #done(): HTMLInputElement | null {
    return this.__root!.querySelector("#klor_finalize");
  }

  /**
   * Enables or disables the Done button, which waits for the mandatory signatures. It can be tapped all the same, and then says
   * what is missing.
   */
  protected __allowFinish(isAllowed: boolean): void {
    if (this.#done) Object.assign(this.#done, { disabled: false, ariaDisabled: String(!isAllowed) });
  }

  /** The title that the document shows for a place to sign. */
  protected __titleOf(place: Element): string {
    return place.textContent;
  }

  /** The application's own bars are hidden, so the document itself says what has opened. */
  override get __titleElement(): HTMLElement | undefined {
    return this.__root;
  }

  onEngineRendered(_objectLabel: string, processName = ""): void {
    const root = this.__root!;
    Object.assign(root, { role: "group", ariaLabel: processName || "Service Report" });
    if (!this.__showBar(root, processName)) this.#showWaysOut();
    const isUnsigned = this.engine!.__signaturesPending.isPending();
    this.__allowFinish(!isUnsigned);
    root.hidden = false;
    if (this.#phase === "opening") this.#phase = "open";
    if (isUnsigned && this.engine!.__allowSignatures !== true) this.#showMissing();
  }

  /** Says why the document can't be finished yet. */
  #showMissing(): void {
    const { __signaturesPending: pending, __allowSignatures: areAllowed } = this.engine!;
    if (!pending.isPending()) return; // an office's own script has disabled the button
    if (areAllowed === true) leadToMissing(pending.places, (place) => this.__titleOf(place));
    else KLOR.Msg.alert({ text: translateWords(NO_SIGNATURES) });
  }

  /** Covers the screen until the document is stored: a second document would count everything twice. */
  protected __finish(): void {
    if (this.#phase !== "open") return;
    if (this.#done?.ariaDisabled === "true") {
      this.#showMissing();
      return;
    }
    this.#phase = "storing";
    this.blockApplication();
    this.engine!.handleFinalizeButtonClick();
  }

  requestClose(): void {
    this.#phase = "stored";
    void this.exit();
  }

  /** Leaves the document as it was, so that it can be finished again. */
  __requestFailed(message: string): void {
    if (this.#phase === "storing") this.#phase = "open";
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

  /** Asks before signatures and entries are lost: the back key is easily pressed by mistake. */
  async exit(): Promise<void> {
    if (this.#phase === "storing" || this.#phase === "left") return;
    const isAgreed = (await this.__askToGiveUp()) ?? true;
    if (isAgreed && !this.isDestroyed) await this.#leave();
  }

  override __askToGiveUp(): PromiseLike<boolean> | undefined {
    // false if a later document has replaced this one and its signatures
    const isHere = this.element.contains(this.__root ?? null);
    if (["stored", "left"].includes(this.#phase) || !isHere) return undefined;
    const isSigned = Boolean(this.engine?.signaturePlaces.signed.size);
    // names the document in the question, since it may be out of sight
    const { KLOR_processName: title } = this.getOptions() as DocumentLaunch;
    if (!isSigned) return this.#draft?.isChanged ? this.#forgetOnceAgreed(confirmCancel(title)) : undefined;
    const ui = "klor-button-square";
    const answer = KLOR.Msg.confirm({
      title: translateWords("Discard Signatures?"),
      text: translateWords("This document is not finished. If you leave it now, it has to be signed again."),
      buttons: [
        { text: translateWords("Stay"), itemId: "STAY", ui, cls: "x-main-button" },
        { text: translateWords("Discard Signatures"), itemId: "DISCARD", ui, cls: "x-danger-button" },
      ],
    });
    return this.#forgetOnceAgreed(answer);
  }

  async #forgetOnceAgreed(answer: PromiseLike<unknown>): Promise<boolean> {
    const isAgreed = (await answer) === "DISCARD";
    if (isAgreed) this.#draft?.forget(); // the caller may close the view without `#leave`
    return isAgreed;
  }

  /** Turns the screen back: the document was shown in landscape. */
  protected __turnBack(): Promise<void> {
    return releaseOrientation();
  }

  async #leave(): Promise<void> {
    if (this.#phase === "left") return;
    this.#phase = "left";
    this.blockApplication();
    this.#draft?.forget();
    await this.#purgeSignatures();
    await this.onExit();
  }

  /** Closes the view, once nothing is left of an unfinished document. */
  async onExit(): Promise<void> {
    await this.__turnBack();
    if (this.isDestroyed) return;
    this.#clear();
    this.unblockApplication();
    this.done();
  }

  /** Removes the document from the page. The view itself may stay for a while. */
  #clear(): void {
    this.#freeStyle?.();
    if (this.__root && this.element.contains(this.__root)) this.__root.replaceChildren();
  }

  /** Keeps messages of syncs away while a customer reads and signs. */
  override onShow(): void {
    this.__application.getSyncImpl()?.triggerEvent(new Event("EDITMODE_IN", this, {}));
  }

  /** Also runs when a sync or another application replaces the document. */
  override onHide(): void {
    this.__application.getSyncImpl()?.triggerEvent(new Event("EDITMODE_OUT", this, {}));
    if (this.#phase !== "left") void this.__turnBack();
  }

  override destroy(): void {
    this.#clear();
    super.destroy();
  }
}
