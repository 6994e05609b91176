import { Answer, type Outcome, packageName } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { type ObjectDescribe, shareDescribe } from "../../meta-data/describes.ts";
import { getTableForId } from "../../meta-data/object-maps.ts";
import { logger } from "../../query.ts";
import { knownRow, rememberSaved } from "../../records/row-as-read.ts";
import { type Change, type FieldValues, isLocalId } from "../../sync-data/change.ts";
import { askingAboutDeleted } from "../../sync-data/conflicts.ts";
import { additionsSince } from "../../sync-data/counted-fields.ts";
import { addOpenLine, currentIdOf, forgetDeleted, wasDeleted } from "../../sync-data/open-records.ts";
import { forgettingSold } from "../../sync-data/sold-parts.ts";
import { withBothEnds } from "../fields/both-ends.ts";
import { answersField, changedAnswers, withAnswers } from "../fields/checklist-answers.ts";
import { inWords } from "../in-words.ts";
import { changedValues, columnValues, completedFields, type RecordData, storedPart } from "./column-values.ts";
import { comparable, compareRows, type StoredRow, type UpdatedValues } from "./compare-rows.ts";
import { updateDependentRecords } from "./dependent-records.ts";
import { notingDispute } from "./disputes.ts";
import { newIdFor } from "./local-ids.ts";
import { forgetIntents, type Plan, runPlans, type Stored, type Written } from "./write-intent.ts";

export interface WriteRequest {
  /**
   * The whole record: fields that it lacks are cleared. If the record was read before, only its changes are written. The
   * data receive the id under which the record is stored.
   */
  data: RecordData;
  /** The table. */
  type: string;
  /** The id of the header, if the record is a line. */
  parentId?: string;
  /** Gets the change for the change log, or null if the record had these values already. */
  onSuccess?(isInsert: boolean, change: Change | null): void;
  onError?(reason: string): void;
}

/** Inserts a record, or updates the one that has its id. The caller hands the change on to the change log. */
export function writeRecord(request: WriteRequest): Outcome<Written> {
  const writing = write(request).catch((reason) => {
    logger().error(`SERIOUS ERROR: Failed to write record in db: ${request.data.Id}: ${reason}`);
    throw reason;
  });
  return Answer.of(inWords(writing)).tell(request, ({ isInsert, change }) => [isInsert, change]);
}

async function write(request: WriteRequest): Promise<Written> {
  const describe = await shareDescribe(request.type);
  if (getTableForId(request.data.Id)) {
    const update = planUpdate(request, describe);
    if (!update) return { isInsert: false, change: null };
    const [updated] = await runPlans([update]);
    if (updated) return updated;
  }
  const [inserted] = await runPlans([planInsert(request, describe)]);
  return inserted!;
}

export function planInsert(request: WriteRequest, describe: Readonly<ObjectDescribe>): Plan {
  const { data, type } = request;
  data.Id = currentIdOf(data.Id) || newIdFor(type);
  const values = { Id: data.Id, ...columnValues(data, describe, true) };
  const change = changeOf(request);
  updateDependentRecords(describe.fields, type, data);
  addOpenLine(data.Id, change.parentId);
  const known = knownRow(data);
  const changed = known && changesSince(known, data, values, describe);
  const takeBack = rememberSaved(data, { ...values, ...givenIn(data) });
  const isInsert = !changed?.oldValues;
  // tells the upload that the other values may be outdated
  if (!isInsert && "CreatedDate" in values) values["CreatedDate"] = "";
  const first = !isInsert && wasDeleted(data.Id) ? [askingAboutDeleted(data.Id, change.parentId)] : [];
  return {
    write: { ...change, operation: "insert", values, isBack: Boolean(known), known: changed?.oldValues, first },
    takeBack,
    finish: ({ intents, logged }) => {
      forgetDeleted([data.Id!]);
      return { isInsert, change: { ...change, ...changed, intents, logged } };
    },
  };
}

/** The given values of fields that are filled in for a new record: what is filled in isn't added to the data themselves. */
function givenIn(data: RecordData): FieldValues {
  return Object.fromEntries(completedFields().map((name) => [name, storedPart(data[name]) ?? ""]));
}

