import { KLOR } from "#lib/utils";
import type { ConcreteConsoleApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { DPXPageMetaModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { AnsweredEngine } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/answered-engine";
import { loadModules } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/modules";
import type {
  EventRecord,
  LinkedProcess,
  ProcessType,
  RecordType,
  TransactionDescribe,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { prepareToolkit } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { type Component, create, viewport } from "#toolkit/toolkit";
import { type DeliveryDetails, TransactionView } from "../api.ts";

/** A field with its description in the org and its settings on the page. */
export interface FieldOnPage extends Partial<Omit<TransactionField, "accessible">> {
  name: string;
  accessible?: boolean;
  fieldEvents?: EventRecord[];
  /** The field's settings on the page. */
  fieldDetail?: object;
}

interface Section {
  title: string;
  fields: FieldOnPage[];
  detail?: object;
}

/** A line section with the layout id "LINES". */
interface Lines {
  fields: FieldOnPage[];
  detail?: object;
  linkedProcesses?: LinkedProcess[];
  records: Record<string, unknown>[];
  /** The name of a second section that shows the same lines. */
  alsoIn?: string;
}

interface Page {
  /** The fields of a single section, or several. */
  fields?: FieldOnPage[];
  sections?: Section[];
  lines?: Lines;
  record?: Record<string, unknown>;
  /** The record types that the technician can choose. */
  recordTypes?: RecordType[];
  /** All record types. */
  recordTypeInfos?: RecordType[];
  /** Whether the technician may create records. */
  createable?: boolean;
  type?: ProcessType;
  /** Whether the org accepts changes to existing records. */
  updateable?: boolean;
}

/** Only records which views it was asked to open. */
export class OpeningView extends TransactionView {
  readonly opened: { view?: string; options?: Record<string, unknown> }[] = [];

  override showViewInDialog(dialog: OpeningView["opened"][number]): void {
    this.opened.push(dialog);
  }

  /** Does what happens when a dialog closes. */
  comeBack(): void {
    this.fire("klor-unmasked", this);
  }
}

/** Shows a page with fields chosen by the test. */
export async function showPage({ fields = [], sections, lines, record = {}, recordTypes = [], type, ...more }: Page) {
  KLOR.getLoggingService().setTargetSettings({});
  loadModules();
  prepareToolkit();
  KLOR.OrgNamespace = "ZAVAZ";
  const shown = sections ?? [{ title: "Order", fields }];
  const engine = new AnsweredEngine();
  const described = [...shown, ...(lines ? [lines] : [])]
    .flatMap((section) => section.fields)
    .map((field) => ({ ...DESCRIBED, ...field }));
  engine.answer(
    "DPXDELIVERY.DESCRIBE_OBJECT",
    () => ({ fields: described, ...more }) as unknown as TransactionDescribe,
  );
  engine.answer("DPXDELIVERY.GET_RECORD_TYPES", () => recordTypes);
  const aliases = ["LINES", lines?.alsoIn].filter((alias) => alias !== undefined);
  const layout = {
    response: { dpxProcessType: type ?? ("STANDALONE EDIT" as const), stringMap: [] },
    processTitle: "Edit",
    page: {
      header: {
        hdrLayoutId: "HL",
        headerLayout: { Id: "HL", ZAVAZ__Object_Name__c: "Order" },
        pageEvents: [],
        buttons: [],
        sections: shown.map(({ title, fields, detail }, at) => ({
          sectionDetail: { Id: `S${at}`, ZAVAZ__Title__c: title, ZAVAZ__Sequence__c: at + 1, ...detail },
          fields: fields.map(placed),
        })),
      },
      details: lines ? aliases.map((alias) => ({ ...layoutOf(lines), dtlLayoutId: alias })) : [],
    },
  };
  const model = new DPXPageMetaModel(layout, {}, engine);
  await model.initialize();
  engine.getPageMetaData = () => model;
  const view = OpeningView.create({ deliveryEngine: engine, console: {} as ConcreteConsoleApp, options: {} });
  const isReadOnly = type === "VIEW RECORD";
  const settings = { view, deliveryEngine: engine, readOnly: isReadOnly, model };
  const page = create<DeliveryDetails & Component>("dpx.delivery.sections", settings);
  view.add(page);
  viewport().add(view as unknown as Component);
  const pageDataSet = { sobjectinfo: stored(record) };
  const detailDataSet = aliases.map((aliasName) => ({
    aliasName,
    pageDataSet: (lines?.records ?? []).map((line) => ({ sobjectinfo: stored(line) })),
  }));
  model.getDataModel().setData(new DPXDeliveryData({ pageDataSet, detailDataSet }), true);
  return { engine, model, data: model.getDataModel(), view, page };
}

function layoutOf({ fields, detail, linkedProcesses }: Lines) {
  const DetailLayout = { Id: "LINES", ZAVAZ__Name__c: "Parts", ZAVAZ__Object_Name__c: "Line", ...detail };
  return { dtlLayoutId: "LINES", DetailLayout, fields: fields.map(placed), linkedProcesses };
}

function placed({ name, fieldEvents = [], fieldDetail }: FieldOnPage) {
  return { fieldDetail: { Id: name, ZAVAZ__Field_API_Name__c: name, ...fieldDetail }, fieldEvents };
}

/** Wraps the values in pairs, as records hold them, except for the id. */
function stored({ Id, ...record }: Record<string, unknown>) {
  const values = Object.entries(record).map(([name, value]) => {
    const pair = typeof value === "object" && value ? value : { key: value, value };
    return [name, { fieldvalue: pair }];
  });
  return { ...(Id ? { Id } : undefined), ...Object.fromEntries(values) };
}

const DESCRIBED = { dataType: "string", accessible: true, updateable: true, nillable: true, picklistValues: [] };
