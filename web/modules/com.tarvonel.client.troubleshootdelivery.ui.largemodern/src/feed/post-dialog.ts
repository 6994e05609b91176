import { confirmCancel } from "#modules/com.tarvonel.client.dpxconsole/src/screens/discard-question";
import { KLORPicker } from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translateSearchWords } from "#toolkit/core/texts";
import { define, type Model, type PickerOptions, type TextAreaField } from "#toolkit/toolkit";
import type { PostDraft } from "./post-draft.ts";

declare module "#lib/utils" {
  interface Classes {
    "troubleshoot.newchatterpost": typeof NewChatterPostDialog;
  }
}

export interface PostDialogOptions extends PickerOptions {
  /** Keeps the text even if the device is switched off. */
  draft?: PostDraft;
  centerTitle?: string;
  /** The post that the technician replies to. */
  currentFeedItemRecord?: Model;
  /** The initial text. */
  content?: string;
  /** Whether an earlier text has been posted after all, and needn't be offered again. */
  isPosted?(content: string): boolean;
  leftItemHandler?(): void;
  rightItemHandler?(): void;
}

/** The technician's text. */
export interface WrittenPost {
  /** The post that it replies to. */
  record?: Model;
  content: string;
  draft?: PostDraft;
}

/** The dialog for a new post or a reply. The code that opens it must close it. */
export class NewChatterPostDialog extends KLORPicker<PostDialogOptions> {
  protected override __prepare(settings: PostDialogOptions): PostDialogOptions {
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
    return super.__prepare({ cls: "x-picker troubleshoot-post", ...settings, items: [text] });
  }

  override initialize(): void {
    const { centerTitle = "", leftItemHandler = () => undefined, rightItemHandler = () => undefined } = this.__settings;
    this.setToolbar({
      xtype: "klor.headerbar",
      docked: "top",
      leftItem: { xtype: "klor.button", text: translateSearchWords("Cancel"), handler: leftItemHandler },
      centerItem: centerTitle,
      rightItem: {
        xtype: "klor.button",
        text: translateSearchWords("Done"),
        cls: "x-main-button",
        handler: rightItemHandler,
      },
    });
    super.initialize();
    this.on("show", () => this.#text.focusElement.focus(), undefined, { own: true });
    void this.#takeUpDraft();
  }

  async #takeUpDraft(): Promise<void> {
    const { draft, content, isPosted } = this.__settings;
    if (!draft) return;
    draft.hold();
    this.on("destroy", () => draft.release());
    const write = () => draft.write(() => (this.isDestroyed ? undefined : { content: this.getFormValues().content }));
    this.element.addEventListener("input", write, { signal: this.__lifetime });
    if (content) return write(); // the dialog shows a refused text, so there is no draft to look for
    const isEmpty = () => !this.isDestroyed && !this.getFormValues().content;
    const left = await draft.takeUp((text) => isEmpty() && !isPosted?.(text));
    if (left) this.#text.setValue(left);
  }

  /** Asks before a text is lost: the back key and Escape are easily pressed by mistake. */
  override async cancel(): Promise<void> {
    const isWritten = this.getFormValues().content.trim() !== "";
    if (!isWritten || (await confirmCancel()) === "DISCARD") this.__settings.leftItemHandler?.();
  }

  getFormValues(): WrittenPost {
    const { currentFeedItemRecord: record, draft } = this.__settings;
    return { record, content: String(this.#text.getValue() ?? ""), draft };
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
