/*
 * Reads a template, user details, metadata, record data and display texts, turns them into one
 * page inside a root element, and sends the finished page off. `run` checks whether the document
 * may be opened, awaits `#prepare`, and then calls the function that `#prepare` returned, so
 * reading is kept apart from changing the page. After that the user either finalizes, which is one
 * request with callbacks, or makes a draft, where `onSubmitDocumentComplete`,
 * `onCreatePDFComplete` and `onTargetUpdatesComplete` each fire the next request. These steps
 * share the ids, options and root that `run` stores, so `run` must come first.
 */
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import {
  AbstractDeliveryEngine,
  declareEventBus,
  type EngineEventBus,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { connectRequests, named } from "#modules/com.tarvonel.client.dpxconsole/src/utils/connect-requests";
import { type Ask, type RequestName, request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  Callback,
  CapturedSignature,
  DocumentUser,
  DraftEngine,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translateWords } from "#toolkit/core/texts";
import { Constants } from "../constants.ts";
import { fillContexts } from "./document-contexts.ts";
import { allowsUnsigned, isQualified } from "./document-hooks.ts";
import {
  createButton,
  createNotice,
  createPage,
  createSpinner,
  expandChecklists,
  finishedMarkup,
} from "./document-page.ts";
import { fillPage } from "./fill-page.ts";
import { JSExpressionEngine } from "./js-expression-engine.ts";
import type { NodeProcessor } from "./node-processor.ts";
import { PendingNodeProcessCollection } from "./pending-node-items.ts";
import { PendingSignatures } from "./pending-signatures.ts";
import type { DisplayFormats } from "./record-shaping.ts";
import type { DocumentOptions } from "./run-options.ts";
import { SignaturePlaces } from "./signature-places.ts";
import { aliasesWithoutData, checklistAlias } from "./template-details.ts";

/**
 * The key must match the package and class name that are registered at the end, so rename them
 * together.
 */
declare module "#lib/utils" {
  interface Classes {
    "com.tarvonel.client.dpxopdocdelivery.engine.DeliveryEngineImpl": typeof DeliveryEngineImpl;
  }
}

/** Milliseconds between two checks whether a draft's images have been loaded. */
const PAUSE = 100;
const NO_DRAFTS = "This device can't make drafts. Please contact your system administrator.";
const NOT_OPENED = "This document can't be opened. Please contact your system administrator.";

/**
 * Tells a process without a template apart from other failures: `run` then leaves `reason`
 * undefined instead of giving the general text.
 */
class MissingTemplate extends Error {}

/** How many documents stand in elements that had no id of their own, such as the body of another module's container. */
let withoutId = 0;

const DPXOPDOCDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.dpxopdocdelivery.impl",
  "DPXOPDOCDeliveryEngineEventBus",
);

/** Fills a template with a record, has it signed, and submits the finished document. Each document has its own engine. */
export class DeliveryEngineImpl extends AbstractDeliveryEngine implements DraftEngine {
  readonly __allowSignatures = KLOR.getClient().getApplicationParameter("allow-signatures");
  /**
   * Gets the engine while the fields below are still missing. Its constructor may keep the
   * reference, but calling a method that reads a later private field, such as `getProcessId`,
   * would throw a TypeError.
   */
  readonly __signaturesPending = new PendingSignatures(this);
  readonly signaturePlaces = new SignaturePlaces(this);
  readonly __pendingNodeItems = PendingNodeProcessCollection.create();
  /** The template's first style element, with its expressions filled. */
  __processedStyleNodeValue = "";
  /** The text that people sign, without the present time, which differs each time the document is opened. */
  text = "";

  readonly #eventBus = new DPXOPDOCDeliveryEngineEventBus(this);
  readonly #returnUrl = KLOR.getUrlParameter("KLOR_retURL");
  #options: DocumentOptions = {};
  #processId = "";
  #recordId = "";
  #root?: HTMLElement;
  #displayTags: Record<string, string> = {};
  #objectLabel = "";
  #formats: DisplayFormats = { date: "", time: "" };
  /**
   * Goes back to false only when finalizing fails. After a success it stays true, so the button
   * has no further effect.
   */
  #isFinishing = false;

