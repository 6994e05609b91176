import { type Table, tables } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { settingOf } from "#org/configuration/settings";
import type { Crm } from "#org/crm/crm";
import { objectOf } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { clock, type Moment, momentAt } from "#org/crm/times";
import { readData } from "#org/data-files";
import { runQuery } from "#org/query/query";
import { RecordSet } from "#org/service/record-set";
import { stockOf, technicianOf } from "#org/service/technician";
import type { State } from "#org/state";

const { criteria, staysWith, withdrawn } = readData<{
  criteria: Record<string, string | null>;
  staysWith: string[];
  withdrawn: string[];
}>("download");

const DAY = 86_400_000;

/** Both kinds of appointments, each with its fields for the technician, the start and the end. */
export const EVENTS = {
  Event: { of: "OwnerId", start: "StartDateTime", end: "EndDateTime" },
  ZAVAZ__KLOR_Event__c: { of: "ZAVAZ__Technician__c", start: "ZAVAZ__StartDateTime__c", end: "ZAVAZ__EndDateTime__c" },
};

type Asking = { crm: Crm; state: State };

/** The technician's appointments and tasks, with the records that they refer to. */
export function calendarRecords(asking: Asking): RecordSet {
  const { crm } = asking;
  const tasks = crm.whereAny("Task", "OwnerId", [crm.user.Id]);
  return withContext(crm, [...eventsOf("Event", asking), ...eventsOf("ZAVAZ__KLOR_Event__c", asking), ...tasks]);
}

/** The ids of all appointments that belong on the device. It deletes the others. */
export function* remainingEvents(asking: Asking): Iterable<[object: string, ids: string[]]> {
  for (const object of ["Event", "ZAVAZ__KLOR_Event__c"] as const) {
    const ids = eventsOf(object, asking).map(({ Id }) => Id);
    yield [object, ids.filter((id) => !withdrawn.includes(id))];
  }
}

function eventsOf(object: keyof typeof EVENTS, { crm, state }: Asking): CrmRecord[] {
  const earliest = momentAt(clock() - daysOf("Synchronization To Remove Events", state));
  const latest = latestStart(clock(), state);
  const { of, start, end } = EVENTS[object];
  const person = object === "Event" ? crm.user : technicianOf(crm);
  return crm
    .whereAny(object, of, person ? [person.Id] : [])
    .filter((event) => String(event[end]) >= earliest && String(event[start]) <= latest);
}

/** The latest start of the appointments that devices hold at that time. */
export function latestStart(time: number, state: State): Moment {
  return momentAt(time + daysOf("Synchronization To Get Events", state));
}

function daysOf(setting: string, { switches }: State): number {
  return Number(settingOf(setting, switches)) * DAY;
}

/** The objects whose records devices hold even without an appointment. */
export const criteriaObjects = Object.keys(criteria);

/** The records of such an object that this technician's device holds, or those of them that are `among` these. */
export function recordsByCriteria(object: string, { crm }: Asking, among?: CrmRecord[]): CrmRecord[] {
  if (!crm.rights.knows(object) || among?.length === 0) return [];
  const condition = criteria[object]?.replace("{user}", crm.user.Id).replace("{stock}", stockOf(crm)?.Id ?? "");
  const query = `SELECT Id FROM ${object}${condition ? ` WHERE ${condition}` : ""}`;
  return runQuery(crm, query, { among }).records.filter(leavesServer);
}

/** Whether the devices of all technicians hold all records of the object. */
export function isEverywhere(object: string): boolean {
  return criteria[object] === null;
}

/** Those of the records that the technician's device holds without being asked to. */
export function heldAmong(records: Iterable<CrmRecord>, asking: Asking): RecordSet {
  const [inCalendar, asked] = [calendarRecords(asking), new RecordSet(records)];
  const held = criteriaObjects.flatMap((object) => recordsByCriteria(object, asking, [...asked.of(object).values()]));
  return new RecordSet([...asked].filter((record) => inCalendar.has(record))).add(held);
}

/** Adds the lines of work orders and all records that these records refer to, directly or through others. */
export function withContext(crm: Crm, records: CrmRecord[]): RecordSet {
  const found = new RecordSet();
  const toSee = records.filter(leavesServer);
  for (const record of toSee) {
    if (found.has(record)) continue;
    found.add([record]);
    toSee.push(...related(crm, record).filter(leavesServer)); // the loop visits them too
  }
  return found;
}

function related(crm: Crm, record: CrmRecord): CrmRecord[] {
  const { name, fields } = objectOf(record.Id)!;
  const references = fields.flatMap((field) => {
    const isReference = field.type === "reference" || field.name === "ZAVAZ__WhatId__c";
    const other = isReference ? crm.find(record[field.name]) : undefined;
    return other && !comesWithConfiguration(other) ? other : [];
  });
  const isOrder = name === "ZAVAZ__Service_Order__c";
  return isOrder
    ? [...references, ...crm.whereAny("ZAVAZ__Service_Order_Line__c", "ZAVAZ__Service_Order__c", [record.Id])]
    : references;
}

function comesWithConfiguration({ Id }: CrmRecord): boolean {
  return (tables as Record<string, Table>)[objectOf(Id)!.name]?.life === "config";
}

/** Whether a record goes to devices without being asked for. */
export function leavesServer({ OwnerId }: CrmRecord): boolean {
  return !staysWith.includes(String(OwnerId));
}