/** The changes to send for a record that is written again, after it was removed from the device while its page was open. */
function changesSince(
  known: FieldValues,
  data: RecordData,
  values: FieldValues,
  describe: Readonly<ObjectDescribe>,
): { oldValues?: FieldValues; newValues: FieldValues } {
  // the technician has deleted it, and the server may just be receiving its earlier version
  if (isLocalId(data.Id!)) return { newValues: filledValues(known, values, describe) };
  const after = { ...changedValues(data, known, describe), Id: data.Id! };
  const { oldValues, newValues } = compareRows(known as StoredRow, after, describe.fields);
  return { oldValues, newValues };
}

/** All fields of a record that have a value now or had one before. */
function filledValues(known: FieldValues, values: FieldValues, { fields }: Readonly<ObjectDescribe>): FieldValues {
  const isFilled = ({ name }: { name: string }) => Boolean(comparable(known[name]) || comparable(values[name]));
  const filled = fields.filter((field) => field["updateable"] && isFilled(field));
  return Object.fromEntries([["Id", values["Id"]], ...filled.map(({ name }) => [name, values[name] ?? ""])]);
}

/** Whether a record has no changes to write. */
export function isAsRead(data: RecordData, describe: Readonly<ObjectDescribe>): boolean {
  const known = data.Id && knownRow(data);
  return Boolean(known) && Object.keys(changedValues(data, known as FieldValues, describe)).length === 0;
}

/** Returns nothing if the record is still as it was read. */
export function planUpdate(request: WriteRequest, describe: Readonly<ObjectDescribe>): Plan | undefined {
  const { data, type } = request;
  data.Id = currentIdOf(data.Id);
  const known = knownRow(data);
  const values = valuesToWrite(data, known, describe);
  if (Object.keys(values).length === 0) return undefined;

  const change = changeOf(request);
  updateDependentRecords(describe.fields, type, data);
  const field = answersField();
  const joined = known ? additionsSince(known, data, values) : {};
  const counted = Object.keys(joined);
  const typed = Object.fromEntries(Object.entries(values).filter(([column]) => !counted.includes(column)));
  if (known && field in values) {
    const answers = changedAnswers(known[field], values[field]);
    joined[field] = withAnswers(sqlName(field), answers, sql`${values[field]}`);
  }
  const isSold = type === packageName("Installed_Product__c") && packageName("Company__c") in values;
  const first = [
    ...(known ? notingDispute({ Id: data.Id!, objectName: type, values: typed, known }) : []),
    ...(isSold ? [forgettingSold(data.Id!)] : []),
  ];
  return {
    write: { ...change, operation: "update", values, joined, counted, first },
    takeBack: rememberSaved(data, known ? values : { ...givenIn(data), ...values }),
    finish({ intents, logged, ...rows }) {
      const { isUpdated, ...changed } = differenceOf(rows, describe);
      if (isUpdated) return { isInsert: false, change: { ...change, ...changed, intents, logged } };
      forgetIntents(intents);
      return { isInsert: false, change: null };
    },
  };
}

/**
 * The changed columns. An earlier save may be on its way into the log, so a return to a former value counts as a change,
 * too.
 */
function differenceOf(
  { before, found, after }: Pick<Stored, "before" | "found" | "after">,
  { fields }: Readonly<ObjectDescribe>,
): UpdatedValues {
  const all = compareRows(before, after, fields);
  const own = compareRows(found, after, fields);
  return {
    oldValues: { ...own.newValues, ...all.oldValues },
    newValues: { ...own.newValues, ...all.newValues },
    isUpdated: own.isUpdated || all.isUpdated,
  };
}

function valuesToWrite(data: RecordData, known: FieldValues | undefined, describe: Readonly<ObjectDescribe>) {
  if (known) return withBothEnds(changedValues(data, known, describe), known as StoredRow);
  // plain data may lack what was filled in when the record was new
  const fields = describe.fields.filter(({ name }) => name in data || !completedFields().includes(name));
  return columnValues(data, { ...describe, fields }, false);
}

function changeOf({ data, type, parentId }: WriteRequest): Change & { objectName: string } {
  return { Id: data.Id!, parentId: currentIdOf(parentId), objectName: type };
}
