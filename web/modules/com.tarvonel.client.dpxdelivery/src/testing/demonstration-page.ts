/*
 * Builds a page model from the org's configuration, with the engine's requests answered in memory.
 * Opening a page sets the shared KLOR settings and loads the modules first, then registers
 * answers, assembles the layout and initializes the root model. Object describes and field
 * mappings are converted here into the forms that the page and its requests use.
 */
import "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { KLOR } from "#lib/utils";
import type {
  FieldMapping,
  PageDescription,
  ProcessType,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { processDescribeResult } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/describe-processing";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { mappingRows } from "#org/configuration/mappings";
import { layoutOf, processRows } from "#org/configuration/processes";
import type { Crm } from "#org/crm/crm";
import { findObject } from "#org/crm/objects";
import { describeLayout } from "#org/soap/describe-layout";
import { DPXPageMetaModel } from "../engine.ts";
import { AnsweredEngine } from "./answered-engine.ts";
import { loadModules } from "./modules.ts";

/** Opens a page of the demonstration org, without a database or a screen. */
export async function openDemonstrationPage(
  process: string,
  prepare?: (page: PageDescription, engine: AnsweredEngine) => void,
) {
  KLOR.OrgNamespace = "ZAVAZ";
  KLOR.getLoggingService().setTargetSettings({});
  loadModules();
  const engine = new AnsweredEngine();
  engine.answer("DPXDELIVERY.DESCRIBE_OBJECT", ({ objectName }) => describeOf(objectName));
  engine.answer("DPXDELIVERY.GET_RECORD_TYPES", ({ objectName }) =>
    describeOf(objectName).recordTypeMapping.filter(({ name }) => name !== "Master"),
  );
  engine.answer("DPXDELIVERY.GET_DETAIL_MAPPEDINFO", () => ({ mappedLiterals: [], mappedValues: [] }));
  // The clone keeps changes made by prepare away from the object that layoutOf returned.
  const page = { ...structuredClone(layoutOf(process)), lstObjectMapInfo: fieldMappings() } as PageDescription;
  // Runs before the model is created, so the callback can still edit the layout, and can replace
  // an answer given above because a later one for the same name wins.
  prepare?.(page, engine);
  const dpxProcessType = processRows().find((row) => row.process_unique_id === process)!.process_type as ProcessType;
  const layout = { response: { dpxProcessType, stringMap: [] }, page, processTitle: process };
  const root = new DPXPageMetaModel(layout, {}, engine);
  await root.initialize();
  return { engine, root, header: root.getHeaderMetaModel(), details: root.getDetailMetaModel()! };
}

/** All mappings of the org, in the form that layouts have them. */
function fieldMappings(): FieldMapping[] {
  const rows = mappingRows();
  // The Set leaves one entry per mapping id, in order of first appearance. Rows with the ids A, B,
  // A give two mappings, and the first has two fields.
  return [...new Set(rows.map((row) => row.object_mapping_id!))].map((mapId) => {
    const fields = rows.filter((row) => row.object_mapping_id === mapId);
    const fieldMapRecords = fields.map((row) => ({
      ZAVAZ__Target_Field_Name__c: row.target_field_name,
      ZAVAZ__Source_Field_Name__c: row.source_field_name,
      ZAVAZ__Preference_2__c: row.preference_2,
      ZAVAZ__Display_Value__c: row.mapping_value,
    }));
    return { mapId, objectMap: { fields: fieldMapRecords.map((fieldMapRecord) => ({ fieldMapRecord })) } };
  });
}

/**
 * The name must be one that findObject knows, since its result is used without a check.
 */
function describeOf(name: string) {
  const object = findObject(name)!;
  const fields = object.fields.map((field) => ({ ...field, dataType: field.type, accessible: true }));
  const call = `<call><sObjectType>${name}</sObjectType></call>`;
  const describe = { ...object, fields, recordTypeInfos: [] } as unknown as ObjectDescribe;
  // The Crm passed here has just an object lookup and an empty user, and the cast hides this from
  // the type checker. If describeLayout starts to use another member, it has to be added here.
  return processDescribeResult(describe, describeLayout(call, { object: findObject, user: {} } as unknown as Crm));
}
