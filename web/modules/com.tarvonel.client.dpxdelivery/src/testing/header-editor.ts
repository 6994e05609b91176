import type { DPXPageField } from "../engine.ts";

/** Holds the value of a header field, as an editor on a screen would. */
export class HeaderEditor {
  value: unknown;

  constructor(readonly compositionMetamodel: DPXPageField) {
    compositionMetamodel.createBinding(
      function (this: HeaderEditor, value: unknown) {
        this.value = value;
      } as never,
      function (this: HeaderEditor) {
        return this.value;
      } as never,
      this,
    );
  }

  /** As when the technician types or chooses. */
  change(value: unknown): void {
    this.value = value;
  }
}