  override async initAsync({ handler, context }: Callback): Promise<void> {
    await connectRequests(this.#eventBus);
    handler.call(context);
  }

  /** Shows the document, or says why there is none. */
  override async run(options: DocumentOptions = {}): Promise<void> {
    const { options: launch, container, requestClose, requestFailed, requestCancel: closed } = options;
    // Without launch options just these three callbacks are kept, so `onRendered` and
    // `removeSignatureButtons` are not called later. A given `container` still counts, because the
    // root is taken from the argument.
    this.#options = launch ? options : { requestClose, requestFailed, requestCancel: closed };
    // An empty id counts as absent, so the URL is tried next.
    this.#processId = launch?.KLOR_processId || KLOR.getUrlParameter("KLOR_processId") || "";
    this.#recordId = launch?.KLOR_recordId || KLOR.getUrlParameter("KLOR_recordId") || "";
    const root = container?.innerElement ?? document.getElementById(KLOR.getDisplayRootId())!;
    // An existing id is kept. The counter is shared by all engines, so two roots without ids
    // become `klor-document-1` and `klor-document-2`.
    root.id ||= `klor-document-${++withoutId}`; // the names of places to sign end in it
    root.style.width = "100%";
    this.#root = root;

    const spinner = createSpinner();
    root.replaceChildren(spinner); // removes an earlier document that may still be there
    // The spinner doubles as a token for this run: when a later run replaces the root's children,
    // the earlier one finds its own spinner gone and stops.
    const isLeft = () => !root.contains(spinner); // the screen may meanwhile show another document
    const returnUrl = this.#returnUrl;
    // `isLeft` is evaluated after the await, so it also notices a change that happened during the
    // check.
    if (!(await isQualified(this.#recordId, this.#processId, { closed, returnUrl })) || isLeft()) return;
    try {
      const fill = await this.#prepare();
      if (isLeft()) return;
      // Nothing is awaited between the check and this call, so the root can't change hands in
      // between. Being inside the `try`, an error while filling is reported like a failed request.
      fill();
    } catch (error) {
      KLOR.getLoggingService().getLogger("DPXOPDOCDELIVERY-ENGINE-IMPL").error(error);
      const reason = error instanceof MissingTemplate ? undefined : translateWords(NOT_OPENED);
      if (!isLeft()) this.#fire("DPXOPDOCDELIVERY.MISSING_TEMPLATE", { context: this, reason });
      return;
    }
    spinner.remove();
    // Outside the `try`, so an error in the caller's handler rejects `run` and isn't reported as a
    // document that can't be opened.
    const { onRendered } = this.#options;
    onRendered?.handler.call(onRendered.context, this.#objectLabel, launch?.KLOR_processName);
  }

  getEventBus(): EngineEventBus {
    return this.#eventBus;
  }

  getRoot(): HTMLElement {
    return this.#root!;
  }

  /** The root's id, in the form that ends the ids of places to sign and the names of their tap handlers. */
  getRootId(): string {
    // `klor-document-1` becomes `klor_document_1`. Ids that differ only in these two characters,
    // such as `a-b` and `a_b`, would give the same result.
    return this.getRoot().id.replaceAll("-", "_");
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

  /** Reads everything that the document needs, and returns a function that puts it on the page. */
  async #prepare(): Promise<() => void> {
    const jsee = JSExpressionEngine.create(this);
    KLOR.getClient().triggerEvent(new Event("DPXOPDOCDELIVERY.JSEE_CREATED", this, { jsee }));
    jsee.initialize({ contextRoots: ["$D", "$M"] });

    const [processId, recordId, returnUrl] = [this.#processId, this.#recordId, this.#returnUrl];
    // The requests run side by side, and the first one to fail rejects the whole preparation. A
    // missing template is therefore noticed only after all six have succeeded.
    const [template, user, metadata, data, tags, processor] = await Promise.all([
      request(this, "DPXOPDOCDELIVERY.GET_TEMPLATE", { context: this, processId }),
      request(this, "DPXOPDOCDELIVERY.GET_USERINFO", { context: this }),
      request(this, "DPXOPDOCDELIVERY.GET_DOCUMENT_METADATA", { context: this, processId }),
      request(this, "DPXOPDOCDELIVERY.GET_DOCUMENT_DATA", { context: this, returnUrl, processId, recordId }),
      request(this, "DPXOPDOCDELIVERY.GET_DISPLAY_TAGS", { context: this }),
      named<NodeProcessor>("NODE_PROCESSOR"),
    ]);
    if (!template) throw new MissingTemplate(`The process ${processId} has no template`);
    this.#displayTags = tags;
    // Also sets the display formats, so they are in place when `fillContexts` gets the engine.
    this.#knowUser(user, jsee);
    const describes = await fillContexts(this, jsee, metadata, data);
    this.#objectLabel = describes.get(this.#options.options?.KLOR_record?.attributes.type ?? "")?.label ?? "";

    return () => {
      const markup = expandChecklists(template.Template, checklistAlias(metadata));
      const page = createPage(markup);
      this.getRoot().append(this.#createButton(), page);
      fillPage(this.getRoot(), processor, { engine: this, jsee, pendingNodeItems: this.__pendingNodeItems });
      // The set drops aliases found by both checks: `A, B` and `B, C` give one notice for `A, B,
      // C`.
      const missing = [...new Set([...(data.UncheckableLists ?? []), ...aliasesWithoutData(markup, jsee)])];
      if (missing.length > 0) page.prepend(createNotice(officeMistake("part", missing.join(", "))));
      if (this.__allowSignatures === true) this.__signaturesPending.forgetUnplaced();
      // `textContent` leaves out attributes, so the values and placeholders of fields are added
      // separately. A missing attribute is null, which `join` turns into nothing.
      const fields = [...page.querySelectorAll("input, textarea")];
      const filled = fields.flatMap((field) => [field.getAttribute("value"), field.getAttribute("placeholder")]);
      this.text = [page.textContent, ...filled].join("").replaceAll(user.Now, "");
      // Comes last, so an error in an earlier step leaves the page as `createPage` made it.
      page.hidden = false;
    };
  }

  #knowUser(user: DocumentUser, jsee: JSExpressionEngine): void {
    const { TODAY, TOMORROW, YESTERDAY, NOW, USERNAME, ADDRESS, LOCALE } = Constants;
    // Each constant serves both as the property name in expressions and as the key in `user`, so
    // its value must be a field of `DocumentUser`.
    for (const name of [TODAY, TOMORROW, YESTERDAY, NOW, USERNAME, ADDRESS, LOCALE] as const) {
      jsee.setProperty(name, user[name]);
    }
    this.#formats = { date: user.DateFormat, time: user.TimeFormat };
  }

  #createButton(): HTMLElement {
    const text = this.__getTagValue("DPX004_TAG006");
    // Only the boolean true gives the draft button; the text "true" would give the finalize
    // button. An empty display text falls back to the default label.
    return KLOR.getClient().getApplicationParameter("allow-draft") === true
      ? createButton(Constants.DRAFT_DIV, "klor_draft", text || Constants.DRAFT, () => this.#submitDraft())
      : createButton(Constants.FINALIZE_DIV, "klor_finalize", text || Constants.FINALIZE, () =>
          this.handleFinalizeButtonClick(),
        );
  }

  __onCaptureSignature(signature: CapturedSignature): void {
    this.signaturePlaces.show(signature);
  }

  /** Submits the document. A second tap does nothing: it would create a second document. */
  handleFinalizeButtonClick(): void {
    if (this.#isFinishing) return;
    const { options: launch = {}, requestClose = { handler() {} }, requestFailed } = this.#options;
    const removeButtons = this.#options.removeSignatureButtons;
    removeButtons?.handler.call(removeButtons.context);
    const htmlContent = this.#finishedMarkup();
    // Set after the markup has been made, so an error there leaves the button usable. The markup
    // in turn is made after `removeSignatureButtons` has run, so it lacks whatever that callback
    // took off the page.
    this.#isFinishing = true;
    this.#fire("DPXOPDOCDELIVERY.FINALIZE", {
      processId: this.#processId,
      recordId: this.#recordId,
      htmlContent,
      sourceRecord: launch.KLOR_record,
      requestClose,
      requestFailed: {
        handler: (message) => {
          // Reset before the caller is told, so another attempt is possible even if its handler
          // throws.
          this.#isFinishing = false;
          requestFailed?.handler.call(requestFailed.context, message);
        },
      },
    });
  }

  async #submitDraft(): Promise<void> {
    const isAllowed = !this.__signaturesPending.isPending() || allowsUnsigned((tag) => this.__getTagValue(tag));
    if (!isAllowed) return;
    // The markup must wait for this loop. Items that settle after 250 ms are noticed at the fourth
    // check, at about 300 ms. The loop has no time limit, so every pending item has to be settled
    // at some point.
    while (this.__pendingNodeItems.isPending()) await new Promise((resolve) => setTimeout(resolve, PAUSE));
    try {
      await request(this, "DPXOPDOCDELIVERY.SUBMIT_DOCUMENT", { context: this, document: this.#finishedMarkup() });
    } catch {
      // Errors from making the markup end here too, and give the same message as a refused
      // request.
      const { requestFailed } = this.#options;
      requestFailed?.handler.call(requestFailed.context, translateWords(NO_DRAFTS));
    }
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
    // Searches inside this engine's root, so another document on the screen with the same page id
    // isn't picked up. The page must already have been added by `run`.
    return finishedMarkup(this.getRoot().querySelector(`#${Constants.DOCUMENT_PAGE}`)!, this.__processedStyleNodeValue);
  }

  /** For requests that contain the callback for their answer. */
  #fire<Name extends RequestName>(name: Name, ask: Ask<Name>): void {
    this.#eventBus.triggerEvent(new Event(name, this, { request: ask }));
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
