import { KLOR } from "#lib/utils";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { LineSectionDescription } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { Pair } from "./binding.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";

/** The line sections of a page. */
export class DPXPageDetails extends CompositionMetaModel<LineSectionDescription[]> {
  constructor(
    data: LineSectionDescription[],
    protected readonly root: DPXPageMetaModel,
  ) {
    super(data, root);
  }

  initialize(): void {}

  /** By "details." and the section's layout id. */
  getDetail(_path: string): DPXPageDetail | undefined {
    return undefined;
  }
}

export interface DPXPageDetail {
  /** What a grid shows for a stored value. */
  translate(fieldName: string, value: unknown, pair: Pair): unknown;
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("DPXPageDetails", DPXPageDetails);
