import { confirmCancel } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit/discard-question";
import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { KLORPicker } from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { define, type Model, type PickerOptions, type TextAreaField } from "#toolkit/toolkit";
import { reportTransientState } from "#toolkit/touch/transient-state";
import { translate } from "../translate.ts";

declare module "#lib/utils" {
  interface Classes {
    "troubleshoot.newchatterpost": typeof NewChatterPostDialog;
  }
}

export interface PostDialogOptions extends PickerOptions {
  /** The product that it is about. */
  recordId: string;
  centerTitle?: string;
  /** The post that is answered. */
  currentFeedItemRecord?: Model;
  /** What the text begins with. */
  content?: string;
  /** Whether a text that was written earlier needn't be offered again. */
  isPosted?(content: string): boolean;
  leftItemHandler?(): void;
  rightItemHandler?(): void;
}

/** What the technician has written. */
export interface WrittenPost {
  /** The post that it answers. */
  record?: Model;
  content: string;
}

/** Holds a text about a record, or the answer to a post, until the server has it. */
export function draftOf(recordId: string, post?: Model): Draft<{ content: string }> {
  return new Draft(() => `POST.${recordId}.${post?.get("id") ?? "new"}`);
}

/** Takes a new post or an answer. Whoever has opened it closes it. */
export class NewChatterPostDialog extends KLORPicker<PostDialogOptions> {
  readonly #draft = draftOf(this.settings.recordId, this.settings.currentFeedItemRecord);

  protected override prepare(settings: PostDialogOptions): PostDialogOptions {
    const { centerTitle, content } = settings;
    const text = {
      xtype: "klor.field.textarea",
      itemId: "newCommentContent",
      flex: 1,
      ariaLabel: centerTitle,
      value: content ?? "",
      clearIcon: false,
      enableBarcode: false,
    };
    return super.prepare({ cls: "x-picker troubleshoot-post", ...settings, items: [text] });
  }

  protected override initialize(): void {
    const { centerTitle = "", leftItemHandler = () => undefined, rightItemHandler = () => undefined } = this.settings;
    this.setToolbar({
      xtype: "klor.headerbar",
      docked: "top",
      leftItem: { xtype: "klor.button", text: translate("Cancel"), handler: leftItemHandler },
      centerItem: centerTitle,
      rightItem: { xtype: "klor.button", text: translate("Done"), cls: "x-main-button", handler: rightItemHandler },
    });
    super.initialize();
    reportTransientState(this, () => this.cancel());
    this.on("show", () => this.#text.focusElement.focus(), undefined, { own: true });
    void this.#takeUpDraft();
  }

  async #takeUpDraft(): Promise<void> {
    const write = () =>
      this.#draft.write(() => (this.isDestroyed ? undefined : { content: this.getFormValues().content }));
    this.element.addEventListener("input", write, { signal: this.lifetime });
    if (this.settings.content) return write(); // it was given back
    const draft = await this.#draft.read();
    if (!draft || this.settings.isPosted?.(draft.content)) return;
    if (!this.isDestroyed && !this.getFormValues().content) this.#text.setValue(draft.content);
  }

  /** The text is on its way, or isn't wanted any more. */
  finish(): void {
    this.#draft.forget();
    this.destroy();
  }

  /** The back key and Escape are easily hit: a text doesn't go without a question. */
  override async cancel(): Promise<void> {
    const isWritten = this.getFormValues().content.trim() !== "";
    if (!isWritten || (await confirmCancel()) === "DISCARD") this.settings.leftItemHandler?.();
  }

  getFormValues(): WrittenPost {
    return { record: this.settings.currentFeedItemRecord, content: String(this.#text.getValue() ?? "") };
  }

  get #text(): TextAreaField {
    return this.down<TextAreaField>("#newCommentContent")!;
  }
}

define(
  "com.tarvonel.client.troubleshootdelivery.ui.largemodern.api.NewChatterPostDialog",
  "troubleshoot.newchatterpost",
  NewChatterPostDialog,
);
