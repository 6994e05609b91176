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
import { wantedBy } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/typed-values";
import type { Pair } from "../fields/binding.ts";
import { objectNameIn } from "../layout-fields.ts";
import type { DPXPageModel } from "../page-model.ts";
import { pairOf } from "../values.ts";

/**
 * Completes new lines. They already hold the template and the value mapping of their section, which the device knows by itself. Only the
 * page can add what is copied from the header as it is being typed. It also applies the fixed values of the section's object mapping,
 * which go before those of the value mapping.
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
  /** Whoever adds several lines at once has chosen a record for each. */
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
      // empty fields stay empty, and a date-time already holds the moment that the text stands for
      const isDone = isEmpty(held.value) || type === "datetime" || (held.value === value && type !== "reference");
      if (!isDone) this.#set(field, this.#namedPair(field, value, held));
    }
    // what is copied from the line itself comes last: it may be one of the other values
    const isOwn = ({ value }: { value: string }) => Number(mappedField(value)?.isOfHeader === false);
    for (const { key: field, value } of [...mappedLiterals].sort((a, b) => isOwn(a) - isOwn(b))) {
      this.#set(field, this.#meaningOf(value, this.#typeOf(field)));
    }
  }

  /** The id of a reference is in the line already; here comes the name. */
  #namedPair(field: string, value: string, held: Pair): Pair {
    if (field !== "RecordTypeId") return { key: this.#typeOf(field) === "reference" ? held.key : value, value };
    const recordTypes = this.model.getModelRoot().getRecordTypesFor(this.#objectName);
    const recordType = recordTypes.find(({ fixedName }) => fixedName === value);
    // the line has found it by its id
    return recordType ? { key: recordType.recordTypeId, value: recordType.name } : held;
  }

  #meaningOf(text: string, type?: string): Pair {
    const copied = mappedField(text);
    if (copied) return pairOf(copied.isOfHeader ? this.model.getHeldValue(copied.field) : this.line[copied.field]);
    return mappedReference(text) ?? pairOf(mappedMoment(text, type) ?? text);
  }

  /** Only references store something else than what they show. */
  #set(fieldapiname: string, { key, value }: Pair): void {
    if (fieldapiname === this.#chosenField || fieldapiname in this.parent) return;
    const type = this.#typeOf(fieldapiname);
    const shown = copiedTo(type, value ?? "");
    const stored = type === "reference" ? key : shown;
    if (wantedBy(type, stored, fieldapiname)) return;
    this.line[fieldapiname] = { fieldapiname, fieldvalue: { key: stored ?? "", value: shown } };
  }

  #typeOf(field: string): string | undefined {
    return this.model.getModelRoot().getFieldType(this.#objectName, field);
  }
}
