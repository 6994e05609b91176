/*
 * Holds the functions behind the buttons for what others do; console.ts calls the chosen one with
 * the org's state. Changes to records go through a Crm that acts for one fixed user, so they count
 * as somebody else's work. The others act on the sessions, the switches or the whole state.
 */
import { Crm } from "#org/crm/crm";
import { fullId } from "#org/crm/ids";
import { now } from "#org/crm/times";
import { beginAnew, type State } from "#org/state";

/** Things that happen in the org while technicians are out, by the texts of their buttons. */
export const happenings = {
  "somebody else changes WO-00003": (state: State) => dispatcher(state).update(ORDER, { ZAVAZ__Priority__c: "Medium" }),
  "a customer gets a new name": (state: State) => dispatcher(state).update(CLINIC, { Name: "Harbour Clinic North" }),
  "a machine gets another number": (state: State) => dispatcher(state).update(MACHINE, { Name: "FM-20 No. 1099" }),
  "a part of a machine is scrapped": (state: State) => dispatcher(state).remove(PART),
  "a note for WO-00001 is written anew": (state: State) => {
    // BodyLength has to fit the stored bytes, so it is taken from the buffer: 34 here. In a
    // string, letters outside ASCII would count too little.
    const text = Buffer.from("Ring at the gate behind the house.");
    state.contents.set(NOTE, text);
    dispatcher(state).update(NOTE, { BodyLength: text.length });
  },
  "a task gets other words": (state: State) => dispatcher(state).update(TASK, { Subject: "Order ten seal kits" }),
  "an appointment goes to a colleague": (state: State) => dispatcher(state).update(EVENT, { OwnerId: COLLEAGUE }),
  "a technician gets another van": (state: State) =>
    dispatcher(state).update(MEMBER, { ZAVAZ__Inventory_Location__c: DEPOT }),
  "the configuration changes": ({ switches }: State) => {
    switches.newerConfiguration = now();
  },
  "a technician learns German": (state: State) => dispatcher(state).update(TECHNICIAN, { LanguageLocaleKey: "de" }),
  "access tokens expire": ({ sessions }: State) => sessions.expireAccessTokens(),
  "everybody is signed out": ({ sessions }: State) => sessions.endAll(),
  "everything begins anew": beginAnew,
};

export type Happening = keyof typeof happenings;

/**
 * The functions above read these ids only when they are called, so it does no harm that the
 * constants come later.
 */
const ORDER = fullId("a0W#3");
const CLINIC = fullId("001#2");
const MACHINE = fullId("a0I#1");
const PART = fullId("a0I#2");
const NOTE = fullId("00P#4");
const TASK = fullId("00T#1");
const EVENT = fullId("00U#3");
const TECHNICIAN = fullId("005#1");
const MEMBER = fullId("a0M#1");
const DEPOT = fullId("a0S#1");
const DISPATCHER = fullId("005#2");
const COLLEAGUE = fullId("005#3");

/**
 * Looks the user up for each call, because beginAnew clears the records and fills them again.
 */
function dispatcher({ records }: State): Crm {
  return new Crm(records, records.find(DISPATCHER)!);
}
