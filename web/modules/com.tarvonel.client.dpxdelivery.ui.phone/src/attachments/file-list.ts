import type { TemplateResult } from "lit-html";
import { attachmentOf, type FileStore } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { KLORList } from "#toolkit/shared/data";
import type { Defaults, Model } from "#toolkit/toolkit";
import { drawFile } from "./file-row.ts";

/** A list of the files in a store. The store also knows which of them are selected. */
export class FileList extends KLORList {
  static override readonly options: Defaults<FileList> = {
    ...KLORList.options,
    itemHeight: null,
    mode: "MULTI",
    scrollToTopOnRefresh: false, // each download redraws it
  };

  get #files(): FileStore {
    return this.getStore() as FileStore;
  }

  protected override __drawRow(record: Model): TemplateResult {
    return drawFile(attachmentOf(record), this.#files);
  }

  override isSelected(record: Model): boolean {
    return this.#files.__isChosen(attachmentOf(record));
  }

  override doItemSelect(record: Model): void {
    this.fire("select", this, record);
  }
}
