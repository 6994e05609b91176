import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { AbstractDeliveryEngine, EngineEventBus } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { connectRequests, named } from "#modules/com.tarvonel.client.dpxconsole/src/utils/request-road";
import { type Ask, type RequestName, request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  Callback,
  CapturedSignature,
  DocumentUser,
  DraftEngine,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { Constants } from "../constants.ts";
import { fillContexts } from "./document-contexts.ts";
import { allowsUnsigned, documentHooks, type Qualification } from "./document-hooks.ts";
import {
  createButton,
  createPage,
  createSignature,
  createSpinner,
  expandChecklists,
  finishedMarkup,
  styleIn,
} from "./document-page.ts";
import { fillPage } from "./fill-page.ts";
import { JSExpressionEngine } from "./js-expression-engine.ts";
import type { NodeProcessor } from "./node-processor.ts";
import { PendingNodeProcessCollection } from "./pending-node-items.ts";
import { PendingSignatures } from "./pending-signatures.ts";
import type { DisplayFormats } from "./record-shaping.ts";
import type { DocumentOptions } from "./run-options.ts";
import { checklistAlias } from "./template-details.ts";

declare module "#lib/utils" {
  interface Classes {
    "com.tarvonel.client.dpxopdocdelivery.engine.DeliveryEngineImpl": typeof DeliveryEngineImpl;
  }
}

/** Milliseconds after which a draft looks again whether its images have come. */
const PAUSE = 100;
/** Milliseconds in which the pad for a signature comes up. Until then a second tap would bring a second pad. */
const DOUBLE_TAP = 1000;

/** Fills a template with a record, has it signed, and hands in what comes of it. Made for one document. */
export class DeliveryEngineImpl extends AbstractDeliveryEngine implements DraftEngine {
  readonly __allowSignatures = KLOR.getClient().getApplicationParameter("allow-signatures");
  readonly __signaturesPending = new PendingSignatures(this);
  readonly __pendingNodeItems = new PendingNodeProcessCollection();
  /** The template's first style element, as it is written and as it is filled. */
  styleNodeValue = "";
  __processedStyleNodeValue = "";

  readonly #eventBus = new EngineEventBus("DPXOPDOCDeliveryEngineEventBus");
  readonly #returnUrl = KLOR.getUrlParameter("KLOR_retURL");
  #options: DocumentOptions = {};
  #processId = "";
  #recordId = "";
  #root?: HTMLElement;
  #displayTags: Record<string, string> = {};
  #formats: DisplayFormats = { date: "", time: "" };
  #isFinishing = false;
  #lastTap = 0;

  override async initAsync({ handler, context }: Callback): Promise<void> {
    await connectRequests(this.#eventBus);
    handler.call(context);
  }

  /** Shows the document, or says why there is none. */
  override async run(options: DocumentOptions = {}): Promise<void> {
    const { options: launch, container, requestClose, requestFailed, requestCancel } = options;
    this.#options = launch ? options : { requestClose, requestFailed, requestCancel };
    this.#processId = launch?.KLOR_processId || KLOR.getUrlParameter("KLOR_processId") || "";
    this.#recordId = launch?.KLOR_recordId || KLOR.getUrlParameter("KLOR_recordId") || "";
    this.#root = container?.innerElement ?? document.getElementById(KLOR.getDisplayRootId())!;

    this.#root.style.width = "100%";
    try {
      if (await this.#isQualified()) await this.#showDocument();
    } catch (error) {
      KLOR.getLoggingService().getLogger("DPXOPDOCDELIVERY-ENGINE-IMPL").error(error);
      this.#reportMissingTemplate();
    }
  }

  getEventBus(): EngineEventBus {
    return this.#eventBus;
  }

  getRoot(): HTMLElement {
    return this.#root!;
  }

  /** As ids and names of functions end with it. */
  getRootId(): string {
    const { id } = this.getRoot();
    if (!id) throw new Error("The element that holds the document has no id");
    return id.replaceAll("-", "_");
  }

  getProcessId(): string {
    return this.#processId;
  }

  getRecordId(): string {
    return this.#recordId;
  }

  getOptions(): DocumentOptions {
    return this.#options;
  }

  getDisplayFormats(): DisplayFormats {
    return this.#formats;
  }

  __getTagValue(tag: string): string | undefined {
    return this.#displayTags[tag];
  }

  /** Says why, if the record must not have this document. */
  async #isQualified(): Promise<boolean> {
    const hooks = documentHooks();
    const { isQualified, errorMessage = "" } = await new Promise<Qualification>((resolve) =>
      hooks.getQualificationInfo(this.#recordId, this.#processId, resolve),
    );
    if (isQualified) return true;
    hooks.alert(errorMessage, this.#options.requestCancel ?? { handler() {} });
    hooks.navigateBack(this.#returnUrl);
    return false;
  }

  async #showDocument(): Promise<void> {
    const root = this.getRoot();
    const spinner = createSpinner();
    root.replaceChildren(spinner); // an earlier document may have been left there
    const jsee = new JSExpressionEngine(this);
    KLOR.getClient().triggerEvent(new Event("DPXOPDOCDELIVERY.JSEE_CREATED", this, { jsee }));
    jsee.initialize({ contextRoots: ["$D", "$M"] });

    const [processId, recordId, returnUrl] = [this.#processId, this.#recordId, this.#returnUrl];
    const [template, user, metadata, data, tags, processor] = await Promise.all([
      request(this, "DPXOPDOCDELIVERY.GET_TEMPLATE", { context: this, processId }),
      request(this, "DPXOPDOCDELIVERY.GET_USERINFO", { context: this }),
      request(this, "DPXOPDOCDELIVERY.GET_DOCUMENT_METADATA", { context: this, processId }),
      request(this, "DPXOPDOCDELIVERY.GET_DOCUMENT_DATA", { context: this, returnUrl, processId, recordId }),
      request(this, "DPXOPDOCDELIVERY.GET_DISPLAY_TAGS", { context: this }),
      named<NodeProcessor>("NODE_PROCESSOR"),
    ]);
    if (!template) return this.#reportMissingTemplate();
    this.#displayTags = tags;
    this.#knowUser(user, jsee);
    const describes = await fillContexts(this, jsee, metadata, data);
    if (!root.contains(spinner)) return; // the screen was left, and may show another document by now

    const markup = expandChecklists(template.Template, checklistAlias(metadata));
    this.styleNodeValue = styleIn(markup);
    const page = createPage(markup);
    root.append(this.#createButton(), page);
    fillPage(root, processor, { engine: this, jsee, pendingNodeItems: this.__pendingNodeItems });
    page.hidden = false;
    spinner.remove();
    const { onRendered, options: launch } = this.#options;
    const label = describes.get(launch?.KLOR_record?.attributes.type ?? "")?.label ?? "";
    onRendered?.handler.call(onRendered.context, label, launch?.KLOR_processName);
  }

  #reportMissingTemplate(): void {
    this.#fire("DPXOPDOCDELIVERY.MISSING_TEMPLATE", { context: this });
  }

  #knowUser(user: DocumentUser, jsee: JSExpressionEngine): void {
    const { TODAY, TOMORROW, YESTERDAY, NOW, USERNAME, ADDRESS, LOCALE } = Constants;
    for (const name of [TODAY, TOMORROW, YESTERDAY, NOW, USERNAME, ADDRESS, LOCALE] as const) {
      jsee.setProperty(name, user[name]);
    }
    this.#formats = { date: user.DateFormat, time: user.TimeFormat };
    DatetimeUtil.setAmPmText(user.amText, user.pmText);
  }

  #createButton(): HTMLElement {
    const text = this.__getTagValue("DPX004_TAG006");
    return KLOR.getClient().getApplicationParameter("allow-draft") === true
      ? createButton(Constants.DRAFT_DIV, "klor_draft", text || Constants.DRAFT, () => this.#submitDraft())
      : createButton(Constants.FINALIZE_DIV, "klor_finalize", text || Constants.FINALIZE, () =>
          this.handleFinalizeButtonClick(),
        );
  }

  /** Lets somebody sign where the page was tapped. */
  captureSignature(tapped: Element): void {
    const place = tapped.closest("[signature-name]");
    const isDoubleTap = Date.now() - this.#lastTap < DOUBLE_TAP;
    if (!place || isDoubleTap) return;
    this.#lastTap = Date.now();
    const attribute = (name: string) => place.getAttribute(name) ?? "";
    this.#fire("DPXOPDOCDELIVERY.CAPTURE_SIGNATURE", {
      handler: (signature) => this.__onCaptureSignature(signature),
      processId: this.#processId,
      recordId: this.#recordId,
      uniqueName: attribute("signature-name"),
      imgHeight: attribute("imgHeight"),
      imgWidth: attribute("imgWidth"),
    });
  }

  /** Shows what was signed. Without a picture nothing is signed there any more. */
  __onCaptureSignature(signature: CapturedSignature): void {
    this.#lastTap = 0;
    const { uniqueName, path = "" } = signature;
    const place = this.getRoot().querySelector<HTMLElement>(`#${CSS.escape(uniqueName)}`);
    if (!place) return; // the document has been left
    for (const image of place.querySelectorAll("img")) image.remove();
    const fileName = path.slice(path.lastIndexOf("/") + 1);
    const show = this.#options.addReplaceCapturedSignature;
    if (show) show.handler.call(show.context, signature, fileName, place);
    else if (path) place.prepend(createSignature(signature, fileName));
    if (path) this.__signaturesPending.removeItem(uniqueName);
    else this.__signaturesPending.restoreItem(uniqueName);
  }

  /** Hands the document in, once: a second tap would make a second one. */
  handleFinalizeButtonClick(): void {
    if (this.#isFinishing) return;
    const { options: launch = {}, requestClose = { handler() {} }, requestFailed } = this.#options;
    const htmlContent = this.#finishedMarkup();
    this.#isFinishing = true;
    this.#fire("DPXOPDOCDELIVERY.FINALIZE", {
      processId: this.#processId,
      recordId: this.#recordId,
      htmlContent,
      sourceRecord: launch.KLOR_record!,
      requestClose,
      requestFailed: {
        handler: (message) => {
          this.#isFinishing = false;
          requestFailed?.handler.call(requestFailed.context, message);
        },
      },
    });
  }

  async #submitDraft(): Promise<void> {
    const isAllowed = !this.__signaturesPending.isPending() || allowsUnsigned((tag) => this.__getTagValue(tag));
    if (!isAllowed) return;
    while (this.__pendingNodeItems.isPending()) await new Promise((resolve) => setTimeout(resolve, PAUSE));
    this.#fire("DPXOPDOCDELIVERY.SUBMIT_DOCUMENT", { context: this, document: this.#finishedMarkup() });
  }

  onSubmitDocumentComplete({ DocumentId: documentId }: { DocumentId: string }): void {
    const [returnUrl, recordId, processId] = [this.#returnUrl, this.#recordId, this.#processId];
    this.#fire("DPXOPDOCDELIVERY.CREATE_PDF", { context: this, returnUrl, documentId, recordId, processId });
  }

  onCreatePDFComplete(pdf: object): void {
    const [recordId, processId] = [this.#recordId, this.#processId];
    this.#fire("DPXOPDOCDELIVERY.TARGET_UPDATES", { context: this, processId, recordId, pdf });
  }

  onTargetUpdatesComplete({ PDFAttachmentId: attachmentId }: { PDFAttachmentId: string }): void {
    this.#fire("DPXOPDOCDELIVERY.VIEW_DOCUMENT", { context: this, attachmentId, recordId: this.#recordId });
  }

  #finishedMarkup(): string {
    const removeButtons = this.#options.removeSignatureButtons;
    removeButtons?.handler.call(removeButtons.context);
    return finishedMarkup(this.getRoot().querySelector(`#${Constants.DOCUMENT_PAGE}`)!, this.__processedStyleNodeValue);
  }

  /** For requests that answer by calling somebody whom they name. */
  #fire<Name extends RequestName>(name: Name, ask: Ask<Name>): void {
    this.#eventBus.triggerEvent(new Event(name, this, { request: ask }));
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
