import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import type { SqlValue } from "#lib/utils/sql-literal";
import type { FieldValues } from "../../sync-data/change.ts";
import { asking } from "../../sync-data/conflicts.ts";
import { allIdsOf, currentIdOf } from "../../sync-data/open-records.ts";
import { answersField, answersIn, changedAnswers, notesInChecklists } from "../fields/checklist-answers.ts";
import { isFollowingTime } from "../fields/event-fields.ts";
import { comparable } from "./compare-rows.ts";

interface Overwriting {
  Id: string;
  objectName: string;
  values: Record<string, SqlValue>;
  /** The row that the technician has seen. */
  known: FieldValues;
}

interface OwnForm {
  value: unknown;
  /** The date of the version that has brought it. */
  date: string;
}

/** By record and field: the server's own form of values that the device holds in another form. */
const ownForms = new Map<unknown, Record<string, OwnForm>>();

/**
 * Notes a value that the server has changed by itself: it cuts blanks at the end, changes midnights, and fills fields by
 * the office's rules. No other person has typed such a value. Pages that were read later know it, so if they find it in
 * place of another one, somebody has put it back.
 */
export function noteOwnForm({ Id, LastModifiedDate, ...values }: FieldValues): void {
  const date = String(LastModifiedDate ?? "");
  const forms = Object.entries(values).map(([field, value]): [string, OwnForm] => [field, { value, date }]);
  ownForms.set(Id, { ...ownForms.get(Id), ...Object.fromEntries(forms) });
}

/** Has the same effect as loading the page again. For tests. */
export function forgetOwnForms(): void {
  ownForms.clear();
}

/**
 * While a record was open, a sync may have brought new values for the very fields that the technician has changed, typed
 * by somebody else or on another device. The server would assume that the technician has seen these, so the technician
 * is asked first. Run these statements before the values are written.
 */
export function notingDispute(overwriting: Overwriting): Sql[] {
  if (overwriting.known["LastModifiedDate"] === undefined) return [];
  return asking(overwriting.Id, disputed(overwriting));
}

/** Selects the fields that are in dispute at the moment of writing, by the rule of `merge`, with the stored values as JSON. */
function disputed({ Id, objectName, values, known }: Overwriting): Sql {
  const own = ownForms.get(currentIdOf(Id)) ?? {};
  const seen = String(known["LastModifiedDate"] ?? "");
  const notes = answersField() in known ? notesInChecklists() : [];
  const typed = Object.entries(values).filter(
    ([column]) => !isFollowingTime(objectName, column) && !notes.includes(column),
  );
  const fields = typed.flatMap(([column, value]): Candidate[] => {
    if (column === answersField()) return [];
    const form = own[column];
    const familiar = [known[column], value, ...(form && form.date >= seen ? [form.value] : [])];
    const cut = familiar.map((each) => (typeof each === "string" ? each.trimEnd() : each)); // as the server does
    const isNews = joined(
      [...new Set([...familiar, ...cut])].map((each) => differs(column, each)),
      " AND ",
    );
    return [{ name: column, stored: sqlName(column), isNews }];
  });
  const answers = answersField() in values ? newAnswers(known[answersField()], values[answersField()]) : [];
  const inChecklist = sql`(SELECT json_object(${answersField()}, json(answers)) FROM (SELECT ${newsIn(answers)} AS answers)
    WHERE answers <> '{}')`;
  const news = sql`json_patch(${newsIn(fields)}, coalesce(${inChecklist}, '{}'))`;
  return sql`SELECT news FROM (SELECT ${news} AS news FROM ${sqlName(objectName)}
    WHERE Id IN (${allIdsOf(Id)}) AND LastModifiedDate <> ${seen}) WHERE news <> '{}'`;
}

/** A value that may be in dispute. */
interface Candidate {
  name: string;
  stored: Sql;
  isNews: Sql;
}

/** Those of the values that are in dispute, as JSON. */
function newsIn(candidates: readonly Candidate[]): Sql {
  if (candidates.length === 0) return sql`'{}'`;
  const rows = candidates.map(
    ({ name, stored, isNews }) => sql`(${name}, iif(${isNews}, coalesce(${stored}, ''), NULL))`,
  );
  return sql`(SELECT json_group_object(column1, column2) FROM (VALUES ${rows}) WHERE column2 IS NOT NULL)`;
}

/** The answers that the technician has changed. One is in dispute if the stored checklist has a third one. */
function newAnswers(known: unknown, typed: unknown): Candidate[] {
  const column = sqlName(answersField());
  const stored = sql`iif(json_valid(${column}), ${column}, '{}')`;
  const before = answersIn(known);
  return Object.entries(changedAnswers(known, typed)).map(([question, answer]) => {
    const answerIn = (text: Sql) => sql`coalesce((
      SELECT iif(type = 'object', json_extract(value, '$.fieldvalue.key'), value)
      FROM json_each(${text}) WHERE key = ${question}), '') || ''`;
    const familiar = [before[question], answer].map((each) => sql`${JSON.stringify({ [question]: each })}`);
    const isNews = sql`${answerIn(stored)} NOT IN (${familiar.map(answerIn)})`;
    return { name: question, stored: answerIn(stored), isNews };
  });
}

function differs(column: string, value: unknown): Sql {
  const name = sqlName(column);
  if (String(value) === "0") return sql`coalesce(${name}, '') NOT IN ('0', 0)`;
  if (comparable(value) === "") return sql`coalesce(${name}, '') NOT IN ('', 'false')`;
  return sql`${name} IS NOT ${value as SqlValue} COLLATE BINARY`; // the column itself ignores letter case
}
