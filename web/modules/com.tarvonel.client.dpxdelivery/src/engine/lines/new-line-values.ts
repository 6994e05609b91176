import { isEmpty, KLOR, packageField, withFallback } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  LayoutRecord,
  MappedInfo,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { copiedTo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/date-words";
import {
  mappedField,
  mappedMoment,
  mappedReference,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/mapping-words";
import {
  wantedBy,
  withDecimals,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/typed-values";
import type { Pair } from "../fields/binding.ts";
import { objectNameIn } from "../layout-fields.ts";
import type { DPXPageModel } from "../page-model.ts";
import { pairOf } from "../values.ts";

/**
 * Completes new lines. The device has already filled them from their section's template and value mapping. Only the page can
 * copy values from the header as it is being typed. It also applies the fixed values of the section's object mapping, which
 * override those of the value mapping.
 */
export async function completeNewLines(model: DPXPageModel, lines: TransactionRecord[], path: string): Promise<void> {
  const page = model.getModelRoot();
  const alias = path.replace("details.", "");
  const section = page.getRawPageMetaData().page.details.find(({ dtlLayoutId }) => dtlLayoutId === alias);
  if (!section) return;
  const { processId } = page.getDeliveryEngine();
  const mapped = await withFallback(
    request(page.getDeliveryEngine(), "DPXDELIVERY.GET_DETAIL_MAPPEDINFO", { processId, alias }),
    (reason): MappedInfo => {
      KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-MODEL").error(`New lines get no values: ${reason}`);
      return { mappedValues: [], mappedLiterals: [] };
    },
  );
  const { parent = {} } = page.getDetailMetaModel()?.getDetail(path) ?? {};
  for (const line of lines) new NewLine(line, section.DetailLayout, model, parent).fill(mapped);
}

class NewLine {
  readonly #objectName: string;
  /** When several lines are added at once, the field that holds the record chosen for each. */
  readonly #chosenField?: string | null;

  constructor(
    private readonly line: TransactionRecord,
    layout: LayoutRecord,
    private readonly model: DPXPageModel,
    private readonly parent: TransactionRecord,
  ) {
    this.#objectName = objectNameIn(layout);
    this.#chosenField = line["__new"] ? null : packageField(layout, "Multi_Add_Search_Field__c");
  }

  fill({ mappedValues, mappedLiterals }: MappedInfo): void {
    Object.assign(this.line, this.parent);
    for (const { key: field, value } of mappedValues) {
      const held = pairOf(this.line[field]);
      const type = this.#typeOf(field);
      // empty fields stay empty, and a date-time already holds the moment that the text means
      const isDone = isEmpty(held.value) || type === "datetime" || (held.value === value && type !== "reference");
      if (!isDone) this.#set(field, this.#namedPair(field, value, held));
    }
    // values copied from the line itself come last, since they may copy one of the others
    const isOwn = ({ value }: { value: string }) => Number(mappedField(value)?.isOfHeader === false);
    for (const { key: field, value } of [...mappedLiterals].sort((a, b) => isOwn(a) - isOwn(b))) {
      this.#set(field, this.#meaningOf(value, this.#typeOf(field)));
    }
  }

  /** The line already has the id of a reference. This adds the name. */
  #namedPair(field: string, value: string, held: Pair): Pair {
    if (field !== "RecordTypeId") return { key: this.#typeOf(field) === "reference" ? held.key : value, value };
    const recordTypes = this.model.getModelRoot().getRecordTypesFor(this.#objectName);
    const recordType = recordTypes.find(({ fixedName }) => fixedName === value);
    // if the mapping has an id instead of a name, the line already holds the record type
    return recordType ? { key: recordType.recordTypeId, value: recordType.name } : held;
  }

  #meaningOf(text: string, type?: string): Pair {
    const copied = mappedField(text);
    if (copied) return pairOf(copied.isOfHeader ? this.model.getHeldValue(copied.field) : this.line[copied.field]);
    return mappedReference(text) ?? pairOf(mappedMoment(text, type) ?? text);
  }

  /** For most fields, the stored and the shown value are the same; references have a pair. */
  #set(fieldapiname: string, { key, value }: Pair): void {
    if (fieldapiname === this.#chosenField || fieldapiname in this.parent) return;
    const type = this.#typeOf(fieldapiname);
    const decimals = this.model.getModelRoot().getDecimals(this.#objectName, fieldapiname);
    const shown = withDecimals(copiedTo(type, value ?? ""), decimals);
    const stored = type === "reference" ? key : shown;
    if (wantedBy(type, stored, fieldapiname)) return;
    this.line[fieldapiname] = { fieldapiname, fieldvalue: { key: stored ?? "", value: shown } };
  }

  #typeOf(field: string): string | undefined {
    return this.model.getModelRoot().getFieldType(this.#objectName, field);
  }
}
